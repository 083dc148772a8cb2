-- Kilowatt hours in a year with so many centimetres of insulation.
local function heat_needed(thickness)
  local inside, heat = 20, 0
  local conductance = 0.08 + 240 * 0.04 / (thickness + 3) / 10
  for day = 1, 365 do
    local outside = 9 - 11 * math.cos(2 * math.pi * (day - 15) / 365)
    for hour = 0, 23 do
      local sun = 0
      if hour > 7 and hour < 18 then sun = (hour - 7) * (18 - hour) * 0.04 end
      local wanted
      if hour < 6 or hour > 21 then wanted = 17 else wanted = 20.5 end
      local loss = (inside - outside - sun) * conductance
      local power = (wanted - inside) * 4 + loss
      if power < 0 then power = 0 end
      if power > 9 then power = 9 end
      if inside > 25 then loss = loss + (inside - 25) * 2 end
      inside = inside + (power + sun * 0.5 - loss) / 6
      heat = heat + power
    end
  end
  return heat
end

local best, lowest, first
for thickness = 2, 161 do
  local heat = heat_needed(thickness)
  local cost = heat * 0.11 + thickness * 38
  if thickness == 2 then first = heat end
  if thickness == 2 or cost < lowest then
    lowest = cost
    best = thickness
  end
end
print(string.format("%d cm %.2f %.1f", best, lowest, first))
