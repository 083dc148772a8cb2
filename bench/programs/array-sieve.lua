local struck, found, last = {}, 0, 3000000
for i = 1, last do struck[i] = false end
for i = 2, last do
  if not struck[i] then
    found = found + 1
    for j = i + i, last, i do struck[j] = true end
  end
end
print(found)
