import sqlite3


def main():
    connection = sqlite3.connect(":memory:")
    cursor = connection.cursor()
    cursor.execute("create table item (id integer, name varchar(40), price double)")
    name = "Item with a name of usual length"
    for id in range(1, 1000001):
        cursor.execute("insert into item values (?, ?, ?)", (id, name, id / 2))
    connection.commit()
    letters = total = 0
    for id, name, price in cursor.execute("select id, name, price from item"):
        letters += len(name)
        total += id + price
    print(letters, int(total))


main()
