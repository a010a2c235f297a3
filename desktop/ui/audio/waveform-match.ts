// Where two pieces of speech fit together best: the two searches of the time compression.

/** Only every second position is tried and only every fourth sample compared; speech loses nothing by it. */
const POSITION_STEP = 2;
const SAMPLE_STEP = 4;
const SAME_SCORE = 1e-9;

export interface FrameSearch {
  /** Where the previous frame's waveform would naturally go on. */
  readonly continuation: number;
  readonly first: number;
  readonly last: number;
  /** Wins among positions that fit equally well. */
  readonly nominal: number;
}

/** Finds the position whose waveform is most like the continuation, by normalised cross-correlation. */
export class FrameMatcher {
  readonly #reference: Float64Array;
  /** Every second input sample from the first position on: position `i` compares entries i, i + 2, i + 4, … */
  readonly #candidates: Float64Array;
  readonly #products: Float64Array;
  readonly #energies: Float64Array;

  constructor(overlap: number, searchHalfWidth: number) {
    const positions = searchHalfWidth + 1 + 3; // the products are summed four positions at a time
    this.#reference = new Float64Array(Math.ceil(overlap / SAMPLE_STEP));
    this.#candidates = new Float64Array(positions + 2 * this.#reference.length);
    this.#products = new Float64Array(positions);
    this.#energies = new Float64Array(positions);
  }

  bestPosition(input: Int16Array, { continuation, first, last, nominal }: FrameSearch): number {
    const count = Math.floor((last - first) / POSITION_STEP) + 1;
    gather(this.#reference, input, continuation, SAMPLE_STEP);
    gather(this.#candidates, input, first, POSITION_STEP);
    this.#sumProducts(count);
    this.#sumEnergies(count);

    let referenceEnergy = 0;
    for (const sample of this.#reference) referenceEnergy += sample * sample;
    let best = first;
    let bestScore = -Infinity;
    for (let i = 0; i < count; i++) {
      const position = first + i * POSITION_STEP;
      const score = this.#products[i]! / Math.max(1, Math.sqrt(referenceEnergy * this.#energies[i]!));
      const wins =
        Math.abs(score - bestScore) <= SAME_SCORE
          ? Math.abs(position - nominal) < Math.abs(best - nominal)
          : score > bestScore;
      if (!wins) continue;
      best = position;
      bestScore = score;
    }
    return best;
  }

  /** Nearly all the time goes here. Four independent sums keep the processor busy where one would make it wait. */
  #sumProducts(count: number): void {
    const reference = this.#reference;
    const candidates = this.#candidates;
    const products = this.#products;
    for (let i = 0; i < count; i += 4) {
      let sum0 = 0;
      let sum1 = 0;
      let sum2 = 0;
      let sum3 = 0;
      let sample0 = candidates[i]!;
      let sample1 = candidates[i + 1]!;
      for (let k = 0, at = i + 2; k < reference.length; k++, at += 2) {
        const weight = reference[k]!;
        const sample2 = candidates[at]!;
        const sample3 = candidates[at + 1]!;
        sum0 += weight * sample0;
        sum1 += weight * sample1;
        sum2 += weight * sample2;
        sum3 += weight * sample3;
        sample0 = sample2;
        sample1 = sample3;
      }
      products[i] = sum0;
      products[i + 1] = sum1;
      products[i + 2] = sum2;
      products[i + 3] = sum3;
    }
  }

  /** A position shares all samples but one with the position two before it. The sums are whole, so nothing drifts. */
  #sumEnergies(count: number): void {
    const candidates = this.#candidates;
    const span = 2 * this.#reference.length;
    for (let phase = 0; phase < 2; phase++) {
      let energy = 0;
      for (let at = phase; at < phase + span; at += 2) energy += candidates[at]! ** 2;
      for (let i = phase; i < count; i += 2) {
        this.#energies[i] = energy;
        energy += candidates[i + span]! ** 2 - candidates[i]! ** 2;
      }
    }
  }
}

/** Every `step`th sample from `start` on; what lies past the input's end is silence. */
function gather(target: Float64Array, input: Int16Array, start: number, step: number): void {
  const available = Math.max(0, Math.min(target.length, Math.ceil((input.length - start) / step)));
  for (let i = 0; i < available; i++) target[i] = input[start + i * step]!;
  target.fill(0, available);
}

const SPLICE_FADE_SAMPLES = 16;

function spliceCost(made: Int16Array, truth: Int16Array, offset: number, fade: number): number {
  let difference = 0;
  let energy = 0;
  for (let i = offset; i < offset + fade; i++) {
    difference += (made[i]! - truth[i]!) ** 2;
    energy += made[i]! ** 2 + truth[i]! ** 2;
  }
  const step = offset > 0 ? Math.abs(made[offset - 1]! - truth[offset]!) / 32768 : 0;
  return difference / Math.max(1, energy) + step;
}

/** Fades `made` over into `truth`, of the same length, where they are most alike; at least `keep` samples are true. */
export function spliceInto(made: Int16Array, truth: Int16Array, keep: number): void {
  const fade = Math.min(SPLICE_FADE_SAMPLES, made.length);
  let best = 0;
  let bestCost = Infinity;
  for (let offset = 0; offset <= made.length - Math.max(fade, keep); offset++) {
    const cost = spliceCost(made, truth, offset, fade);
    if (cost >= bestCost) continue;
    best = offset;
    bestCost = cost;
  }
  for (let i = 0; i < fade; i++) {
    const share = Math.sin(((fade > 1 ? i / (fade - 1) : 1) * Math.PI) / 2) ** 2;
    made[best + i] = Math.round(made[best + i]! * (1 - share) + truth[best + i]! * share);
  }
  made.set(truth.subarray(best + fade), best + fade);
}
