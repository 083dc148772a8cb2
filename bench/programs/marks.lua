local rows = {}
for r = 1, 1000 do
  rows[r] = {pupil = "Pupil " .. r, maths = r * 31 % 101, english = r * 57 % 101, art = r * 83 % 101}
end
local passed, highest, best
for round = 1, 300 do
  passed, highest = 0, 0
  for r = 1, #rows do
    local row = rows[r]
    local mark = (row.maths + row.english + row.art) / 3 + round % 5
    row.mean = mark
    if mark >= 50 then
      row.result = "passed"
      passed = passed + 1
    else
      row.result = "failed"
    end
    if mark > highest then
      highest = mark
      best = row.pupil
    end
  end
end
local k = 0
for r = 1, #rows do if rows[r].result == "passed" then k = k + 1 end end
print(passed .. " " .. k .. " " .. best)
