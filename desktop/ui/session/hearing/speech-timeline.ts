// What was said on one connection, as our detector and the provider noticed it, and how much of that the provider still
// owes. Positions are milliseconds of audio sent on the connection, as the provider counts them too.
import { BoundedMap } from '../../../src/shared/bounded.ts';
import type { AudioClass } from '../../audio/upload/audio-queue.ts';
import { SLOWEST_HEARING } from './assumptions.ts';

/** More than are said in the two minutes that a lost connection may leave to be translated at once. */
const REMEMBERED_UNITS = 256;

const PACE_TOLERANCE_MS = 1000;

interface Burst {
  readonly startMs: number;
  readonly endMs: number;
}

interface ProviderUnit {
  readonly startMs: number;
  endMs?: number;
  /** For a unit whose end the provider has not reported: it was over by then. */
  latestEndMs?: number;
  translated: boolean;
  /** The audience has its translation, or it has none. */
  settled: boolean;
}

export class SpeechTimeline {
  /** Grows with every sign of local speech. A checkpoint is a value of it. */
  sequence = 0;
  lastSpeechAtMs = -Infinity;
  /** The provider has said where it hears speech. It may only tell what was said. */
  isLocated = false;
  #transmittedMs = 0;
  #burstActive = false;
  readonly #bursts: Burst[] = [];
  /** In the order in which they began. */
  readonly #units = new BoundedMap<string, ProviderUnit>(REMEMBERED_UNITS);
  readonly #readyAtMs: number;

  constructor(readyAtMs = 0) {
    this.#readyAtMs = readyAtMs;
  }

  get transmittedMs(): number {
    return this.#transmittedMs;
  }

  /** Our detector has heard speech. */
  get detected(): boolean {
    return this.#bursts.length > 0;
  }

  /** The provider has said that it hears speech, or what was said. */
  get isNoticed(): boolean {
    return this.#units.size > 0;
  }

  /** The provider has noticed speech and not translated it yet. Our own detector may have missed it. */
  get translationDue(): boolean {
    return this.#lastUnit?.translated === false;
  }

