local whole, parts, sum, tonumber = {}, {}, 0, tonumber
for i = 1, 1000 do
  whole[i] = tostring(i * 997)
  parts[i] = whole[i] .. ".25"
end
for _ = 1, 1000 do
  for i = 1, 1000 do sum = sum + tonumber(parts[i]) - tonumber(whole[i]) end
end
print(math.floor(sum))
