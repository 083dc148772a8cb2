local length = 0
for i = 1, 300000 do
  length = length + #tostring(i) + #string.format("%.2f", i / 4) + #tostring(i + 0.5)
end
print(length)
