-- The programs of language.kxs.
local function fib(n)
  if n < 2 then return n end
  return fib(n - 1) + fib(n - 2)
end

local function primes(last)
  local found = 0
  for n = 2, last do
    local d = 2
    while d * d <= n do
      if n % d == 0 then break end
      d = d + 1
    end
    if d * d > n then found = found + 1 end
  end
  return found
end

local function mandelbrot(size)
  local inside = 0
  for y = 1, size do
    local ci = 2.0 * y / size - 1
    for x = 1, size do
      local cr, zr, zi, out = 2.0 * x / size - 1.5, 0.0, 0.0, false
      for i = 1, 100 do
        local r2, i2 = zr * zr, zi * zi
        if r2 + i2 > 4 then out = true break end
        zi = 2 * zr * zi + ci
        zr = r2 - i2 + cr
      end
      if not out then inside = inside + 1 end
    end
  end
  return inside
end

local Walker = {}
Walker.__index = Walker
function Walker:go(dx, dy)
  self.x = self.x + dx
  self.y = self.y + dy
end

local function walk(steps)
  local w = setmetatable({x = 0.0, y = 0.0, count = 0}, Walker)
  for i = 1, steps do
    w:go(1, 0.5)
    w.count = w.count + 1
  end
  return w.x + w.y
end

local function sieve(last)
  local struck, found = {}, 0
  for i = 1, last do struck[i] = false end
  for i = 2, last do
    if not struck[i] then
      found = found + 1
      for j = i + i, last, i do struck[j] = true end
    end
  end
  return found
end

local function words(count)
  local parts, found = {}, 0
  for i = 1, count do parts[i] = i .. "," end
  local text = table.concat(parts)
  for i = 1, count do
    local part = text:sub(i, i + 5)
    if part:find("7", 1, true) then found = found + #part:upper() end
  end
  return found
end

local function fail(i) error({number = i}) end

local function trouble(count)
  local caught = 0
  for i = 1, count do
    if not pcall(fail, i) then caught = caught + 1 end
  end
  return caught
end

local programs = {
  ["start-up"] = function() end,
  ["calls"] = function() fib(32) end,
  ["whole numbers"] = function() primes(400000) end,
  ["floating numbers"] = function() mandelbrot(250) end,
  ["objects"] = function() walk(3000000) end,
  ["arrays"] = function() sieve(3000000) end,
  ["text"] = function() words(200000) end,
  ["exceptions"] = function() trouble(300000) end,
}
programs[arg[1]]()
