// Sums of products, where nearly all the time of the audio analysis goes. Both keep four independent sums, which lets
// the processor work where a single sum would make it wait for each addition.

/** The sum of kernel[k] × signal[start + k]. */
export function dotProduct(kernel: Float64Array, signal: Float64Array, start: number): number {
  let sum0 = 0;
  let sum1 = 0;
  let sum2 = 0;
  let sum3 = 0;
  let k = 0;
  for (const last = kernel.length - 3; k < last; k += 4) {
    sum0 += kernel[k]! * signal[start + k]!;
    sum1 += kernel[k + 1]! * signal[start + k + 1]!;
    sum2 += kernel[k + 2]! * signal[start + k + 2]!;
    sum3 += kernel[k + 3]! * signal[start + k + 3]!;
  }
  for (; k < kernel.length; k++) sum0 += kernel[k]! * signal[start + k]!;
  return sum0 + sum1 + sum2 + sum3;
}

/** Fills `products[shift]` with `dotProduct(kernel, signal, shift)`, reading each sample once for four shifts. */
export function slidingDotProducts(kernel: Float64Array, signal: Float64Array, products: Float64Array): void {
  let shift = 0;
  for (; shift + 4 <= products.length; shift += 4) {
    let sum0 = 0;
    let sum1 = 0;
    let sum2 = 0;
    let sum3 = 0;
    let sample0 = signal[shift]!;
    let sample1 = signal[shift + 1]!;
    let sample2 = signal[shift + 2]!;
    for (let k = 0; k < kernel.length; k++) {
      const weight = kernel[k]!;
      const sample3 = signal[shift + k + 3]!;
      sum0 += weight * sample0;
      sum1 += weight * sample1;
      sum2 += weight * sample2;
      sum3 += weight * sample3;
      sample0 = sample1;
      sample1 = sample2;
      sample2 = sample3;
    }
    products[shift] = sum0;
    products[shift + 1] = sum1;
    products[shift + 2] = sum2;
    products[shift + 3] = sum3;
  }
  for (; shift < products.length; shift++) products[shift] = dotProduct(kernel, signal, shift);
}
