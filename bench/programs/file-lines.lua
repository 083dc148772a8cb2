local lines = 0
for _ in io.lines("lines.txt") do lines = lines + 1 end
print(lines)
