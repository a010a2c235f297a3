// Does the provider hear us? The session tells this front what it sends, what comes back, and how each connection ends.
// It learns whether to go on, to wait, or to give some speech up; and the provider is asked for a sign of life, or gets
// a new connection.
//
// - How long a provider may be silent, and all else that we assume of it: `assumptions.ts`.
// - It is silent on speech: `response-stall-detector.ts` notices that, and may take a song for speech. So `sign-of-life.ts`
//   asks the provider, and gives up one that hangs.
// - What is speech, and what a song: `speech-rhythm.ts` until the first sentence is translated, then how loud it is
//   (`audio/upload/sound-levels.ts`).
// - It hears or writes down what is said, and does not translate it: `untranslated-sentences.ts`.
// - It refuses a sentence: `refused-speech.ts` gives that up.
// - It finds nobody where the seller has probably spoken, perhaps over music: `turn-detection-choice.ts` has the next
//   connection hear in another way.
// - It ends the session by itself: `ended-session.ts` tells a break from a fault.
// - Its connection dies: `kept-speech.ts` holds all that has not reached the audience, and the next one gets it. A dead
//   line is no question for us: the host pings it (`providers/line-watch.ts`), and it ends in an ordinary close.
import { isOneOf } from '../../../src/shared/values.ts';
import type { Entry } from '../../audio/upload/audio-queue.ts';
import { AudienceDelay } from '../audience-lag.ts';
import type { OnConnectionFault } from '../connection/fault-notices.ts';
import type { ProviderLink, ReadyConnection } from '../connection/provider-link.ts';
import { isAudioEvent, type NormalizedProviderEvent } from '../provider-events/provider-event.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import { ANSWERS_WITHIN_MS, LATEST_END_MS, NOTICES_WITHIN_MS, PLACE_ERROR_MS } from './assumptions.ts';
import { EndedSession } from './ended-session.ts';
import type { KeptSpeech } from './kept-speech.ts';
import { RefusedSpeech } from './refused-speech.ts';
import { RenewalPermit } from './renewal-permit.ts';
import { ResponseStallDetector } from './response-stall-detector.ts';
import { SignOfLife } from './sign-of-life.ts';
import type { SpeechTimeline } from './speech-timeline.ts';
import { TurnDetectionChoice } from './turn-detection-choice.ts';
import { UntranslatedSentences } from './untranslated-sentences.ts';

export const CHECK_INTERVAL_MS = 1000;
/** In PCM16 units. Louder music may hide the seller's voice. */
const LOUD_MUSIC = 1000;
/**
 * A provider that has sent nothing for so long may have missed speech behind loud music. What was said is kept for two
 * minutes, so it can still be sent again.
 */
const HIDDEN_SPEECH_WAIT_MS = 90_000;
/** Events that come only at the end of some speech. */
const ANSWERS = ['speech_stopped', 'source_final', 'translation_final'] as const;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly kept: KeptSpeech;
  readonly link: ProviderLink;
  /** The provider hangs. */
  readonly onConnectionFault: OnConnectionFault;
  /** The provider is sound, but another connection has to hear what this one has left out. */
  readonly onConnectionSpent: () => void;
}

const newConnection = () => ({
  /** Some speech has been brought to its end. */
  translated: false,
  /** Where the last speech that the provider has noticed has ended; null while nobody knows. */
  noticedUntilMs: 0 as number | null,
  /** How much had been sent at each of the last checks, oldest first. */
  sentMarks: [] as number[],
});

export class ProviderHearing {
  readonly delay: AudienceDelay;
  readonly signOfLife: SignOfLife;
  readonly turnDetection = new TurnDetectionChoice();
  readonly #parts: Neighbours;
  readonly #stall = new ResponseStallDetector();
  readonly #untranslated: UntranslatedSentences;
  readonly #refused: RefusedSpeech;
  readonly #ended: EndedSession;
  readonly #permit: RenewalPermit;
  /** What is known of the present connection. */
  #connection = newConnection();
  /**
   * Ends when it is clear whether the connection is given up for what it has left out. Until then, nothing that comes
   * on it may count: a confirmation would let go of that speech.
   */
  #decision: Promise<void> | null = null;
  #lastMessageAtMs = -Infinity;
  #unjudgedSentAtMs = -Infinity;
  /** The provider translates a voice that our detector does not hear. */
  #missesSpeech = false;
  #hasGivenUp = false;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    this.delay = new AudienceDelay(parts);
    this.signOfLife = new SignOfLife(parts, this.#stall);
    this.#untranslated = new UntranslatedSentences(parts);
    this.#refused = new RefusedSpeech(parts);
    this.#ended = new EndedSession(parts);
    const isWorthless = () => this.sinceLastMessageMs >= HIDDEN_SPEECH_WAIT_MS;
    this.#permit = new RenewalPermit({ ...parts, isWorthless });
  }

