// Sends the microphone's audio to the provider in order, and holds it until its translation has reached the audience.
import { bytesToBase64 } from '../../../src/shared/base64.ts';
import type { Timer } from '../../../src/shared/timers.ts';
import { MICROPHONE_BYTES_PER_MS } from '../../audio/pcm16.ts';
import type { AudioClass } from '../../audio/upload/audio-queue.ts';
import type { IngressBufferSnapshot } from '../../audio/upload/ingress-buffer.ts';
import {
  RealtimePcmIngress,
  SOCKET_BACKLOG_LIMIT_BYTES,
  type IngressState,
  type PcmIngressCounters,
  type PcmIngressResult,
} from '../../audio/upload/pcm-ingress.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import type { TranslationProgress } from '../diagnostics/translation-progress.ts';
import { HangWatch } from '../hearing/hang-watch.ts';
import { RefusedSpeech } from '../hearing/refused-speech.ts';
import { UPSTREAM_STALL_RECENT_VOICE_MS } from '../hearing/response-stall-detector.ts';
import type { InputStopLifecycle } from '../input/input-stop-lifecycle.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import type { OnConnectionFault } from './fault-notices.ts';
import { LostSpeech } from './lost-speech.ts';
import type { ProviderLink } from './provider-link.ts';

const SEND_FAILED = '真实翻译连接在发送音频时中断；音频已暂存，正在恢复';
const CHUNK_BYTES = 100 * MICROPHONE_BYTES_PER_MS;
const PUMP_INTERVAL_MS = 50;
const DROP_REPORT_INTERVAL_MS = 5000;
/** A long sentence and its translation take less. */
const LATE_TRANSLATION_MS = 20_000;
/** The same after an outage: most of what waits was whole long before its turn comes. */
const LATE_AFTER_OUTAGE_MS = 8000;
/** A busy provider answers a few seconds late on many days. */
const LATE_HEARING_MS = 10_000;
/** After an outage a provider may still be busy with what was said in it. */
const CATCHING_UP_MS = 30_000;
/** By then a provider has reported the speech that it hears. */
const PROVIDER_REACTION_MS = 3000;
/** Over music nobody can tell where a sentence ends, and all that waits must not be given up for one. */
const LONGEST_REFUSAL_MS = 15_000;
/** How long a suspect sentence is alone on a new connection. */
const SUSPECT_ANSWER_MS = 5000;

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

const newConnection = () => ({
  /** Some speech has been brought to its end. */
  translated: false,
  /** What was said before it began has kept the audience waiting ever since, even if only for what came behind that. */
  isBehind: false,
  /** How far the provider has come, and how late that was; 0 for a few seconds. */
  heard: { untilMs: 0, lateMs: 0 },
});

