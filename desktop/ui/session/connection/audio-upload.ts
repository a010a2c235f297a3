// Sends the microphone's audio to the provider in order, holds it through an outage, and notices a provider that has stalled.
import { bytesToBase64 } from '../../../src/shared/base64.ts';
import type { Timer } from '../../../src/shared/timers.ts';
import { MICROPHONE_BYTES_PER_MS } from '../../audio/pcm16.ts';
import type { AudioClass } from '../../audio/upload/audio-queue.ts';
import type { IngressBufferSnapshot, OutgoingChunk } from '../../audio/upload/ingress-buffer.ts';
import {
  RealtimePcmIngress,
  SOCKET_BACKLOG_LIMIT_BYTES,
  type IngressState,
  type PcmIngressCounters,
  type PcmIngressResult,
} from '../../audio/upload/pcm-ingress.ts';
import {
  ResponseStallDetector,
  UPSTREAM_STALL_RECENT_VOICE_MS,
  UPSTREAM_STALL_TIMEOUT_MS,
} from '../../audio/upload/response-stall-detector.ts';
import { SpeechRhythm } from '../../audio/upload/speech-rhythm.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import type { TranslationProgress } from '../diagnostics/translation-progress.ts';
import type { InputStopLifecycle } from '../input/input-stop-lifecycle.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import { ConnectionRenewal } from './connection-renewal.ts';
import type { OnConnectionFault } from './fault-notices.ts';
import { LossNotice } from './loss-notice.ts';
import type { ProviderLink } from './provider-link.ts';
import { SuspectSpeech } from './suspect-speech.ts';

const SEND_FAILED = '真实翻译连接在发送音频时中断；音频已暂存，正在恢复';
const CHUNK_BYTES = 100 * MICROPHONE_BYTES_PER_MS;
const PUMP_INTERVAL_MS = 50;
const DROP_REPORT_INTERVAL_MS = 5000;
/** A long sentence and its translation take less. */
const LATE_TRANSLATION_MS = 20_000;
/** A busy provider answers a few seconds late, over any line. What it hears so late has waited in a slow one. */
const SLOW_LINE_MS = 10_000;
/** After an outage a provider may still be busy with what was said in it. */
const CATCHING_UP_MS = 30_000;
/** By then a provider has reported the speech that it hears. */
const PROVIDER_REACTION_MS = 3000;
/** How long a suspect sentence is alone on a new connection. */
const SUSPECT_ANSWER_MS = 5000;
/** A provider that has not answered the finish by then hangs. */
const FINISH_ANSWER_MS = 3000;
/** By so much, the provider's times for the edges of a sentence may be wrong. */
const SENTENCE_EDGE_MS = 1000;
/** In PCM16 units. Louder music may hide the seller's voice. */
const LOUD_MUSIC = 1000;
/**
 * A provider that has sent nothing for so long may have missed speech behind loud music. What was said is kept for two
 * minutes, so it can still be sent again.
 */
const HIDDEN_SPEECH_WAIT_MS = 90_000;
/** By then the provider has noticed whatever speech there was in the audio. */
const SILENCE_KEPT_MS = 30_000;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly input: InputStopLifecycle;
  readonly link: ProviderLink;
  readonly onConnectionFault: OnConnectionFault;
  readonly onConnectionSpent: () => void;
  readonly progress: TranslationProgress;
}

const chunkCounts = (counters: PcmIngressCounters) => ({
  capturedProviderPcmChunks: counters.captured,
  sentProviderPcmChunks: counters.sent,
  sentProviderPcmBytes: counters.sentBytes,
  suppressedProviderPcmChunks: counters.suppressed,
  failedProviderPcmSendChunks: counters.sendFailed,
});

