from decimal import Decimal, ROUND_HALF_UP


def main():
    cent, rise, fall, rate = Decimal("0.01"), Decimal("0.37"), Decimal("499.99"), Decimal("0.19")
    price, total = Decimal("0.05"), Decimal(0)
    for _ in range(500000):
        price += rise
        if price > 500:
            price -= fall
        tax = (price * 3 * rate).quantize(cent, ROUND_HALF_UP)
        total += price * 3 + tax
    print(total)


main()
