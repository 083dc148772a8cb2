local function fail() error({text = ""}) end

local caught = 0
for i = 1, 500000 do
  if not pcall(fail) then caught = caught + 1 end
end
print(caught)
