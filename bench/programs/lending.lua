-- Fines are whole cents, days are numbers.
local Book = {}
Book.__index = Book

function Book:lend(reader, day)
  self.reader = reader
  self.due = day + 28
end

function Book:bring_back(day)
  local fine = 0
  if day > self.due then fine = (day - self.due) * 15 end
  self.reader = 0
  return fine
end

local Catalogue = {}
Catalogue.__index = Catalogue

function Catalogue:add(signature, title)
  self.books[#self.books + 1] = setmetatable(
    {signature = signature, title = title, reader = 0, due = 0}, Book)
end

function Catalogue:place(signature)
  local books = self.books
  local low, high = 1, #books + 1
  while low < high do
    local middle = (low + high) // 2
    if books[middle].signature < signature then low = middle + 1 else high = middle end
  end
  return low
end

function Catalogue:find(signature)
  local book = self.books[self:place(signature)]
  if book and book.signature == signature then return book end
end

function Catalogue:out(subject)
  local count = 0
  for i = self:place(subject), #self.books do
    local book = self.books[i]
    if book.signature:sub(1, #subject) ~= subject then break end
    if book.reader > 0 then count = count + 1 end
  end
  return count
end

local format = string.format
local subjects = {"art", "geo", "law", "med", "phy"}
local catalogue = setmetatable({books = {}}, Catalogue)
for _, subject in ipairs(subjects) do
  for j = 1, 300 do catalogue:add(format("%s-%04d", subject, j), "Volume " .. j .. " on " .. subject) end
end
local refused, fines, today, book = 0, 0, 0, nil
for i = 1, 150000 do
  if i % 8 == 0 then today = today + 1 end
  book = catalogue:find(format("%s-%04d", subjects[i % 5 + 1], i * 7 % 310 + 1))
  if not book then
    refused = refused + 1
  elseif book.reader == 0 then
    book:lend(i % 900 + 1, today)
  else
    fines = fines + book:bring_back(today)
  end
end
print(format("%d %.2f %d %s", refused, fines / 100, catalogue:out("med"), book.title))
