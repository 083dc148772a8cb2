# The same keys in a text of one page.
exec "${KX:-$(dirname "$0")/../../build/product/bin/kx}" run bench.kxl bench 1
