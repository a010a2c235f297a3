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
  /** The slower way has found what the usual one had missed, and would miss again. */
  #isSlowNeeded = false;
  /** The present way has yet to find what the other one has missed. */
  #isOnTrial = false;
  #findsNobody = false;
  #isSpent = false;
  /** The usual way has taken the place of the slower one, and has not found him yet. */
  #isBack = false;
  /** How often in a row the service has taken a connection only without "speaker_detection". */
  #refusals = 0;
  /** The last attempt has failed, and may have done so for that. */
  #hasFailed = false;

  get way(): Way {
    return this.#hasFailed || this.#refusals >= REFUSALS ? 'server_vad' : this.#way;
  }

  /** Neither way has found the seller, who has probably spoken. */
  get findsNobody(): boolean {
    return this.#findsNobody;
  }

  /** The seller has spoken without music, and the present connection hears him in the slower way for nothing. */
  get isSpent(): boolean {
    return this.#isSpent;
  }

  /** The present connection finishes for it. If it were lost, the next one would get all that the usual way had missed. */
  leaveSpent(): void {
    this.#way = 'server_vad';
  }

  /** Otherwise it would be asked for that again and again, and nobody would hear a translation. */
  noteRefused(way: Way): void {
    if (way === 'speaker_detection') this.#refusals = REFUSALS;
  }

  /** No connection was to be had in this way, for whatever reason. A service that has taken it before has a bad line. */
  noteFailed(way: Way): void {
    this.#hasFailed = way === 'speaker_detection' && !this.#isSlowNeeded;
  }

  /** Returns true for a connection that only stands in for one with "speaker_detection": what it misses proves nothing. */
  noteConnected({ turnDetection, knowsSpeakerDetection }: ReadyConnection): boolean {
    const isStandIn = this.#hasFailed;
    if (isStandIn) this.#refusals++;
    if (turnDetection === 'speaker_detection') this.#refusals = 0;
    if (!knowsSpeakerDetection) this.#refusals = REFUSALS;
    this.#isBack ||= this.#isSpent && turnDetection === 'server_vad';
    this.#present = turnDetection;
    this.#hasFailed = this.#isSpent = false;
    return isStandIn;
  }

  /** A sound connection has found nobody. The seller `hasSpoken`, as far as we can tell. */
  noteFoundNobody(hasSpoken: boolean): void {
    if (hasSpoken) this.#way = OTHER[this.#present];
    else if (this.#isOnTrial) this.#way = this.#isSlowNeeded ? 'speaker_detection' : 'server_vad';
    this.#findsNobody ||= hasSpoken && this.#isOnTrial;
    this.#isOnTrial = hasSpoken && !this.#isOnTrial;
  }

  /** The connection has found speech, which the last one `hasMissed`. Otherwise that would have found it as well. */
  noteFound(hasMissed: boolean, isOverMusic: boolean): void {
    const isSlow = this.#present === 'speaker_detection';
    this.#findsNobody = this.#isOnTrial = false;
    this.#isBack &&= isSlow;
    // In a quiet room, the last one has only hung for a while, unless that happens each time.
    if (hasMissed && (isOverMusic || !isSlow || this.#isBack)) this.#isSlowNeeded = isSlow;
    this.#way = isSlow || this.#isSlowNeeded ? 'speaker_detection' : 'server_vad';
    this.#isSpent = isSlow && !this.#isSlowNeeded && !isOverMusic;
  }
}
