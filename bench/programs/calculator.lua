local Calculator = {}
Calculator.__index = Calculator

function Calculator:push(value)
  self.depth = self.depth + 1
  self.stack[self.depth] = value
end

function Calculator:pop()
  self.depth = self.depth - 1
  return self.stack[self.depth + 1]
end

function Calculator:peek()
  while self.text:sub(self.at, self.at) == " " do self.at = self.at + 1 end
  return self.text:sub(self.at, self.at)
end

function Calculator:atom()
  local c = self:peek()
  if c == "(" then
    self.at = self.at + 1
    self:sum()
    self:peek()
    self.at = self.at + 1
  elseif c == "'" then
    local word = self.text:sub(self.at + 1, self.text:find("'", self.at + 1, true) - 1)
    self.at = self.at + #word + 2
    self:push(word)
  elseif c >= "0" and c <= "9" then
    local number = 0
    while c >= "0" and c <= "9" do
      number = number * 10 + c:byte() - 48
      self.at = self.at + 1
      c = self.text:sub(self.at, self.at)
    end
    self:push(number)
  else
    local word = ""
    while c >= "a" and c <= "z" do
      word = word .. c
      self.at = self.at + 1
      c = self.text:sub(self.at, self.at)
    end
    if word == "price" then self:push(self.price) end
  end
end

function Calculator:product()
  self:atom()
  while self:peek() == "*" do
    self.at = self.at + 1
    self:atom()
    local right = self:pop()
    self:push(self:pop() * right)
  end
end

function Calculator:sum()
  self:product()
  local sign = self:peek()
  while sign == "+" or sign == "-" do
    self.at = self.at + 1
    self:product()
    local right = self:pop()
    if sign == "-" then
      self:push(self:pop() - right)
    elseif type(right) == "string" then
      self:push(self:pop() .. right)
    else
      self:push(self:pop() + right)
    end
    sign = self:peek()
  end
end

function Calculator:evaluate(formula)
  self.text = formula
  self.at = 1
  self.depth = 0
  self:sum()
  return self:pop()
end

local formulas = {"12 + 3 * (4 - 1)", "(1 + 2) * (3 + 4) - 5 * 2", "100 - 7 * 8 + price", "2 * (price + 1) * 3", "'net ' + 'price'"}
local calculator, sum = setmetatable({stack = {}}, Calculator), 0
for i = 1, 60000 do
  calculator.price = i % 10
  local value = calculator:evaluate(formulas[i % 5 + 1])
  if type(value) == "string" then sum = sum + #value else sum = sum + value end
end
print(sum)
