local sum = 0
for i = 1, 250000 do
  local first = {following = false, number = 0}
  local last = first
  for j = 1, 3 do
    last.following = {following = false, number = 0}
    last = last.following
    last.number = j
  end
  last.following = first
  sum = sum + first.following.following.number
  if i % 1000 == 0 then collectgarbage() end
end
print(sum)
