local CLASSES, DAYS, HOURS, PATIENCE = 4, 5, 7, 10000

local function grid(value)
  local days = {}
  for day = 1, DAYS do
    days[day] = {}
    for hour = 1, HOURS do days[day][hour] = value end
  end
  return days
end

local Teacher = {}
Teacher.__index = Teacher

function Teacher.new(class, subject, dayoff)
  return setmetatable({subject = subject, dayoff = dayoff, busy = grid(false)}, class)
end

function Teacher:isfree(day, hour)
  return not self.busy[day][hour]
end

local Parttimer = setmetatable({}, Teacher)
Parttimer.__index = Parttimer

function Parttimer:isfree(day, hour)
  if day == self.dayoff or hour == 1 then return false end
  return Teacher.isfree(self, day, hour)
end

local School = {}
School.__index = School

function School.new(year)
  local school = setmetatable({tries = 0, lessons = {}, plan = {}}, School)
  for group = 1, CLASSES do school.plan[group] = grid(nil) end
  local subjects = {"Music", "Art", "Mathematics", "English", "History", "Biology", "Sport"}
  local weekly = {3, 2, 5, 5, 4, 4, 4}
  for i, subject in ipairs(subjects) do
    local teacher = Teacher.new(weekly[i] < 4 and Parttimer or Teacher, subject, (i * 3 + year) % 5 + 1)
    for group = 1, CLASSES do
      for _ = 1, weekly[i] do table.insert(school.lessons, {group = group, teacher = teacher}) end
    end
  end
  return school
end

-- Whether the class has that subject on this day already.
function School:had(lesson, day)
  local hours = self.plan[lesson.group][day]
  for hour = 1, HOURS do
    if hours[hour] == lesson.teacher then return true end
  end
  return false
end

-- Finds an hour for this lesson and all that follow.
function School:place(number)
  local lesson = self.lessons[number]
  if not lesson then return true end
  local teacher = lesson.teacher
  for day = 1, DAYS do
    if not self:had(lesson, day) then
      local hours = self.plan[lesson.group][day]
      for hour = 1, HOURS do
        if not hours[hour] and teacher:isfree(day, hour) then
          self.tries = self.tries + 1
          if self.tries > PATIENCE then
            error({message = "No hour for " .. teacher.subject .. " in class " .. lesson.group})
          end
          hours[hour] = teacher
          teacher.busy[day][hour] = true
          if self:place(number + 1) then return true end
          hours[hour] = nil
          teacher.busy[day][hour] = false
        end
      end
    end
  end
  return false
end

function School:daytext(group, day)
  local texts = {}
  for hour = 1, HOURS do
    local teacher = self.plan[group][day][hour]
    texts[hour] = teacher and teacher.subject:sub(1, 4):lower() or "free"
  end
  return table.concat(texts, ", ")
end

local found, tries, monday, reason = 0, 0
for year = 1, 30 do
  local school = School.new(year)
  local ok, result = pcall(school.place, school, 1)
  if not ok then
    reason = result.message
  elseif result then
    found = found + 1
    monday = school:daytext(3, 1)
  end
  tries = tries + school.tries
end
print(found .. " timetables after " .. tries .. " tries; " .. reason)
print(monday)
