local found = 0
for n = 2, 400000 do
  local d = 2
  while d * d <= n do
    if n % d == 0 then break end
    d = d + 1
  end
  if d * d > n then found = found + 1 end
end
print(found)
