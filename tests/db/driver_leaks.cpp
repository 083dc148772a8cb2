// Leaks that aren't ours to mend: PostgreSQL's driver loses a little memory whenever it can't prepare a statement.
extern "C" const char* __lsan_default_suppressions() { return "leak:psqlodbc"; }