  /** False while it is asked for a sign of life, and while it has to answer a suspect sentence before the next one. */
  get takesAudio(): boolean {
    return !this.signOfLife.isAwaited && !this.#refused.holdsBackNext;
  }

  /** For how long the provider has sent nothing at all. */
  get sinceLastMessageMs(): number {
    return this.#parts.ctx.now() - this.#lastMessageAtMs;
  }

  /** Something was said that may not have been translated yet. */
  get owesSpeech(): boolean {
    const { ending, kept } = this.#parts;
    // A stop asks no third connection to translate what is only music.
    const holdsSome = ending.drain?.askedAnew ? kept.holdsVoice : kept.holdsSpeech;
    return holdsSome || this.#speech.translationDue || (this.#missesSpeech && !kept.isEmpty);
  }

  /** Like `owesSpeech`, but surer: what is left is not just music. */
  get owesVoice(): boolean {
    return this.#parts.kept.holdsVoice || this.#speech.translationDue;
  }

  /** The provider has heard or written down what the seller has said, and not translated it. */
  get owesTranslation(): boolean {
    return this.#untranslated.areOwed;
  }

  /** Audio waits, or may hold speech that we could not detect and the provider has not reported yet. */
  get mayHoldUnheardSpeech(): boolean {
    const { ctx, kept } = this.#parts;
    return kept.buffer.pending.length > 0 || ctx.now() - this.#unjudgedSentAtMs < NOTICES_WITHIN_MS;
  }

  /** Some speech on the present connection has been brought to its end. */
  get hasTranslated(): boolean {
    return this.#connection.translated;
  }

  /** One connection after another has translated nothing, although the provider hears what is said. */
  get translatesNothing(): boolean {
    return this.#untranslated.lasts;
  }

  noteConnected(connection: ReadyConnection): void {
    this.#stall.connected(this.#parts.ctx.now());
    this.signOfLife.noteConnected();
    this.#untranslated.forget();
    this.#connection = newConnection();
    // The service may still be asked about the last one.
    this.#decision = null;
    if (this.turnDetection.noteConnected(connection)) this.#parts.kept.forgetPassedOver();
    this.#parts.kept.noteConnected(connection.socket.generation);
    this.delay.noteConnected();
  }

  noteSent(chunk: Entry): void {
    const { ctx, kept, link } = this.#parts;
    const nowMs = ctx.now();
    if (chunk.audioClass === 'unjudged') this.#unjudgedSentAtMs = nowMs;
    const unansweredMs = Math.min(link.lifecycle.sessionAge(nowMs) ?? 0, this.sinceLastMessageMs);
    const mayHaveMissedSpeech = unansweredMs >= HIDDEN_SPEECH_WAIT_MS;
    const mayHideSpeech = mayHaveMissedSpeech && chunk.level >= LOUD_MUSIC;
    for (const heard of kept.judge(chunk, mayHideSpeech)) this.#stall.sent(heard, nowMs);
    if (mayHaveMissedSpeech || !kept.isOpeningMusic) return;
    // What came between its breaks was no speech either.
    this.#stall.forgetSpeech();
    this.#untranslated.forget();
  }

  /** Calls `goOn` if the event counts: at once, or as soon as it is clear that its connection is kept. */
  take(event: NormalizedProviderEvent, generation: number, goOn: () => void): void {
    // One that hangs may go on to count what it gets.
    if (event.kind === 'ignored') return goOn();
    this.#lastMessageAtMs = this.#parts.ctx.now();
    this.#stall.message(this.#lastMessageAtMs);
    this.#judge(event, generation, goOn);
  }

  /** What was said on the present connection until then has reached the audience, and need not be sent again. */
  confirm(untilMs: number): void {
    const { kept, link } = this.#parts;
    this.#connection.translated = true;
    this.#missesSpeech = !this.#speech.detected;
    kept.acknowledge(link.generation, untilMs);
    this.delay.noteTranslated();
  }

  /** A translation has come whole. */
  noteTranslated(): void {
    this.#refused.noteTranslated();
  }

