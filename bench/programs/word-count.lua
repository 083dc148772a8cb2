local Words = {}
Words.__index = Words

function Words.new()
  local w = setmetatable({words = {}, counts = {}, heads = {}, following = {}}, Words)
  for i = 0, 1023 do w.heads[i] = 0 end
  return w
end

function Words:hash(word)
  local h = 0
  for i = 1, #word do h = (h * 31 + word:byte(i)) % 1024 end
  return h
end

function Words:add(word)
  local h = self:hash(word)
  local at = self.heads[h]
  while at > 0 do
    if self.words[at] == word then
      self.counts[at] = self.counts[at] + 1
      return
    end
    at = self.following[at]
  end
  at = #self.words + 1
  self.words[at] = word
  self.counts[at] = 1
  self.following[at] = self.heads[h]
  self.heads[h] = at
end

local words = Words.new()
local text = "the ship sailed over the sea and the sea was calm while the crew sang of the land they had left "
for round = 1, 20000 do
  local word = ""
  for i = 1, #text do
    local c = text:sub(i, i)
    if c == " " then
      words:add(word)
      word = ""
    else
      word = word .. c
    end
  end
  words:add("page" .. round)
end
local most = 1
for i = 1, #words.words do
  if words.counts[i] > words.counts[most] then most = i end
end
print(words.words[most] .. " " .. words.counts[most] .. " " .. #words.words)
