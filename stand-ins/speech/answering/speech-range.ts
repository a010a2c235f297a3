// Tells speech from other sounds without understanding it: nobody speaks as evenly as a song, a fan or a tone sounds.

/** How many loud frames are a second of sound. */
const FRAMES = 50;
const FEWEST_FRAMES = 5;
/** Speech becomes so much louder and softer within a second: 10.5 dB. Plucked music comes to 10 dB. */
const RANGE = 3.35;
/** The part of the frames at either end that may be an accident, such as the first one of a sound. */
const OUTLIERS = 0.04;

/** Takes the level of each loud frame, and returns whether the last second of them sounds like speech. */
export function createSpeechRange() {
  let levels: number[] = [];
  return {
    add(level: number): boolean {
      levels = [...levels.slice(1 - FRAMES), level];
      if (levels.length < FEWEST_FRAMES) return false;
      const sorted = levels.toSorted((one, other) => one - other);
      const outliers = Math.ceil(OUTLIERS * sorted.length);
      return sorted.at(-1 - outliers)! >= RANGE * sorted[outliers]!;
    },
    forget: () => void (levels = []),
  };
}
