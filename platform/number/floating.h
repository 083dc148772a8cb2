// Floating numbers as people mean them.
#pragma once

namespace kx {

// The number that a calculation with doubles means: 3.3, where 1.1 * 3 gives 3.3000000000000003. That is a number up to
// 4 doubles away that has only 13 digits, or 3 places, if there is one. From 10^12 on, nothing changes.
double without_noise(double value);
// The same for the sum of a column, to which thousands of rows have added their noise: one of 11 digits, or 2 places,
// up to 256 doubles away.
double sum_without_noise(double value);

// The double that people would write for the real: 19.99, where the same bits are 19.989999771118164.
double widened(float value);

}  // namespace kx
