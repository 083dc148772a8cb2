local rows = {}
for i = 1, 500 do
  rows[#rows + 1] = {sku = "A" .. (i * 37 % 500 + 1000), qty = 100, moves = 0, price = 1.5 * (i % 20) + 1}
end
local function find(sku)
  for r = 1, #rows do if rows[r].sku == sku then return r end end
  return 0
end
local missing, total = 0, 0
for i = 1, 60000 do
  local r = find("A" .. (i * 7919 % 520 + 1000))
  if r == 0 then missing = missing + 1
  else
    local row = rows[r]
    row.qty = row.qty + i % 7 - 3
    row.moves = row.moves + 1
  end
end
for r = 1, #rows do total = total + rows[r].qty * rows[r].price end
print(missing .. " " .. string.format("%.14g", total))
