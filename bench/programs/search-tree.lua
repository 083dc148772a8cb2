local Tree = {}
Tree.__index = Tree

function Tree:insert(key, value)
  local node, above = self.root, nil
  while node do
    if node.key == key then
      node.value = value
      return
    end
    above = node
    if key < node.key then node = node.left else node = node.right end
  end
  node = {key = key, value = value}
  self.count = self.count + 1
  if not above then self.root = node
  elseif key < above.key then above.left = node
  else above.right = node end
end

function Tree:find(key)
  local node = self.root
  while node do
    if node.key == key then return node end
    if key < node.key then node = node.left else node = node.right end
  end
  return node
end

function Tree:height(node)
  if not node then return 0 end
  return 1 + math.max(self:height(node.left), self:height(node.right))
end

function Tree:without(node, key)
  if not node then return node end
  if key < node.key then
    node.left = self:without(node.left, key)
  elseif key > node.key then
    node.right = self:without(node.right, key)
  else
    self.count = self.count - 1
    if not node.left then return node.right end
    if not node.right then return node.left end
    local least = node.right
    while least.left do least = least.left end
    node.key = least.key
    node.value = least.value
    self.count = self.count + 1
    node.right = self:without(node.right, least.key)
  end
  return node
end

function Tree:remove(key)
  self.root = self:without(self.root, key)
end

local key, found = 1, 0
for _ = 1, 5 do
  local tree = setmetatable({count = 0}, Tree)
  for i = 1, 10000 do
    key = (key * 1221 + 7) % 65537
    tree:insert(key, "value " .. i)
  end
  for i = 1, 65537 do
    if tree:find(i) then found = found + 1 end
  end
  found = found + tree:height(tree.root)
  for i = 2, 65537, 2 do tree:remove(i) end
  found = found + tree.count
end
print(found)
