// The bounds of the live context buffer. A caller may lower each of them, and raise only three.

export const DEFAULT_LIMITS = Object.freeze({
  /** All buffered sources together. */
  bufferTokens: 4000,
  /** This much text that no batch has carried yet starts a batch. */
  triggerTokens: 3000,
  factTokens: 1500,
  /** The most that one read of facts returns. */
  contextTokens: 6000,
  maxSources: 128,
  maxFacts: 128,
  maxProducts: 500,
  maxSourceChars: 8000,
  maxBatchChars: 64_000,
  maxResultFacts: 256,
  maxQuoteChars: 2000,
});

export type LiveContextLimits = { readonly [Key in keyof typeof DEFAULT_LIMITS]: number };

const CEILINGS = new Map<string, number>(
  Object.entries({ ...DEFAULT_LIMITS, bufferTokens: 16_000, triggerTokens: 16_000, factTokens: 6000 }),
);

export const isWholeUpTo = (value: unknown, maximum: number): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= maximum;

export function limitsWith(overrides: Partial<LiveContextLimits> = {}): LiveContextLimits {
  for (const [key, value] of Object.entries(overrides))
    if (!isWholeUpTo(value, CEILINGS.get(key) ?? 0)) throw new Error(`Invalid live context limit: ${key}`);
  const limits = { ...DEFAULT_LIMITS, ...overrides };
  if (limits.triggerTokens > limits.bufferTokens) throw new Error('triggerTokens exceeds bufferTokens');
  return limits;
}
