local sqrt = math.sqrt

local function body(x, y, z, vx, vy, vz, mass)
  return {x = x, y = y, z = z, vx = vx, vy = vy, vz = vz, mass = mass}
end

local function advance(bodies, dt)
  local count = #bodies
  for i = 1, count do
    local a = bodies[i]
    for j = i + 1, count do
      local b = bodies[j]
      local dx, dy, dz = a.x - b.x, a.y - b.y, a.z - b.z
      local square = dx * dx + dy * dy + dz * dz
      local pull = dt / (square * sqrt(square))
      local am, bm = a.mass * pull, b.mass * pull
      a.vx, a.vy, a.vz = a.vx - dx * bm, a.vy - dy * bm, a.vz - dz * bm
      b.vx, b.vy, b.vz = b.vx + dx * am, b.vy + dy * am, b.vz + dz * am
    end
    a.x, a.y, a.z = a.x + dt * a.vx, a.y + dt * a.vy, a.z + dt * a.vz
  end
end

local function energy(bodies)
  local sum = 0.0
  for i, a in ipairs(bodies) do
    sum = sum + a.mass * (a.vx ^ 2 + a.vy ^ 2 + a.vz ^ 2) / 2
    for j = i + 1, #bodies do
      local b = bodies[j]
      sum = sum - a.mass * b.mass / sqrt((a.x - b.x) ^ 2 + (a.y - b.y) ^ 2 + (a.z - b.z) ^ 2)
    end
  end
  return sum
end

local bodies = {
  body(0.000000, 0.000000, 0.000000, 0.000000, 0.000000, 0.000000, 39.478418),
  body(4.841431, -1.160320, -0.103622, 0.606326, 2.811987, -0.025218, 0.037694),
  body(8.343367, 4.124799, -0.403523, -1.010774, 1.825662, 0.008416, 0.011286),
  body(12.894370, -15.111151, -0.223308, 1.082791, 0.868713, -0.010833, 0.001724),
  body(15.379697, -25.919315, 0.179259, 0.979091, 0.594699, -0.034756, 0.002034),
}
for i = 1, 50000 do advance(bodies, 0.01) end
print(math.floor(energy(bodies) * -1000000))
