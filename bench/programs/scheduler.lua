local Task = {}
Task.__index = Task

function Task:late(by) self.due = self.due + by % 3 end

function Task:run(clock)
  if clock > self.due + 5 then self:late(clock - self.due) end
  if clock % 50 == 49 then error({task = self.name}) end
  self.repeats = self.repeats - 1
  self.due = self.due + 100 + self.repeats % 17
  return self.repeats > 0
end

local Scheduler = {}
Scheduler.__index = Scheduler

function Scheduler:add(task)
  self.count = self.count + 1
  local heap, at = self.heap, self.count
  heap[at] = task
  while at > 1 do
    local above = (at - at % 2) / 2
    if heap[above].due <= task.due then break end
    heap[at] = heap[above]
    heap[above] = task
    at = above
  end
end

function Scheduler:take()
  local heap, at = self.heap, 1
  local first, moved = heap[1], heap[self.count]
  heap[self.count] = nil
  self.count = self.count - 1
  if self.count == 0 then return first end
  heap[1] = moved
  while at * 2 <= self.count do
    local below = at * 2
    if below < self.count and heap[below + 1].due < heap[below].due then below = below + 1 end
    if moved.due <= heap[below].due then break end
    heap[at] = heap[below]
    heap[below] = moved
    at = below
  end
  return first
end

function Scheduler:run()
  local clock = 0
  while self.count > 0 do
    local task = self:take()
    clock = math.max(clock + 1, task.due)
    local ok, result = pcall(task.run, task, clock)
    if ok then
      if result then self:add(task) end
      self.done = self.done + 1
    else
      self.failed = self.failed + 1
      self.last = result.task
    end
  end
end

local scheduler = setmetatable({heap = {}, count = 0, done = 0, failed = 0, last = ""}, Scheduler)
for i = 1, 10000 do
  scheduler:add(setmetatable({name = "task " .. i, due = i * 7919 % 10007, repeats = i % 40}, Task))
end
scheduler:run()
print(scheduler.done .. " " .. scheduler.failed .. " " .. scheduler.last)
