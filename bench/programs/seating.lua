local ROWS, SEATS = 20, 30
local Theatre = {}
Theatre.__index = Theatre

function Theatre:clear()
  self.taken, self.free = {}, {}
  for row = 1, ROWS do
    local seats = {}
    for seat = 1, SEATS do seats[seat] = 0 end
    self.taken[row] = seats
    self.free[row] = SEATS
  end
end

function Theatre:find_gap(row, size)
  local seats, length = self.taken[row], 0
  for seat = 1, SEATS do
    if seats[seat] == 0 then
      length = length + 1
      if length == size then return seat - size + 1 end
    else
      length = 0
    end
  end
  return 0
end

function Theatre:seat(party, size)
  local best, best_row, best_seat = 9999, 0, 0
  for row = 1, ROWS do
    if self.free[row] >= size then
      if row * 3 >= best then break end
      local first = self:find_gap(row, size)
      if first > 0 then
        local cost = math.floor(row * 3 + math.abs(first + size / 2 - SEATS / 2))
        if cost < best then best, best_row, best_seat = cost, row, first end
      end
    end
  end
  if best_row == 0 then return false end
  for seat = best_seat, best_seat + size - 1 do self.taken[best_row][seat] = party end
  self.free[best_row] = self.free[best_row] - size
  return true
end

function Theatre:leave(party)
  for row = 1, ROWS do
    local seats = self.taken[row]
    for seat = 1, SEATS do
      if seats[seat] == party then
        seats[seat] = 0
        self.free[row] = self.free[row] + 1
      end
    end
  end
end

function Theatre:plan()
  local text = {}
  for row = 1, ROWS do
    local seats = self.taken[row]
    for seat = 1, SEATS do
      if seats[seat] == 0 then
        text[#text + 1] = "."
      else
        text[#text + 1] = string.char(65 + seats[seat] % 26)
      end
    end
    text[#text + 1] = "\n"
  end
  return table.concat(text)
end

local theatre = setmetatable({}, Theatre)
local seated, refused, cheques, plan = 0, 0, 0
for evening = 1, 200 do
  theatre:clear()
  for party = 1, 260 do
    local size = (party * 7 + evening) % 5 + 1
    if theatre:seat(party, size) then
      seated = seated + size
    else
      refused = refused + 1
    end
    if party % 9 == 0 then theatre:leave(party - 4) end
  end
  plan = theatre:plan()
  cheques = cheques + (plan:find(".", 1, true) or 0) + #plan
end
print(seated .. " " .. refused .. " " .. cheques)
print(plan:sub(1, 30))