  /** An error names a sentence, perhaps for its words. Returns true when that speech was given up. */
  noteRefusal(unitId: string, refusesWords: boolean): boolean {
    const { ctx } = this.#parts;
    const speech = this.#speech;
    this.#noteAnswer();
    speech.recognise(unitId, ctx.requestedSilenceMs, ctx.now());
    if (!this.#refused.accuse(speech.startOf(unitId), refusesWords)) return false;
    speech.settle(unitId);
    this.#giveUpSpeech(speech.settledMs);
    return true;
  }

  /** The provider refuses words of which it has told nothing before, not even that somebody speaks. */
  noteRefusedWords(): void {
    this.#hasGivenUp ||= this.#parts.kept.holdsVoice;
  }

  /** The provider has ended the connection, or the line has. */
  noteEnd(): void {
    const untilMs = this.#refused.noteEnd();
    if (untilMs > 0) this.#giveUpSpeech(untilMs);
  }

  /** Whether a refused sentence was given up since the last call. */
  takeGivenUp(): boolean {
    const hasGivenUp = this.#hasGivenUp;
    this.#hasGivenUp = false;
    return hasGivenUp;
  }

  /** For a connection that another takes over from. Returns what to call when it turns out to have been sound. */
  handOver(): () => void {
    const { owedFromMs, transmittedMs } = this.#speech;
    // One that has translated nothing may have hung until just now.
    return this.#parts.kept.handOver(this.hasTranslated ? Math.min(owedFromMs, transmittedMs) : 0);
  }

  /**
   * For a connection that is old enough to be replaced. What a provider leaves unanswered may be music, or a soft voice
   * while it hangs: then it is asked, and gets a new connection after that.
   */
  replaceOrAsk(replace: () => void): void {
    if (this.owesVoice) this.signOfLife.ask();
    else replace();
  }

  /** Call it every `CHECK_INTERVAL_MS`. */
  check(): void {
    const { ctx, kept, link } = this.#parts;
    const { transmittedMs } = this.#speech;
    const { sentMarks } = this.#connection;
    const lineMoves = transmittedMs > (sentMarks.at(-1) ?? 0);
    // A provider cannot answer what still waits in a slow line.
    if (lineMoves && kept.buffer.pending.length > 0) this.#stall.postpone(ctx.now());
    sentMarks.push(transmittedMs);
    // A new connection would not get what is no longer kept.
    if (!kept.holdsVoice) {
      this.#stall.answered();
      this.signOfLife.forgetHang();
    }
    if (link.usable) this.#checkConnection();
    this.#forgetSilence();
  }

  get #speech(): SpeechTimeline {
    return this.#parts.link.lifecycle.speech;
  }

  #judge(event: NormalizedProviderEvent, generation: number, goOn: () => void): void {
    if (!this.#parts.link.accepts(generation)) return;
    const reachedMs = this.#reachedMs(event);
    if (event.kind === 'speech_started') this.#parts.ending.drain?.heardSomebody();
    this.delay.noteHeard(event.endTimeMs ?? event.startTimeMs ?? 0);
    if (!this.#decision) {
      if (this.#ended.missesLastWords(event, this.hasTranslated)) {
        this.turnDetection.noteFoundNobody(true);
        return this.#replaceSpent(!event.heardNobody);
      }
      if (this.signOfLife.isAnsweredBy(event)) {
        this.signOfLife.forgetHang();
        if (event.kind !== 'session_finished') this.#stall.noteSlow();
        return this.#renew(reachedMs);
      }
      const foundNobodyMs = this.#ended.foundNobodyUntilMs(event, this.#connection.noticedUntilMs ?? 0);
      if (foundNobodyMs !== null) return this.#renew(foundNobodyMs, true);
      if (reachedMs !== undefined) this.#noteReached(reachedMs);
      const leavesOut = !this.#decision && this.#untranslated.take(event);
      if (leavesOut) this.#decide(() => this.#renew());
    }
    if (this.#decision) return void this.#decision.then(() => this.#judge(event, generation, goOn));
    if (isOneOf(event.kind, ANSWERS)) this.#noteAnswer(event.endTimeMs);
    if (isAudioEvent(event)) this.#stall.spoke(event.kind === 'audio_done');
    goOn();
  }

  /** The place in the audio up to which the provider has come, when the event says so. */
  #reachedMs({ kind, providerUnitId = '', startTimeMs, endTimeMs }: NormalizedProviderEvent): number | undefined {
    if (kind === 'session_finished') return this.#speech.transmittedMs;
    // A provider that hung at the beginning of a sentence reports only its end.
    return kind === 'speech_stopped' && this.#speech.startOf(providerUnitId) < 0 ? endTimeMs : startTimeMs;
  }

