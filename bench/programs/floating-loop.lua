local inside, size = 0, 400
for y = 1, size do
  local ci = 2.0 * y / size - 1
  for x = 1, size do
    local cr, zr, zi, out = 2.0 * x / size - 1.5, 0.0, 0.0, false
    for i = 1, 100 do
      local r2, i2 = zr * zr, zi * zi
      if r2 + i2 > 4.0 then out = true break end
      zi = 2.0 * zr * zi + ci
      zr = r2 - i2 + cr
    end
    if not out then inside = inside + 1 end
  end
end
print(inside)
