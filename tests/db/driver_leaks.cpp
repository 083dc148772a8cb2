// Leaks that aren't ours to mend: PostgreSQL's driver loses a little memory whenever it can't prepare a statement.
// Fontconfig reaches its patterns by offsets, which the leak checker takes for lost.
extern "C" const char* __lsan_default_suppressions() { return "leak:psqlodbc\nleak:libfontconfig"; }