/** What is known of one connection. */
interface ConnectionState {
  /** Some speech has been brought to its end. */
  translated: boolean;
  /** When the provider was told to finish: one that hangs does not answer even that. */
  askedAtMs: number | null;
  /** Where the last speech that the provider has noticed has ended; null while nobody knows. */
  noticedUntilMs: number | null;
  /** How far the provider has come, and how late that was on a slow line; 0 on any other. */
  heard: { readonly untilMs: number; readonly lateMs: number };
  /** How much had been sent at each of the last checks, oldest first. */
  readonly sentMarks: number[];
}

const newConnection = (): ConnectionState => ({
  translated: false,
  askedAtMs: null,
  noticedUntilMs: 0,
  heard: { untilMs: 0, lateMs: 0 },
  sentMarks: [],
});

export class AudioUpload {
  readonly #parts: Neighbours;
  readonly #ingress: RealtimePcmIngress;
  readonly #stall = new ResponseStallDetector();
  readonly #rhythm = new SpeechRhythm();
  readonly #suspect = new SuspectSpeech();
  readonly #renewal: ConnectionRenewal;
  readonly #loss = new LossNotice();
  /** Replaced whole when the next connection begins. */
  #connection = newConnection();
  #timers: Timer[] = [];
  #zeroFilledChunks = 0;
  #unjudgedSentAtMs = -Infinity;
  #decision: Promise<void> | null = null;
  #lastMessageAtMs = -Infinity;
  /** The provider translates a voice that our detector does not hear. */
  #missesSpeech = false;
  #lastDropReport = { droppedMs: 0, atMs: -Infinity };
  /** A sentence was given up, and the seller has not been told. */
  #owesRefusalNotice = false;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    const isWorthless = () => this.sinceLastMessageMs >= HIDDEN_SPEECH_WAIT_MS;
    this.#renewal = new ConnectionRenewal({ ...parts, isWorthless });
    this.#ingress = new RealtimePcmIngress(
      (bytes) => parts.link.socket?.send({ type: 'input_audio_buffer.append', audio: bytesToBase64(bytes) }),
      () =>
        parts.link.usable &&
        this.#socketBacklog <= SOCKET_BACKLOG_LIMIT_BYTES &&
        !this.awaitsSignOfLife &&
        !this.#testsSuspect,
      (chunk) => {
        const { pcm, audioClass } = chunk;
        const durationMs = pcm.byteLength / MICROPHONE_BYTES_PER_MS;
        this.#noteSent(chunk);
        parts.ending.drain?.audioSent(durationMs);
        // Buffered and replayed speech counts too: no handoff is safe before the provider has translated it.
        parts.link.lifecycle.observeTransmittedAudio(audioClass, durationMs);
        if (audioClass === 'unjudged') this.#unjudgedSentAtMs = parts.ctx.now();
      },
      parts.ctx.requestedSilenceMs,
    );
  }

  get buffered(): IngressBufferSnapshot {
    return this.#ingress.audioBuffer.snapshot();
  }

  /** Nothing waits, neither in the buffer nor in the socket. */
  get allSent(): boolean {
    return this.buffered.pendingBytes === 0 && this.#socketBacklog === 0;
  }

  /** The line is back, and some of what was said meanwhile is gone. The seller can say it again now. */
  get hasLostSpeech(): boolean {
    return this.#loss.isShown(this.#parts.ctx.now());
  }

  /** Something was said so long ago that its translation is late. */
  get isLate(): boolean {
    return this.#ingress.audioBuffer.oldestVoiceAgeMs >= LATE_TRANSLATION_MS;
  }

  /** Something was said before this connection began, and waits for its translation. */
  get catchesUp(): boolean {
    const { ctx, link } = this.#parts;
    return this.#ingress.audioBuffer.oldestVoiceAgeMs > (link.lifecycle.sessionAge(ctx.now()) ?? 0);
  }

  /** How far the upload is behind. The computer and a slow line may hold a lot that counts as sent. */
  get unsentMs(): number {
    const { unsentMs, oldestVoiceAgeMs } = this.#ingress.audioBuffer;
    return Math.max(unsentMs, Math.min(this.#connection.heard.lateMs, oldestVoiceAgeMs));
  }

  /** Something was said that may not have been translated yet. */
  get owesSpeech(): boolean {
    const { holdsSpeech, holdsVoice, isEmpty } = this.#ingress.audioBuffer;
    // A stop asks no third connection to translate what is only music.
    const holdsSome = this.#parts.ending.drain?.askedAnew ? holdsVoice : holdsSpeech;
    return holdsSome || this.#parts.link.lifecycle.speech.translationDue || (this.#missesSpeech && !isEmpty);
  }

  /** Like `owesSpeech`, but surer: what is left is not just music. */
  get owesVoice(): boolean {
    return this.#ingress.audioBuffer.holdsVoice || this.#parts.link.lifecycle.speech.translationDue;
  }

  /** Audio of a lost connection is being translated again. */
  get repeats(): boolean {
    return this.#ingress.audioBuffer.repeats;
  }

  /** For how long the provider has sent nothing at all. */
  get sinceLastMessageMs(): number {
    return this.#parts.ctx.now() - this.#lastMessageAtMs;
  }

  /** Audio waits in the buffer, or may hold speech that we could not detect and the provider has not reported yet. */
  get mayHoldUnheardSpeech(): boolean {
    return this.buffered.pendingBytes > 0 || this.#parts.ctx.now() - this.#unjudgedSentAtMs < PROVIDER_REACTION_MS;
  }

  /** Some speech on the present connection has been brought to its end. */
  get translated(): boolean {
    return this.#connection.translated;
  }

  /** The provider has yet to show that it does not hang. It gets no more audio. */
  get awaitsSignOfLife(): boolean {
    return this.#connection.askedAtMs !== null;
  }

  /** The provider is told to finish, and then gets a new connection, unless it hangs. */
  askForSignOfLife(): void {
    const { ctx, link } = this.#parts;
    this.#connection.askedAtMs = ctx.now();
    link.socket?.send({ type: 'session.finish' });
  }

  /** Gives up a provider that has left the question unanswered. */
  checkSignOfLife(): void {
    const { askedAtMs } = this.#connection;
    if (askedAtMs !== null && this.#parts.ctx.now() - askedAtMs >= FINISH_ANSWER_MS) this.#reconnect();
  }

  get counters() {
    const counters = this.#ingress.snapshot();
    return {
      localPreflightPcmChunks: counters.localPreflight,
      ...chunkCounts(counters),
      sentProviderAudioMs: Math.round(counters.sentBytes / MICROPHONE_BYTES_PER_MS),
      zeroFilledProviderPcmChunks: this.#zeroFilledChunks,
    };
  }

  start(): void {
    const { timers } = this.#parts.ctx;
    this.#timers = [
      timers.setRepeatingTimer(() => this.flushBufferedPcm(), PUMP_INTERVAL_MS),
      timers.setRepeatingTimer(() => this.#checkProgress(), UPSTREAM_STALL_RECENT_VOICE_MS),
    ];
  }

  stopTimers(): void {
    for (const timer of this.#timers) this.#parts.ctx.timers.clearTimer(timer);
  }

  /** Takes no more audio, and drops what it holds. */
  close(): void {
    this.#recordAudioBufferDrops({ force: true });
    this.#tellLostSpeech();
    this.#ingress.stop();
  }

  /** For a connection that another takes over from. Returns what to call when it turns out to have been sound. */
  handOver(): () => void {
    const { owedFromMs } = this.#parts.link.lifecycle.speech;
    // One that has translated nothing may have hung until just now.
    return this.#ingress.audioBuffer.handOver(this.#connection.translated ? owedFromMs : 0);
  }

  activate(generation: number): void {
    this.#stall.connected(this.#parts.ctx.now());
    this.#connection = newConnection();
    this.#ingress.audioBuffer.activate(generation);
  }

  noteProviderAlive(): void {
    this.#lastMessageAtMs = this.#parts.ctx.now();
    this.#stall.message(this.#lastMessageAtMs);
  }

  /**
   * Ends when it is clear whether the connection is given up for what it has left out. Until then, nothing that comes on it may
   * count: a confirmation would let go of that speech.
   */
  get decision(): Promise<void> | null {
    return this.#decision;
  }

  /** The provider has come to this place in the audio. */
  noteHeard(untilMs: number): void {
    if (untilMs <= this.#connection.heard.untilMs) return;
    const { ctx, link } = this.#parts;
    const afterMs = this.#ingress.audioBuffer.ageOf(untilMs);
    const isCatchingUp = (link.lifecycle.sessionAge(ctx.now()) ?? 0) - afterMs < CATCHING_UP_MS;
    this.#connection.heard = { untilMs, lateMs: afterMs < SLOW_LINE_MS || isCatchingUp ? 0 : afterMs };
  }

  /** The provider speaks of what was said at `startMs`. The connection may have to be given up for it. */
  noteReached(startMs: number): void {
    const { ctx, link } = this.#parts;
    const { audioBuffer } = this.#ingress;
    if (startMs > link.lifecycle.speech.transmittedMs) return;
    if (!audioBuffer.holdsUnheard(startMs)) this.#stall.answered();
    if (this.#stall.notices(startMs, ctx.now()) || !this.#renewal.isPossible) return this.#learnRoom(startMs);
    this.#decision = this.#renewal
      .whenGranted(() => this.takeSignOfLife(startMs))
      .finally(() => (this.#decision = null));
  }

  /** The speech before `endMs` is over, if the provider says where. */
  noteAnswer(endMs?: number): void {
    this.#stall.answered();
    if (endMs !== undefined) this.#connection.noticedUntilMs = Math.max(endMs, this.#connection.noticedUntilMs ?? 0);
  }

  /** The provider is silent. All that it has not answered is sent again on a new connection. */
  giveUpConnection(): void {
    this.#stall.noteStall();
    this.#reconnect();
  }

  /** What was said on the present connection until then has reached the audience, and need not be sent again. */
  confirm(untilMs: number): void {
    const { link } = this.#parts;
    this.#connection.translated = true;
    this.#missesSpeech = !link.lifecycle.speech.detected;
    this.#ingress.audioBuffer.acknowledge(link.generation, untilMs);
  }

  /** For an error that names a sentence. Returns true when that speech was given up. */
  blameSentence(unitId: string): boolean {
    const { ctx, link } = this.#parts;
    const { speech } = link.lifecycle;
    this.noteAnswer();
    speech.recognise(unitId, ctx.requestedSilenceMs);
    const refused = this.#ingress.audioBuffer.at(speech.startOf(unitId));
    if (!refused || !this.#suspect.accuse(refused, ctx.now())) return false;
    speech.settle(unitId);
    this.#giveUpSpeech(speech.settledMs);
    return true;
  }

  /** The provider has ended the connection, or the line has. */
  noteEnd(): void {
    const { firstPauseMs, oldestVoice } = this.#ingress.audioBuffer;
    if (oldestVoice && this.#suspect.outlived(oldestVoice, this.#parts.ctx.now())) this.#giveUpSpeech(firstPauseMs);
  }

  /** The provider does not hang. It has come to `reachedMs` in the audio, or does not say where it is. */
  takeSignOfLife(reachedMs = 0): void {
    const { link, onConnectionSpent } = this.#parts;
    const { speech } = link.lifecycle;
    // Where only the next sentence would tell the end of the last one, that would be translated again.
    speech.close();
    const settledMs = Math.min(reachedMs, speech.settledMs);
    if (settledMs > 0) this.confirm(settledMs);
    if (reachedMs <= speech.transmittedMs)
      this.#ingress.audioBuffer.forgetUnanswered(Math.min(reachedMs, speech.owedFromMs));
    onConnectionSpent();
  }

  disconnect(): void {
    this.#ingress.audioBuffer.disconnect();
    this.#recordAudioBufferDrops();
  }

  /** The seller reads of the outage, and of nothing else. */
  noteOutage(): void {
    this.#loss.hide(this.#parts.ctx.now());
  }

  /** Returns false when there is no connection to send on; the chunk then waits for one. */
  send(chunk: Int16Array, audioClass: AudioClass, zeroFill: boolean): boolean {
    const { ctx, link, progress } = this.#parts;
    const result = this.#execute(chunk, zeroFill, audioClass);
    if (!result?.decision.allowTransport) return false;
    if (result.bytesSent > 0) {
      progress.observe('sent', result.frameCounters.sent);
      if (audioClass === 'speech') progress.observe('uploadedSpeech');
      link.witness.observeBoundary(link.generation, chunkCounts(result.frameCounters));
    }
    link.lifecycle.observeAudio(audioClass, ctx.now());
    if (zeroFill) this.#zeroFilledChunks++;
    return true;
  }

  flushBufferedPcm(): void {
    const { link, onConnectionFault, progress } = this.#parts;
    if (link.usable) {
      this.#tellLostSpeech();
      this.#tellRefusedSentence();
    }
    try {
      // What is buffered came from an accepted microphone, and must go out even if that one has been lost since.
      const bytes = this.#ingress.flush({ ...this.#state, inputPreflightAccepted: true });
      progress.observe('sent', bytes / CHUNK_BYTES);
    } catch {
      onConnectionFault();
    }
    this.#recordAudioBufferDrops();
  }

  get #socketBacklog(): number {
    return this.#parts.link.socket?.socket.bufferedAmount ?? 0;
  }

  /** A suspect, which is sent first, goes out alone, or it would take the blame for the sentence after it. */
  get #testsSuspect(): boolean {
    const { ctx, link } = this.#parts;
    const { audioBuffer } = this.#ingress;
    const isWaiting = (link.lifecycle.sessionAge(ctx.now()) ?? 0) < SUSPECT_ANSWER_MS;
    return isWaiting && audioBuffer.nextBeginsSpeech && this.#suspect.isProbably(audioBuffer.oldestVoice);
  }

  get #state(): IngressState {
    const { input, link } = this.#parts;
    return {
      inputPreflightAccepted: input.isOpen,
      reconnecting: link.lost,
      activeConnectionGeneration: link.generation,
    };
  }

  #execute(chunk: Int16Array, zeroFill: boolean, audioClass: AudioClass): PcmIngressResult | null {
    const { ctx, onConnectionFault } = this.#parts;
    try {
      const result = this.#ingress.executeContinuous(ctx.provider, this.#state, chunk, zeroFill, audioClass);
      this.#recordAudioBufferDrops();
      return result;
    } catch {
      onConnectionFault({ message: SEND_FAILED, providerErrorCode: null });
      return null;
    }
  }

  #tellLostSpeech(): void {
    const { audioBuffer } = this.#ingress;
    const lost = audioBuffer.takeLostSpeech();
    // Before the first sentence, the buffer takes a song for speech. Nobody knows what was said over it in the outage.
    const isSong = lost?.replay && !audioBuffer.knowsVoice && this.#rhythm.isMusic;
    const nowMs = this.#parts.ctx.now();
    if (lost && !isSong) this.#loss.begin(nowMs);
    else this.#loss.goOn(nowMs);
  }

  /** Between the last sentence and this one the provider has noticed no speech: that is how loud the room is. */
  #learnRoom(startMs: number): void {
    const { noticedUntilMs } = this.#connection;
    if (noticedUntilMs === null || startMs < noticedUntilMs) return;
    this.#ingress.audioBuffer.passOver(noticedUntilMs + SENTENCE_EDGE_MS, startMs - SENTENCE_EDGE_MS);
    this.#connection.noticedUntilMs = null;
  }

  /** Until a sentence was translated, nobody knows how loud the seller is, and only the rhythm tells speech from music. */
  #noteSent(chunk: OutgoingChunk): void {
    const { ctx, link } = this.#parts;
    const nowMs = ctx.now();
    const unansweredMs = Math.min(link.lifecycle.sessionAge(nowMs) ?? 0, this.sinceLastMessageMs);
    const mayHideSpeech = chunk.level >= LOUD_MUSIC && unansweredMs >= HIDDEN_SPEECH_WAIT_MS;
    if (this.#ingress.audioBuffer.knowsVoice || mayHideSpeech) return this.#stall.sent(chunk, nowMs);
    for (const heard of this.#rhythm.take(chunk)) this.#stall.sent(heard, nowMs);
    // What came between its breaks was no speech either.
    if (this.#rhythm.isMusic) this.#stall.forgetSpeech();
  }

  #checkProgress(): void {
    const { ctx, link } = this.#parts;
    const { speech } = link.lifecycle;
    const lineMoves = speech.transmittedMs > (this.#connection.sentMarks.at(-1) ?? 0);
    // A provider cannot answer what still waits in a slow line.
    if (lineMoves && this.buffered.pendingBytes > 0) this.#stall.postpone(ctx.now());
    this.#connection.sentMarks.push(speech.transmittedMs);
    // A new connection would not get what is no longer kept.
    if (!this.#ingress.audioBuffer.holdsVoice) this.#stall.answered();
    if (link.usable) this.#checkStall();
    if (this.#connection.sentMarks.length * UPSTREAM_STALL_RECENT_VOICE_MS <= SILENCE_KEPT_MS) return;
    // Otherwise a pause of two minutes would all be sent again after a reconnect, ahead of the next sentence.
    const withoutAnswer = this.sinceLastMessageMs > SILENCE_KEPT_MS;
    this.#ingress.audioBuffer.forgetSilence(
      Math.min(this.#connection.sentMarks.shift()!, speech.owedFromMs),
      withoutAnswer,
    );
  }

  #checkStall(): void {
    const { ctx, ending } = this.#parts;
    const nowMs = ctx.now();
    if (this.awaitsSignOfLife) {
      this.checkSignOfLife();
    } else if (ending.begun) {
      if (this.#stall.stalled(nowMs)) this.giveUpConnection();
    } else if (
      this.#renewal.isPossible &&
      !this.#renewal.serviceIsInTrouble &&
      this.#stall.stalled(nowMs, FINISH_ANSWER_MS)
    ) {
      void this.#renewal.whenGranted(() => {
        if (this.awaitsSignOfLife || ending.begun || !this.#stall.stalled(ctx.now(), FINISH_ANSWER_MS)) return;
        // The seller may be silent, and a song is playing.
        this.#stall.noteStall();
        this.askForSignOfLife();
      });
    }
  }

  #giveUpSpeech(untilMs: number): void {
    this.confirm(untilMs);
    this.#owesRefusalNotice = true;
  }

  /** Only on a connection that works: when one has ended with the sentence, the news of the reconnect would wipe this away. */
  #tellRefusedSentence(): void {
    if (!this.#owesRefusalNotice) return;
    this.#owesRefusalNotice = false;
    this.#parts.ctx.window.showWorkbenchMessage(LIVE_NOTICES.sentenceRefused, 'error');
  }

  #reconnect(): void {
    const { ctx, onConnectionFault } = this.#parts;
    ctx.events.record('provider.upstream_stalled', { timeoutMs: UPSTREAM_STALL_TIMEOUT_MS });
    onConnectionFault();
  }

  #recordAudioBufferDrops({ force = false } = {}): void {
    const { events, now } = this.#parts.ctx;
    const { buffered } = this;
    const droppedMs = buffered.droppedPendingMs + buffered.droppedUnconfirmedMs;
    if (droppedMs <= this.#lastDropReport.droppedMs) return;
    if (!force && now() - this.#lastDropReport.atMs < DROP_REPORT_INTERVAL_MS) return;
    this.#lastDropReport = { droppedMs, atMs: now() };
    events.record('audio.recovery_buffer_overflow', buffered);
  }
}
