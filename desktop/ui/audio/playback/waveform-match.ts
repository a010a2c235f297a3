// Where two pieces of speech fit together best: the two searches of the time compression.
import { dotProduct, slidingDotProducts } from '../dot-products.ts';

/** Only every second position is tried and only every fourth sample compared; speech loses nothing by it. */
const POSITION_STEP = 2;
const SAMPLE_STEP = 4;
const SAME_SCORE = 1e-9;

export interface FrameSearch {
  /** Where the previous frame's waveform would naturally go on. */
  readonly continuation: number;
  readonly first: number;
  readonly last: number;
  /** Preferred among positions that fit equally well. */
  readonly nominal: number;
}

/** Finds the position whose waveform is most like the continuation, by normalised cross-correlation. */
export class FrameMatcher {
  readonly #reference: Float64Array;
  readonly #candidates: Float64Array;
  readonly #products: Float64Array;
  readonly #scores: Float64Array;

  constructor(overlap: number, searchHalfWidth: number) {
    this.#reference = new Float64Array(Math.ceil(overlap / SAMPLE_STEP));
    this.#products = new Float64Array(Math.ceil((searchHalfWidth + 1) / 2));
    this.#candidates = new Float64Array(this.#products.length + this.#reference.length);
    this.#scores = new Float64Array(2 * this.#products.length);
  }

  bestPosition(input: Int16Array, { continuation, first, last, nominal }: FrameSearch): number {
    gather(this.#reference, input, continuation);
    this.#scoreEveryOther(input, first, 0);
    this.#scoreEveryOther(input, first, 1);
    let best = first;
    let bestScore = -Infinity;
    for (let i = 0, position = first; position <= last; i++, position += POSITION_STEP) {
      const score = this.#scores[i]!;
      const tied = Math.abs(score - bestScore) <= SAME_SCORE;
      if (tied ? Math.abs(position - nominal) >= Math.abs(best - nominal) : score < bestScore) continue;
      best = position;
      bestScore = score;
    }
    return best;
  }

  /** Every other position compares the same samples, shifted by one; so they are gathered once. */
  #scoreEveryOther(input: Int16Array, first: number, parity: 0 | 1): void {
    const reference = this.#reference;
    const candidates = this.#candidates;
    const products = this.#products;
    gather(candidates, input, first + parity * POSITION_STEP);
    slidingDotProducts(reference, candidates, products);
    const referenceEnergy = dotProduct(reference, reference, 0);
    // A sum of whole numbers, so sliding it along never drifts.
    let energy = dotProduct(candidates.subarray(0, reference.length), candidates, 0);
    for (let shift = 0; shift < products.length; shift++) {
      this.#scores[2 * shift + parity] = products[shift]! / Math.max(1, Math.sqrt(referenceEnergy * energy));
      energy += candidates[shift + reference.length]! ** 2 - candidates[shift]! ** 2;
    }
  }
}

/** The compared samples from `start` on; what lies past the input's end is silence. */
function gather(target: Float64Array, input: Int16Array, start: number): void {
  const available = Math.max(0, Math.min(target.length, Math.ceil((input.length - start) / SAMPLE_STEP)));
  for (let i = 0; i < available; i++) target[i] = input[start + i * SAMPLE_STEP]!;
  target.fill(0, available);
}

const SPLICE_FADE_SAMPLES = 16;

function spliceCost(output: Int16Array, original: Int16Array, offset: number, fade: number): number {
  let difference = 0;
  let energy = 0;
  for (let i = offset; i < offset + fade; i++) {
    difference += (output[i]! - original[i]!) ** 2;
    energy += output[i]! ** 2 + original[i]! ** 2;
  }
  const step = offset > 0 ? Math.abs(output[offset - 1]! - original[offset]!) / 32768 : 0;
  return difference / Math.max(1, energy) + step;
}

/** Cross-fades `output` into `original` (same length) where they match best, keeping `keep` or more of its samples. */
export function spliceInto(output: Int16Array, original: Int16Array, keep: number): void {
  const fade = Math.min(SPLICE_FADE_SAMPLES, output.length);
  let best = 0;
  let bestCost = Infinity;
  for (let offset = 0; offset <= output.length - Math.max(fade, keep); offset++) {
    const cost = spliceCost(output, original, offset, fade);
    if (cost >= bestCost) continue;
    best = offset;
    bestCost = cost;
  }
  for (let i = 0; i < fade; i++) {
    const share = Math.sin(((fade > 1 ? i / (fade - 1) : 1) * Math.PI) / 2) ** 2;
    output[best + i] = Math.round(output[best + i]! * (1 - share) + original[best + i]! * share);
  }
  output.set(original.subarray(best + fade), best + fade);
}
