/*
 * Gives Lua an object that adds two integers: loading registers the metatable and returns create,
 * whose objects carry it.
 */
#include <lauxlib.h>

static int add(lua_State* L) {
  luaL_checkudata(L, 1, "adder");
  lua_pushinteger(L, luaL_checkinteger(L, 2) + luaL_checkinteger(L, 3));
  return 1;
}

static int create(lua_State* L) {
  lua_newuserdata(L, 8);
  luaL_setmetatable(L, "adder");
  return 1;
}

int luaopen_adder(lua_State* L) {
  luaL_newmetatable(L, "adder");
  lua_pushvalue(L, -1);
  /* The metatable is its own __index, so a call of add on an object finds the function there. */
  lua_setfield(L, -2, "__index");
  lua_pushcfunction(L, add);
  lua_setfield(L, -2, "add");
  lua_pushcfunction(L, create);
  return 1;
}
