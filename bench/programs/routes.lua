local function distance(a, b)
  return math.sqrt((a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y))
end

local function turn(places, first, last)
  while first < last do
    local kept = places[first]
    places[first] = places[last]
    places[last] = kept
    first = first + 1
    last = last - 1
  end
end

local function length(places)
  local sum = 0
  for i = 2, #places do sum = sum + distance(places[i - 1], places[i]) end
  return sum
end

local places, seed, sum = {}, 3, 0
for _ = 1, 20 do
  for i = 1, 120 do
    local place = {name = "place " .. i}
    seed = (seed * 1221 + 7) % 65537
    place.x = seed % 1000
    seed = (seed * 1221 + 7) % 65537
    place.y = seed % 1000
    places[i] = place
  end
  local better = 1
  while better > 0 do
    better = 0
    for i = 2, 118 do
      for j = i + 1, 119 do
        local before = distance(places[i - 1], places[i]) + distance(places[j], places[j + 1])
        local after = distance(places[i - 1], places[j]) + distance(places[i], places[j + 1])
        if after < before - 0.001 then
          turn(places, i, j)
          better = better + 1
        end
      end
    end
  end
  sum = sum + length(places)
end
print(string.format("%.0f %s", sum, places[60].name))
