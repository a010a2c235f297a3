// Counts captions, and gives each sentence a short name for the log in place of the provider's id.
import { BoundedMap } from '../../../../src/shared/bounded.ts';

interface UnitReference {
  readonly unitReference: string;
  /**
   * Stays undefined until the first `caption` call, even when `reference` has already named the
   * unit. That absence is what marks a first presentation.
   */
  firstReceivedAtMs?: number;
}

export class CaptionMetrics {
  readonly #units = new BoundedMap<string, UnitReference>(256);
  readonly #counts = {
    captionUpdates: 0,
    captionUnits: 0,
    maxPresentationDelayMs: 0,
    skippedChunks: 0,
    maxRequestedRate: 1,
  };
  #ordinal = 0;

  reference(unitId: string, generation: number): UnitReference {
    // The generation is part of the key, so an id that comes again on another connection gets a
    // name of its own. The ordinal runs on across generations: g1-u1 can be followed by g2-u2.
    const key = `${generation}:${unitId}`;
    const reference = this.#units.get(key) ?? { unitReference: `g${generation}-u${++this.#ordinal}` };
    this.#units.set(key, reference);
    return reference;
  }

  caption(unitId: string, generation: number, receivedAtMs: number, displayedAtMs: number) {
    const counts = this.#counts;
    const reference = this.reference(unitId, generation);
    // Has to be read before the next line fills the time in.
    const firstPresentation = reference.firstReceivedAtMs === undefined;
    reference.firstReceivedAtMs ??= receivedAtMs;
    if (firstPresentation) counts.captionUnits++;
    counts.captionUpdates++;
    // Measured for each update, not just the first of a unit. The maximum starts at 0, so a
    // negative delay leaves it alone.
    counts.maxPresentationDelayMs = Math.max(counts.maxPresentationDelayMs, displayedAtMs - receivedAtMs);
    return { ...reference, firstPresentation };
  }

  stretch(rate: number): void {
    this.#counts.maxRequestedRate = Math.max(this.#counts.maxRequestedRate, rate);
  }

  skip(chunks: number): void {
    this.#counts.skippedChunks += chunks;
  }

  snapshot() {
    const privacy = { rawTextPersisted: false, rawAudioPersisted: false, deviceAudibilityVerified: false };
    return { ...this.#counts, retainedAliases: this.#units.size, ...privacy };
  }
}
