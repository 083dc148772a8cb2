local League = {}
League.__index = League

function League:enter(name)
  self.teams[#self.teams + 1] = {name = name, played = 0, points = 0, scored = 0, against = 0}
end

local function result(home, guest, home_goals, guest_goals)
  home.played = home.played + 1
  guest.played = guest.played + 1
  home.scored = home.scored + home_goals
  home.against = home.against + guest_goals
  guest.scored = guest.scored + guest_goals
  guest.against = guest.against + home_goals
  if home_goals > guest_goals then
    home.points = home.points + 3
  elseif home_goals < guest_goals then
    guest.points = guest.points + 3
  else
    home.points = home.points + 1
    guest.points = guest.points + 1
  end
end

local function better(a, b)
  if a.points ~= b.points then return a.points > b.points end
  if a.scored - a.against ~= b.scored - b.against then return a.scored - a.against > b.scored - b.against end
  if a.scored ~= b.scored then return a.scored > b.scored end
  return a.name < b.name
end

-- The table is nearly sorted, as it was before the round.
function League:rank()
  local teams = self.teams
  for i = 2, #teams do
    local team, j = teams[i], i - 1
    while j > 0 and better(team, teams[j]) do
      teams[j + 1] = teams[j]
      j = j - 1
    end
    teams[j + 1] = team
  end
end

function League:play(season)
  local teams, luck = self.teams, season
  local count = #teams
  for _ = 1, 18 do
    for i = 1, count // 2 do
      luck = (luck * 1103 + 12345) % 65536
      result(teams[i], teams[count + 1 - i], luck % 5, luck // 8 % 4)
    end
    self:rank()
  end
end

local names = {"Aston", "Burnley", "Chester", "Derby", "Exeter", "Fulham", "Grimsby", "Hull", "Ipswich", "Kendal"}
local best
local titles = 0
for season = 1, 4000 do
  local league = setmetatable({teams = {}}, League)
  for _, name in ipairs(names) do league:enter(name) end
  league:play(season)
  best = league.teams[1]
  if best.name == "Derby" then titles = titles + 1 end
end
print(string.format("%s %d %d:%d %d", best.name, best.points, best.scored, best.against, titles))
