local sum, turns = 0, 0
for i = 1, 20000000 do
  sum = sum + 3
  if sum > 1000 then
    sum = sum - 999
    turns = turns + 1
  end
end
print(turns)
