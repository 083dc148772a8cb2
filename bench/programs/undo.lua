local function class(base)
  local c = setmetatable({}, base)
  c.__index = c
  return c
end

local Command = class()

function Command:apply(text) return text end

function Command:revert(text) return text end

local Insert = class(Command)

function Insert:apply(text) return text:sub(1, self.place - 1) .. self.words .. text:sub(self.place) end

function Insert:revert(text) return text:sub(1, self.place - 1) .. text:sub(self.place + #self.words) end

local Delete = class(Command)

function Delete:apply(text)
  self.words = text:sub(self.place, self.place + self.length - 1)
  return text:sub(1, self.place - 1) .. text:sub(self.place + self.length)
end

function Delete:revert(text) return text:sub(1, self.place - 1) .. self.words .. text:sub(self.place) end

local Editor = class()

function Editor:run(kind, place, words, length)
  local command = setmetatable({place = place, words = words, length = length}, kind)
  self.done = self.done + 1
  self.known = self.done
  self.commands[self.done] = command
  self.text = command:apply(self.text)
end

function Editor:undo()
  if self.done == 0 then return end
  self.text = self.commands[self.done]:revert(self.text)
  self.done = self.done - 1
  self.undone = self.undone + 1
end

function Editor:redo()
  if self.done == self.known then return end
  self.done = self.done + 1
  self.text = self.commands[self.done]:apply(self.text)
end

local words = {"contract", "offer", "delivery", "meeting", "reply", "call back"}
local editor = setmetatable({text = "Notes of the week: ", undone = 0, commands = {}, done = 0, known = 0}, Editor)
local letters = 0
for i = 1, 60000 do
  if i % 11 == 0 or i % 13 == 0 then
    editor:undo()
  elseif i % 17 == 0 then
    editor:redo()
  elseif #editor.text > 400 then
    editor:run(Delete, i % 100 + 1, "", 60)
  else
    editor:run(Insert, i * 7 % #editor.text + 1, words[i % 6 + 1] .. ", ", 0)
  end
  letters = letters + #editor.text
end
print(letters .. " " .. editor.undone .. " " .. editor.text:sub(1, 40))