  get caughtUpToLatestSpeech(): boolean {
    const burst = this.#bursts.at(-1);
    if (!burst) return true;
    const unit = [...this.#units.values()].findLast(({ endMs }) => endMs !== undefined);
    return unit !== undefined && unit.endMs! > burst.startMs && unit.startMs < burst.endMs && unit.translated;
  }

  /** Before this point nothing is owed. */
  get settledMs(): number {
    let untilMs = 0;
    for (const { settled, endMs = untilMs } of this.#units.values()) {
      if (!settled) break;
      untilMs = endMs;
    }
    return untilMs;
  }

  /** Where the last speech that the provider has noticed ends; infinite while that is unknown. */
  get noticedMs(): number {
    return this.#lastUnit?.endMs ?? Infinity;
  }

  /** Where the oldest unit begins that is still owed; infinite when there is none. */
  get owedFromMs(): number {
    return this.#units.values().find(({ settled }) => !settled)?.startMs ?? Infinity;
  }

  /** In the order in which they began. */
  get owedUnitIds(): string[] {
    return [...this.#units].flatMap(([id, { settled }]) => (settled ? [] : [id]));
  }

  transmit(audioClass: AudioClass, durationMs: number): void {
    const burst = this.#burstActive ? this.#bursts.pop() : undefined;
    const startMs = burst?.startMs ?? this.#transmittedMs;
    this.#transmittedMs += durationMs;
    if (audioClass === 'speech') this.#bursts.push({ startMs, endMs: this.#transmittedMs });
    else if (burst) this.#bursts.push(burst);
    if (audioClass === 'speech') this.#burstActive = true;
    if (audioClass === 'suppressed_silence') this.#burstActive = false;
    if (this.#bursts.length > REMEMBERED_UNITS) this.#bursts.shift();
  }

  /**
   * For a provider that does not say where its sentence ended: at the end of the last burst that has been over for the
   * pause that ends a sentence. All audio so far counts where our detector heard nothing at all.
   */
  lastSentenceEndMs(silenceMs: number): number {
    if (!this.detected) return this.#transmittedMs;
    return this.#bursts.findLast(({ endMs }) => endMs <= this.#transmittedMs - silenceMs)?.endMs ?? 0;
  }

  /** The same for the first sentence that has ended after `fromMs`. */
  nextSentenceEndMs(fromMs: number, silenceMs: number): number {
    return (
      this.#bursts.find(({ endMs }) => endMs > fromMs && endMs <= this.#transmittedMs - silenceMs)?.endMs ?? fromMs
    );
  }

  startOf(unitId: string): number {
    return this.#units.get(unitId)?.startMs ?? -1;
  }

  /** Its audio will not be sent again. */
  isSettled(unitId: string): boolean {
    return this.#units.get(unitId)?.settled ?? false;
  }

  begin(unitId: string, startMs: number): void {
    if (startMs < 0 || this.#units.has(unitId)) return;
    const previous = this.#lastUnit;
    if (previous && previous.startMs < startMs) previous.endMs = Math.min(previous.endMs ?? startMs, startMs);
    this.#units.set(unitId, { startMs, translated: false, settled: false });
  }

  end(unitId: string, endMs: number): void {
    this.begin(unitId, this.#lastUnit?.endMs ?? 0);
    const unit = this.#units.get(unitId)!;
    if (endMs > unit.startMs) unit.endMs = endMs;
  }

  /** The unit's text is complete, so it has ended, also if the provider has not said when. */
  recognise(unitId: string, silenceMs: number, nowMs: number): void {
    const unit = this.#units.get(unitId);
    if (unit?.endMs !== undefined) return;
    // Later speech may have been sent as well, when it had waited for the connection.
    const isOver = ({ endMs }: Burst) => endMs <= this.#transmittedMs - silenceMs;
    const heard = unit && this.#bursts.find((burst) => burst.endMs > unit.startMs && isOver(burst));
    this.end(unitId, heard?.endMs ?? this.#unplacedEndMs(silenceMs, nowMs));
    const ended = this.#units.get(unitId)!;
    // Over music our detector hears no end.
    ended.latestEndMs ??= ended.endMs === undefined ? this.#transmittedMs : this.lastSentenceEndMs(silenceMs);
  }

  /** The provider has heard nearly all that was sent. After an outage much more is sent at once. */
  keptPace(nowMs: number): boolean {
    return this.#transmittedMs <= nowMs - this.#readyAtMs + PACE_TOLERANCE_MS;
  }

  /** How much of what was sent the provider may not have heard yet. */
  unheardMs(nowMs: number): number {
    return Math.max(0, this.#transmittedMs - SLOWEST_HEARING * (nowMs - this.#readyAtMs));
  }

  /** The provider notices nothing more on this connection, so no beginning will tell where the last unit has ended. */
  close(): void {
    const unit = this.#lastUnit;
    if (!unit) return;
    if (this.isLocated) unit.endMs ??= unit.latestEndMs;
    // Our guess falls behind when one unit holds several bursts, or when a cough is none.
    else unit.endMs = Math.max(unit.endMs ?? 0, unit.latestEndMs ?? 0);
  }

  translate(unitId: string): void {
    const unit = this.#units.get(unitId);
    if (unit) unit.translated = true;
  }

  settle(unitId: string): void {
    const unit = this.#units.get(unitId);
    if (unit) unit.translated = unit.settled = true;
  }

  /** The provider works in order, so the earlier ones are settled, too. */
  settleThrough(unitId: string): void {
    const ids = [...this.#units.keys()];
    for (const id of ids.slice(0, ids.indexOf(unitId) + 1)) this.settle(id);
  }

  /** For a handoff, which drops what is still due of the sentences whose text has come. */
  settleTranslated(): void {
    for (const unit of this.#units.values()) unit.settled ||= unit.translated;
  }

  /** After an outage many sentences are sent at once. Then it is the next one, unless it must have heard more. */
  #unplacedEndMs(silenceMs: number, nowMs: number): number {
    const reachedMs = Math.max(0, ...[...this.#units.values()].map(({ endMs = 0 }) => endMs));
    const heardMs = this.lastSentenceEndMs(silenceMs + this.unheardMs(nowMs));
    return Math.max(this.nextSentenceEndMs(reachedMs, silenceMs), heardMs);
  }

  get #lastUnit(): ProviderUnit | undefined {
    return [...this.#units.values()].at(-1);
  }
}
