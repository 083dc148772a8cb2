# The same items in plain lists, without a window.
from bisect import insort

appended = [{"label": f"Item {i}"} for i in range(1, 100001)]
appended.sort(key=lambda item: item["label"].lower())
ordered = []
for i in range(1, 100001):
    insort(ordered, {"label": f"Item {100000 + i * 7919 % 100000}"}, key=lambda item: item["label"].lower())
print(sum(len(item["label"]) for item in ordered), ordered[-1]["label"])