  /** The provider speaks of what was said at `startMs`. When it has hung before that, it has left something out. */
  #noteReached(startMs: number): void {
    const { ctx, kept } = this.#parts;
    if (startMs > this.#speech.transmittedMs) return;
    if (!kept.holdsUnheard(startMs)) this.#stall.answered(startMs);
    if (this.#stall.notices(startMs, ctx.now())) {
      this.turnDetection.noteFound(kept.at(startMs)?.passedOver ?? false, !kept.isQuietBefore(startMs));
      return this.#learnRoom(startMs);
    }
    this.#decide(
      () => this.#renew(startMs),
      () => kept.loseUnheard(startMs),
    );
  }

  /** Between the last sentence and this one the provider has noticed no speech: that is how loud the room is. */
  #learnRoom(startMs: number): void {
    const { noticedUntilMs } = this.#connection;
    if (noticedUntilMs === null || startMs < noticedUntilMs) return;
    this.#parts.kept.passOver(noticedUntilMs + PLACE_ERROR_MS, startMs - PLACE_ERROR_MS);
    this.#connection.noticedUntilMs = null;
  }

  /** The speech before `endMs` is over, if the provider says where. */
  #noteAnswer(endMs?: number): void {
    this.signOfLife.noteAnswer();
    const { ctx } = this.#parts;
    const { isLocated, noticedMs } = this.#speech;
    if (ctx.provider === 'qwen' && endMs === undefined && !isLocated) this.#stall.noticesSome(ctx.now());
    this.#stall.answered((endMs ?? noticedMs) + LATEST_END_MS);
    if (endMs !== undefined) this.#connection.noticedUntilMs = Math.max(endMs, this.#connection.noticedUntilMs ?? 0);
  }

  #giveUpSpeech(untilMs: number): void {
    this.confirm(untilMs);
    this.#hasGivenUp = true;
  }

  #checkConnection(): void {
    const { ending, kept } = this.#parts;
    if (this.signOfLife.isAwaited) return this.signOfLife.check();
    if (this.#permit.serviceIsInTrouble) return;
    // Asked whether it hangs, it would say no.
    if (this.#untranslated.areOverdue) return this.#renewUntranslating();
    const mayLeave = () =>
      this.turnDetection.isSpent && kept.buffer.unconfirmed.at(-1)?.audioClass === 'suppressed_silence';
    if (!this.signOfLife.isDue && !mayLeave()) return;
    void this.#permit.whenGranted(() => {
      if (ending.begun) return;
      if (mayLeave()) {
        this.turnDetection.leaveSpent();
        return this.signOfLife.ask({ isReplaced: true });
      }
      if (!this.signOfLife.isDue) return;
      // The seller may be silent, and a song is playing.
      this.#stall.noteStall();
      this.signOfLife.ask();
    });
  }

  #renewUntranslating(): void {
    if (this.#decision) return;
    this.#decide(() => {
      this.#untranslated.noteGivenUp();
      this.#renew();
    });
  }

  #decide(giveUp: () => void, keep?: () => void): void {
    this.#decision = this.#permit.whenGranted(giveUp, keep).finally(() => (this.#decision = null));
  }

  /** The provider does not hang. It has come to `reachedMs` in the audio, or does not say where it is. */
  #renew(reachedMs = 0, hasFoundNobody = false): void {
    const { kept } = this.#parts;
    const speech = this.#speech;
    // Where only the next sentence would tell the end of the last one, that would be translated again.
    if (speech.isLocated || reachedMs === speech.transmittedMs) speech.close();
    const settledMs = Math.min(reachedMs, speech.settledMs);
    if (settledMs > 0) this.confirm(settledMs);
    const heardMs = Math.min(reachedMs, speech.owedFromMs);
    const hasSpoken = reachedMs <= speech.transmittedMs && kept.forgetUnanswered(heardMs, hasFoundNobody);
    this.turnDetection.noteFoundNobody(hasSpoken);
    if (hasSpoken && !this.turnDetection.findsNobody) this.#stall.forgetStalls();
    this.#replaceSpent(reachedMs === speech.transmittedMs);
  }

  /** A stop does not wait for a connection where the last one has heard all, and nothing was said since then. */
  #replaceSpent(hasHeardAll: boolean): void {
    const { ending, kept, onConnectionSpent } = this.#parts;
    const isDoubtful = hasHeardAll && !kept.holdsUnsentWord;
    onConnectionSpent();
    if (isDoubtful) ending.drain?.tryAgain();
  }

  /** Otherwise a pause of two minutes would all be sent again after a reconnect, ahead of the next sentence. */
  #forgetSilence(): void {
    const { sentMarks } = this.#connection;
    if (sentMarks.length * CHECK_INTERVAL_MS <= ANSWERS_WITHIN_MS) return;
    const withoutAnswer = this.sinceLastMessageMs > ANSWERS_WITHIN_MS;
    this.#parts.kept.forgetSilence(Math.min(sentMarks.shift()!, this.#speech.owedFromMs), withoutAnswer);
  }
}
