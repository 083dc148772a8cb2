local function quicksort(items, low, high)
  if low >= high then return end
  local i, j, pivot = low, high, items[(low + high) // 2]
  while i <= j do
    while items[i] < pivot do i = i + 1 end
    while items[j] > pivot do j = j - 1 end
    if i <= j then
      items[i], items[j] = items[j], items[i]
      i, j = i + 1, j - 1
    end
  end
  quicksort(items, low, j)
  quicksort(items, i, high)
end

local items, seed, sum, count = {}, 1, 0, 300000
for i = 1, count do
  seed = (seed * 1021 + 7) % 1000003
  items[i] = seed
end
quicksort(items, 1, count)
for i = 1, count do sum = (sum * 31 + items[i]) % 1000003 end
print(sum)
