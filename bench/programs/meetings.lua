-- Days are counted from 1970-01-01, times are seconds.
local function day(year, month, d)
  return os.time{year = year, month = month, day = d, hour = 12} // 86400
end

local Room = {}
Room.__index = Room

function Room:free(wanted)
  for _, meeting in ipairs(self.meetings) do
    if meeting.day == wanted.day and meeting.begins < wanted.ends and wanted.begins < meeting.ends then
      return false
    end
  end
  return true
end

function Room:add(meeting) self.meetings[#self.meetings + 1] = meeting end

local Calendar = {}
Calendar.__index = Calendar

function Calendar.new(holidays)
  local rooms = {}
  for i = 1, 4 do rooms[i] = setmetatable({name = "Room " .. i, meetings = {}}, Room) end
  return setmetatable({holidays = holidays, rooms = rooms}, Calendar)
end

function Calendar:working(d)
  local weekday = (d + 4) % 7       -- 0 is Sunday
  if weekday == 0 or weekday == 6 then return false end
  for _, holiday in ipairs(self.holidays) do
    if holiday == d then return false end
  end
  return true
end

function Calendar:book(meeting)
  while true do
    if self:working(meeting.day) then
      for _, room in ipairs(self.rooms) do
        if room:free(meeting) then
          room:add(meeting)
          return meeting.title .. ": " .. room.name .. ", " .. os.date("!%Y-%m-%d", meeting.day * 86400) ..
            string.format(" %02d:%02d", meeting.begins // 3600, meeting.begins // 60 % 60)
        end
      end
    end
    meeting.day = meeting.day + 1
  end
end

local calendar
local january, april = day(2024, 1, 1), day(2024, 4, 1)
local letters, early, line = 0, 0, ""
for i = 1, 24000 do
  if i % 400 == 1 then
    calendar = Calendar.new{january, day(2024, 3, 29), april, day(2024, 5, 1)}
  end
  local begins = (8 + i % 8) * 3600 + i % 2 * 1800
  local wanted = january + i * 17 % 150
  line = calendar:book{title = "Team " .. i % 30, day = wanted,
    begins = begins, ends = begins + 1800 * (1 + i % 4)}
  letters = letters + #line
  if wanted < april and line:find("Room 1", 1, true) then early = early + 1 end
end
print(letters .. " " .. early .. " " .. line)
