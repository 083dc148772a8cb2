# The same items in plain lists, without a window.
from bisect import insort

box, view = [], []
for i in range(1, 100001):
    box.append(f"Item {i}")
    view.append({"label": f"Item {i}\t{i}"})
box, view = [], []
for i in range(1, 100001):
    label = f"Item {100000 + i * 7919 % 100000}"
    insort(box, label, key=str.lower)
    insort(view, {"label": f"{label}\t{i}"}, key=lambda item: item["label"].lower())
print(box[29999], view[29999]["label"].split("\t")[0])
