// Chooses how the next connection finds speech. Over music Qwen's usual way may hear nobody. Where a sound connection has
// missed what the seller has probably said, the next one gets that once more, and looks for it in the other way. That one
// answers later, so it stays only where it has proved that it is needed.
import type { TurnDetection } from '../../../src/shared/providers/realtime-events.ts';
import type { ReadyConnection } from '../connection/provider-link.ts';

type Way = TurnDetection['type'];
const OTHER: Readonly<Record<Way, Way>> = { server_vad: 'speaker_detection', speaker_detection: 'server_vad' };
/** After a single one, the line may have been bad. */
const REFUSALS = 2;

export class TurnDetectionChoice {
  #way: Way = 'server_vad';
  #present: Way = 'server_vad';
  /** It has yet to find what the other way has missed. */
  #isOnTrial = false;
  #findsNobody = false;
  #isSpent = false;
  /** The usual way has taken the place of the slower one, and has not found him yet. */
  #isBack = false;
  /** Whether the service takes "speaker_detection"; null while that is not clear. */
  #isTaken: boolean | null = null;
  /** How often it has taken a connection only without that. */
  #refusals = 0;
  /** The last attempt has failed, and may have done so for that. */
  #hasFailed = false;

  get way(): Way {
    return this.#hasFailed || this.#isTaken === false ? 'server_vad' : this.#way;
  }

  /** Neither way has found the seller, who has probably spoken. */
  get findsNobody(): boolean {
    return this.#findsNobody;
  }

  /** The seller has spoken without music, and the present connection hears him in the slower way for nothing. */
  get isSpent(): boolean {
    return this.#isSpent;
  }

  /** Otherwise it would be asked for that again and again, and nobody would hear a translation. */
  noteRefused(way: Way): void {
    if (way === 'speaker_detection') this.#isTaken = false;
  }

  /** No connection was to be had in this way, for whatever reason. */
  noteFailed(way: Way): void {
    this.#hasFailed = way === 'speaker_detection' && this.#isTaken === null;
  }

  /** Returns true for a connection that only stands in for one with "speaker_detection": what it misses proves nothing. */
  noteConnected({ turnDetection, knowsSpeakerDetection }: ReadyConnection): boolean {
    const isStandIn = this.#hasFailed;
    if (isStandIn) this.#isOnTrial = false;
    if (isStandIn && ++this.#refusals >= REFUSALS) this.#isTaken = false;
    if (turnDetection === 'speaker_detection') this.#isTaken = true;
    if (!knowsSpeakerDetection) this.#isTaken = false;
    this.#isBack ||= this.#isSpent;
    this.#present = turnDetection;
    this.#hasFailed = this.#isSpent = false;
    return isStandIn;
  }

  /** A sound connection has found nobody. The seller `hasSpoken`, as far as we can tell. */
  noteFoundNobody(hasSpoken: boolean): void {
    if (!hasSpoken) return this.#endTrial();
    this.#findsNobody ||= this.#isOnTrial;
    this.#isOnTrial = !this.#isOnTrial;
    this.#way = OTHER[this.#present];
  }

  /** The connection has found speech, which the last one `hasMissed`. Otherwise that would have found it as well. */
  noteFound(hasMissed: boolean, isOverMusic: boolean): void {
    const isSlow = this.#present === 'speaker_detection';
    this.#findsNobody = false;
    this.#endTrial();
    this.#isBack &&= isSlow;
    // In a quiet room, the last one has only hung for a while, unless that happens each time.
    if (hasMissed && (isOverMusic || !isSlow || this.#isBack)) this.#way = this.#present;
    this.#isSpent = isSlow && this.#way === 'server_vad' && !isOverMusic;
  }

  #endTrial(): void {
    if (this.#isOnTrial) this.#way = OTHER[this.#way];
    this.#isOnTrial = false;
  }
}