export class AudioUpload {
  readonly hangWatch: HangWatch;
  readonly #parts: Neighbours;
  readonly #ingress: RealtimePcmIngress;
  readonly #refused = new RefusedSpeech();
  readonly #lost = new LostSpeech();
  /** What is known of the present connection. */
  #connection = newConnection();
  #timers: Timer[] = [];
  #zeroFilledChunks = 0;
  #unjudgedSentAtMs = -Infinity;
  /** The provider translates a voice that our detector does not hear. */
  #missesSpeech = false;
  #lastDropReport = { droppedMs: 0, atMs: -Infinity };
  /** A sentence was given up, and the seller has not been told. */
  #owesRefusalNotice = false;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    this.#ingress = new RealtimePcmIngress(
      (bytes) => parts.link.socket?.send({ type: 'input_audio_buffer.append', audio: bytesToBase64(bytes) }),
      () =>
        parts.link.usable &&
        this.#socketBacklog <= SOCKET_BACKLOG_LIMIT_BYTES &&
        !this.hangWatch.awaitsSignOfLife &&
        !this.#testsSuspect,
      (chunk) => {
        const { pcm, audioClass } = chunk;
        const durationMs = pcm.byteLength / MICROPHONE_BYTES_PER_MS;
        this.hangWatch.noteSent(chunk);
        parts.ending.drain?.audioSent(durationMs);
        // Buffered and replayed speech counts too: no handoff is safe before the provider has translated it.
        parts.link.lifecycle.observeTransmittedAudio(audioClass, durationMs);
        if (audioClass === 'unjudged') this.#unjudgedSentAtMs = parts.ctx.now();
      },
      parts.ctx.requestedSilenceMs,
    );
    this.hangWatch = new HangWatch({
      ...parts,
      audioBuffer: this.#ingress.audioBuffer,
      onSpeechLeftOut: (reachedMs) => this.takeSignOfLife(reachedMs),
    });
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
    return this.#lost.isShown(this.#parts.ctx.now());
  }

  /** Something was said so long ago that its translation is late. */
  get isLate(): boolean {
    const lateFromMs = this.#connection.isBehind ? LATE_AFTER_OUTAGE_MS : LATE_TRANSLATION_MS;
    return this.#ingress.audioBuffer.oldestVoiceAgeMs >= lateFromMs;
  }

  /** Something was said before this connection began, and waits for its translation. */
  get catchesUp(): boolean {
    const { ctx, link } = this.#parts;
    return this.#ingress.audioBuffer.oldestVoiceAgeMs > (link.lifecycle.sessionAge(ctx.now()) ?? 0);
  }

  /** How far the upload is behind. */
  get unsentMs(): number {
    return this.#ingress.audioBuffer.unsentMs;
  }

  /** How late the provider hears what counts as sent. A slow line may still hold that, or the provider is busy. */
  get heardLateMs(): number {
    return Math.min(this.#connection.heard.lateMs, this.#ingress.audioBuffer.oldestVoiceAgeMs);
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

  /** Audio waits in the buffer, or may hold speech that we could not detect and the provider has not reported yet. */
  get mayHoldUnheardSpeech(): boolean {
    return this.buffered.pendingBytes > 0 || this.#parts.ctx.now() - this.#unjudgedSentAtMs < PROVIDER_REACTION_MS;
  }

  /** Some speech on the present connection has been brought to its end. */
  get translated(): boolean {
    return this.#connection.translated;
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
      timers.setRepeatingTimer(() => this.hangWatch.check(), UPSTREAM_STALL_RECENT_VOICE_MS),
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
    this.hangWatch.noteConnected();
    this.#ingress.audioBuffer.activate(generation);
    this.#connection = { ...newConnection(), isBehind: this.#ingress.audioBuffer.oldestVoiceAgeMs > 0 };
  }

  /** The provider has come to this place in the audio. */
  noteHeard(untilMs: number): void {
    if (untilMs <= this.#connection.heard.untilMs) return;
    const { ctx, link } = this.#parts;
    const afterMs = this.#ingress.audioBuffer.ageOf(untilMs);
    const isCatchingUp = (link.lifecycle.sessionAge(ctx.now()) ?? 0) - afterMs < CATCHING_UP_MS;
    this.#connection.heard = { untilMs, lateMs: afterMs < LATE_HEARING_MS || isCatchingUp ? 0 : afterMs };
  }

  /** What was said on the present connection until then has reached the audience, and need not be sent again. */
  confirm(untilMs: number): void {
    this.#refused.noteTranslated();
    this.#letGoOf(untilMs);
  }

  quietestBefore(untilMs: number): number {
    return this.#ingress.audioBuffer.quietestBefore(untilMs);
  }

  /** For an error that names a sentence. Returns true when that speech was given up. */
  blameSentence(unitId: string): boolean {
    const { ctx, link } = this.#parts;
    const { speech } = link.lifecycle;
    this.hangWatch.noteAnswer();
    speech.recognise(unitId, ctx.requestedSilenceMs, ctx.now());
    const refused = this.#ingress.audioBuffer.at(speech.startOf(unitId));
    if (!refused || !this.#refused.accuse(refused)) return false;
    speech.settle(unitId);
    this.#giveUpSpeech(speech.settledMs);
    return true;
  }

  /** The provider has ended the connection, or the line has. */
  noteEnd(): void {
    const { ctx, ending, link } = this.#parts;
    const { audioBuffer } = this.#ingress;
    const { firstPauseMs, oldestVoice } = audioBuffer;
    if (!oldestVoice) return;
    const { sentAtMs } = oldestVoice;
    // The buffer drops music without a loss, and in a stop nothing more comes that could push speech out.
    const mayLose = !ending.drain && audioBuffer.isSellerAt(sentAtMs);
    const sentMs = link.lifecycle.speech.transmittedMs - sentAtMs;
    const waitingMs = mayLose ? sentMs + this.buffered.pendingBytes / MICROPHONE_BYTES_PER_MS : 0;
    if (this.#refused.outlived(oldestVoice, ctx.now(), waitingMs))
      this.#giveUpSpeech(Math.min(firstPauseMs, sentAtMs + LONGEST_REFUSAL_MS));
  }

  /** The provider does not hang. It has come to `reachedMs` in the audio, or does not say where it is. */
  takeSignOfLife(reachedMs = 0): void {
    const { link, onConnectionSpent } = this.#parts;
    const { speech } = link.lifecycle;
    // Where only the next sentence would tell the end of the last one, that would be translated again.
    if (speech.isLocated || reachedMs === speech.transmittedMs) speech.close();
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
    this.#lost.hide(this.#parts.ctx.now());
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
    return isWaiting && audioBuffer.nextBeginsSpeech && this.#refused.isProbably(audioBuffer.oldestVoice);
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
    const isSong = lost?.replay && !audioBuffer.knowsVoice && this.hangWatch.hearsMusic;
    const nowMs = this.#parts.ctx.now();
    if (lost && !isSong) this.#lost.begin(nowMs);
    else this.#lost.goOn(nowMs);
  }

  #letGoOf(untilMs: number): void {
    const { link } = this.#parts;
    this.#connection.translated = true;
    this.#missesSpeech = !link.lifecycle.speech.detected;
    this.#ingress.audioBuffer.acknowledge(link.generation, untilMs);
    this.#connection.isBehind &&= this.catchesUp || this.isLate;
  }

  #giveUpSpeech(untilMs: number): void {
    this.#letGoOf(untilMs);
    this.#owesRefusalNotice = true;
  }

  /** Only on a connection that works: in an outage, the standing warning would hide this until its time has passed. */
  #tellRefusedSentence(): void {
    if (!this.#owesRefusalNotice) return;
    this.#owesRefusalNotice = false;
    this.#parts.ctx.window.showWorkbenchMessage(LIVE_NOTICES.sentenceRefused, 'error');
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
