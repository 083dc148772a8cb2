local adder = require("adder")()
local sum = 0
for i = 1, 10000000 do
  sum = adder:add(sum, 3)
end
print(sum)
