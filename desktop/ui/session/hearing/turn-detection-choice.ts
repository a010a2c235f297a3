// Chooses how the next connection finds speech. Over music Qwen's usual way may hear nobody. Where a sound connection has
// missed what the seller has probably said, the next one gets that once more, and looks for it in the other way.
import type { TurnDetection } from '../../../src/shared/providers/realtime-events.ts';

type Way = TurnDetection['type'];
const OTHER: Readonly<Record<Way, Way>> = { server_vad: 'speaker_detection', speaker_detection: 'server_vad' };

export class TurnDetectionChoice {
  #way: Way = 'server_vad';
  /** It has yet to find what the other way has missed. */
  #isOnTrial = false;
  #findsNobody = false;

  get way(): Way {
    return this.#way;
  }

  /** Neither way has found the seller, who has probably spoken. */
  get findsNobody(): boolean {
    return this.#findsNobody;
  }

  /** A sound connection has found nobody. The seller `hasSpoken`, as far as we can tell. */
  noteFoundNobody(hasSpoken: boolean): void {
    if (!hasSpoken) return this.#endTrial(false);
    this.#findsNobody ||= this.#isOnTrial;
    this.#isOnTrial = !this.#isOnTrial;
    this.#way = OTHER[this.#way];
  }

  /** The connection has found speech, which the last one `hasMissed`. Otherwise that would have found it as well. */
  noteFound(hasMissed: boolean): void {
    this.#findsNobody = false;
    this.#endTrial(hasMissed);
  }

  #endTrial(hasHelped: boolean): void {
    if (this.#isOnTrial && !hasHelped) this.#way = OTHER[this.#way];
    this.#isOnTrial = false;
  }
}
