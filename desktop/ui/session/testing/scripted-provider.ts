// The far end of a session's sockets. It listens to the uploaded audio and answers the sentences that it really heard.
import type { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { asRecord, textOf, type PlainRecord } from '../../../src/shared/values.ts';
import { decodeBase64Pcm16 } from '../../audio/pcm16.ts';
import { ScriptedSocket } from '../../audio/testing/scripted-socket.ts';
import * as tts from '../../audio/testing/tts-frames.ts';
import { isQuietRoom, numberIn, sentenceHeardIn, sourceOf, translationOf, voiceLevelOf } from './numbered-sentences.ts';
import { QwenHabits, QwenSession } from './qwen-session.ts';
import { isOfSpeech, QwenTurn, usageAfter, VOICE_MS, VOICE_PACKETS, type Utterance } from './qwen-turn.ts';

/** A voice comes only so much faster than it is heard. */
const PACE_OF_SEPARATE_VOICE = 0.6;
const OPEN_MS = 30;
const READY_MS = 200;
/** Volcengine reports a silence after this time, and each second from then on. */
const MUTED_MS = 2000;

/** Every second translation comes before its source. */
export function volcengineFrames({ sentence, start, end }: Utterance): PlainRecord[] {
  const finals = [
    { type: 'source_transcript.done', text: sourceOf(sentence), start_time: start, end_time: end },
    { type: 'translation.done', text: translationOf(sentence), start_time: start, end_time: end },
  ];
  const partials = [
    { type: 'source_transcript.text', text: '第' },
    { type: 'translation.text', text: 'Item ' },
  ];
  return [...partials, ...(sentence % 2 ? finals : finals.toReversed())];
}

export class FarSocket extends ScriptedSocket {
  override readyState = 0;
  readonly url: URL;
  /** The `session` of the page's "session.update". */
  session: PlainRecord = {};
  /** Runs in place of every answer, from now on. */
  spoilt: (() => void) | null = null;
  /** How much audio it has got. */
  heardMs = 0;
  protected readonly provider: ScriptedProvider;

  constructor(provider: ScriptedProvider, url: URL) {
    super();
    this.provider = provider;
    this.url = url;
  }

  get isOpen(): boolean {
    return this.readyState === 1;
  }

  override close(code?: number, reason?: string): void {
    if (this.readyState >= 2) return;
    super.close(code, reason);
    queueMicrotask(() => this.hangUp(code ?? 1005, reason));
  }

  later(delayMs: number, run: () => void): void {
    this.provider.clock.setTimer(() => this.isOpen && run(), delayMs);
  }
}

class VoiceSocket extends FarSocket {
  #text = '';
  #responses = 0;

  override open(): void {
    super.open();
    this.receive({ type: 'session.created' });
  }

  override send(frame: string): void {
    const { type, text } = asRecord(JSON.parse(frame));
    if (type === 'session.update') this.later(5, () => this.receive({ type: 'session.updated' }));
    if (type === 'input_text_buffer.append') this.#text = textOf(text);
    if (type !== 'input_text_buffer.commit') return;
    const id = `response-${++this.#responses}`;
    const { separateVoiceMs, voiceSockets, voiceRefusal, voiceRefusalCode: code, unspeakable } = this.provider;
    const refusal = voiceRefusal || (unspeakable.has(numberIn(this.#text)) && 'This text cannot be spoken');
    if (refusal)
      return this.later(40, () => {
        this.receive({ type: 'error', error: { message: refusal, code } });
        this.hangUp(1011);
      });
    const packetMs = separateVoiceMs / VOICE_PACKETS;
    const level = voiceLevelOf(numberIn(this.#text) || 0) + (voiceSockets.indexOf(this) % 2);
    this.later(40, () => this.receive(tts.created(id)));
    for (let packet = 0; packet < VOICE_PACKETS; packet++)
      this.later(40 + packet * packetMs * PACE_OF_SEPARATE_VOICE, () => {
        this.receive(tts.audio(id, packetMs, level));
        if (packet === VOICE_PACKETS - 1) this.receive(tts.audioDone(id), tts.done(id));
      });
  }
}

/** It does one thing after another. */
class Lane {
  #busyUntilMs = 0;

  /** Returns how long from now the step will take to begin and end. */
  take(nowMs: number, durationMs: number, notBeforeMs = nowMs): number {
    this.#busyUntilMs = Math.max(notBeforeMs, this.#busyUntilMs) + durationMs;
    return this.#busyUntilMs - nowMs;
  }
}

const isDetection = ({ type }: PlainRecord) => textOf(type).startsWith('input_audio_buffer.');
const isSourceText = ({ type }: PlainRecord) => /input_audio_transcription|source_transcript/.test(textOf(type));
const isSourceFrame = (frame: PlainRecord) => isSourceText(frame) || isOfSpeech(frame);
/** Or which translation is that of which speech. */
const tellsOfSpeech = (frame: PlainRecord) => isSourceFrame(frame) || frame.type === 'conversation.item.created';
const isVoicePacket = ({ type }: PlainRecord) => type === 'response.audio.delta';
/** It only says where an answer, or a part of it, begins and ends. */
const isBoundary = ({ type }: PlainRecord) =>
  /^response\.(created|done|audio\.done|output_item|content_part)/.test(textOf(type));

/** What is left of an answer in which the model has said nothing. */
function emptied(frame: PlainRecord): PlainRecord[] {
  if (isSourceFrame(frame) || textOf(frame.type).endsWith('.delta')) return [];
  const emptyTexts = ['text', 'transcript'].filter((field) => Object.hasOwn(frame, field)).map((field) => [field, '']);
  return [{ ...frame, ...Object.fromEntries(emptyTexts) }];
}

class TranslationSocket extends FarSocket {
  readonly #isQwen = this.url.pathname.endsWith('qwen');
  readonly #qwen = new QwenSession(this.provider, this, this.url.pathname.includes('platform'));
  #utterance: Utterance | null = null;
  #turn: QwenTurn | null = null;
  #lastTranslation: string | null = null;
  #translatedMs = 0;
  #silentMs = 0;
  readonly #hearing = new Lane();
  /** It notices the next sentence while it still translates and speaks the last one. */
  readonly #recognition = new Lane();
  readonly #translation = new Lane();

  override send(frame: string): void {
    const { clock, pace } = this.provider;
    const durationMs = frame.includes('input_audio_buffer.append') ? 100 / pace : 0;
    const waitsMs = this.#hearing.take(clock.now(), durationMs);
    if (waitsMs > 0) this.later(waitsMs, () => this.#take(frame));
    else this.#take(frame);
  }

  #take(frame: string): void {
    const { type, session, audio } = asRecord(JSON.parse(frame));
    if (type === 'input_audio_buffer.append') return this.#hear(decodeBase64Pcm16(textOf(audio)));
    super.send(frame);
    if (type === 'session.update') {
      this.session = asRecord(session);
      const ready = this.#isQwen ? this.#qwen.configure(session) : { type: 'session.started' };
      this.later(READY_MS, () => {
        const { answerHandshake, incident } = this.provider;
        if (answerHandshake) return answerHandshake(this);
        this.receive(ready);
        if (!this.#isQwen) this.#countUsage();
        incident?.(this);
      });
    }
    if (type !== 'session.finish' || this.provider.silent) return;
    if (this.spoilt) return this.spoilt();
    this.#endUtterance();
    const recognised = this.#recognition.take(this.provider.clock.now(), 0);
    this.#translate(recognised, this.provider.finishMs, () => this.receive({ type: 'session.finished' }));
  }

  #hear(chunk: Int16Array): void {
    const said = sentenceHeardIn(chunk, this.provider.latestSentence);
    const sentence = this.#isQwen ? this.#qwen.hear(said, isQuietRoom(chunk)) : said;
    if (!this.isOpen) return;
    if (sentence !== null && !this.provider.silent) {
      if (this.#utterance && sentence !== this.#utterance.sentence) this.#speakOn(sentence);
      this.#utterance ??= this.#beginUtterance(sentence);
      this.#utterance.end = this.heardMs + 100;
    }
    this.heardMs += 100;
    this.#reportSilence(sentence === null);
    if (this.#utterance && this.heardMs - this.#utterance.end >= this.provider.pauseMs) this.#endUtterance();
  }

  /** Volcengine counts on, whatever becomes of the translation. */
  #countUsage(): void {
    this.receive({ type: 'usage', status_code: 20_000_000, message: 'OK' });
    this.later(1000, () => this.#countUsage());
  }

  #reportSilence(isSilent: boolean): void {
    this.#silentMs = isSilent ? this.#silentMs + 100 : 0;
    if (this.#isQwen || this.#silentMs < MUTED_MS || this.#silentMs % 1000 !== 0) return;
    this.receive({ type: 'audio.muted', muted_duration_ms: this.#silentMs });
  }

  #beginUtterance(sentence: number): Utterance {
    const { clock, frameGapMs, lagMs, onlyTranslates, reportsStarts, silent } = this.provider;
    const { qwenHost: host, voiceIds, withoutVoice, translationSockets } = this.provider;
    const utterance = { sentence, start: this.heardMs, end: 0 };
    if (!this.#isQwen || this.#qwen.refusesVoice()) return utterance;
    const withVoice = !withoutVoice && textOf(this.session.modalities).includes('audio');
    const take = translationSockets.indexOf(this);
    this.#turn = new QwenTurn(sentence, { host, voiceIds, withVoice, take, after: this.#lastTranslation });
    const noticed = this.#turn.begin(utterance.start);
    const delayMs = frameGapMs > 0 ? this.#recognition.take(clock.now(), frameGapMs) : lagMs;
    if (!silent && !this.spoilt && !onlyTranslates && reportsStarts)
      this.later(delayMs, () => this.receive(...noticed));
    return utterance;
  }

  /** Without a pause, the next sentence belongs to the same answer of Qwen. */
  #speakOn(sentence: number): void {
    const { provider } = this;
    const utterance = this.#utterance!;
    const isOrdinary = (said: number) => !provider.refused.has(said) && !provider.untranslated.has(said);
    const staysOpen =
      this.#turn &&
      provider.joinsSentences &&
      !provider.isInTrouble &&
      !this.spoilt &&
      [utterance.sentence, sentence].every(isOrdinary);
    if (!staysOpen) return this.#endUtterance();
    this.#answer(this.#turn!.grow(utterance.sentence));
    this.#utterance = { ...utterance, sentence };
  }

  #endUtterance(): void {
    const { provider } = this;
    const utterance = this.#utterance && { ...this.#utterance, end: this.#utterance.end + provider.endErrorMs };
    this.#utterance = null;
    if (!utterance || provider.silent) return;
    if (this.spoilt) return this.spoilt();
    if (provider.refused.has(utterance.sentence)) return this.#refuse(utterance);
    const frames = this.#turn ? this.#endTurn(this.#turn, utterance) : volcengineFrames(utterance);
    if (provider.onlyWrites || provider.untranslated.has(utterance.sentence)) {
      const source = frames.filter(provider.writesNothing ? isDetection : isSourceFrame);
      return this.receive(...source, ...(provider.answersEmpty ? frames.flatMap(emptied) : []));
    }
    this.#answer(frames);
  }

  #endTurn(turn: QwenTurn, { sentence, start, end }: Utterance): PlainRecord[] {
    const { fails, reportsEnds } = this.provider;
    this.#lastTranslation = turn.translation;
    this.#translatedMs += end - start;
    const last = turn.grow(sentence, !fails);
    const ends = turn.end(end, fails ? 'failed' : 'completed', usageAfter(this.#translatedMs));
    const isReported = ({ type }: PlainRecord) => reportsEnds || type !== 'input_audio_buffer.speech_stopped';
    return [...last, ...ends].filter(isReported);
  }

  #answer(frames: readonly PlainRecord[]): void {
    const { onlyTranslates, sourceLagMs } = this.provider;
    if (onlyTranslates) return this.#sendText(frames.filter((frame) => !tellsOfSpeech(frame)));
    const sources = sourceLagMs > 0 ? frames.filter(isSourceText) : [];
    this.#sendText(frames.filter((frame) => !sources.includes(frame)));
    if (sources.length > 0) this.#translate(0, sourceLagMs, () => this.receive(...sources));
  }

  #sendText(frames: readonly PlainRecord[]): void {
    const { provider } = this;
    if (provider.frameGapMs > 0) return this.#answerSlowly(frames);
    const voiceAt = provider.voiceLagMs > 0 ? frames.findIndex(isVoicePacket) : -1;
    if (voiceAt < 0) return this.#translate(0, provider.lagMs, () => this.receive(...frames));
    const done = frames.findIndex(({ type }) => type === 'response.audio.done');
    const ending = done < 0 ? frames.length : done;
    const packets = frames.filter(isVoicePacket);
    const text = frames.slice(0, ending).filter((frame) => !packets.includes(frame));
    this.#translate(0, provider.lagMs, () => this.receive(...text));
    for (const part of [packets, frames.slice(ending)])
      this.#translate(0, provider.voiceLagMs, () => this.receive(...part));
  }

  #answerSlowly(frames: readonly PlainRecord[]): void {
    const { clock, frameGapMs, lagMs } = this.provider;
    const noticedMs = this.#recognition.take(clock.now(), 0);
    for (const [index, frame] of frames.entries()) {
      const gapMs = isBoundary(frame) || isSourceFrame(frame) ? 0 : frameGapMs;
      this.#translate(noticedMs, index === 0 ? lagMs : gapMs, () => this.receive(frame));
    }
  }

  #translate(afterMs: number, durationMs: number, run: () => void): void {
    const nowMs = this.provider.clock.now();
    this.later(this.#translation.take(nowMs, durationMs, nowMs + afterMs), run);
  }

  #refuse({ sentence }: Utterance): void {
    const { lagMs, closesOnRefusal, refusal } = this.provider;
    if (closesOnRefusal) return this.later(lagMs, () => this.hangUp(1011));
    const type = this.#isQwen ? 'conversation.item.input_audio_transcription.failed' : 'error';
    const error = { code: 'internal_error', message: 'The audio could not be processed' };
    this.later(lagMs, () => this.receive(refusal ?? { type, item_id: `source-${sentence}`, error }));
  }
}

export class ScriptedProvider extends QwenHabits {
  readonly clock: ManualClock;
  readonly translationSockets: FarSocket[] = [];
  readonly voiceSockets: FarSocket[] = [];
  /** While one of these is set, new sockets of that kind fail. */
  readonly down = { translation: false, voice: false };
  /** Sentences that it can never make out. */
  readonly refused = new Set<number>();
  /** It ends the connection on such a sentence, without an error before that. */
  closesOnRefusal = false;
  /** Its error for such a sentence, in place of the one that names the sentence. */
  refusal: PlainRecord | null = null;
  /** The silence that ends a sentence. */
  pauseMs = 300;
  /** How far off the end of a sentence is that it reports. */
  endErrorMs = 0;
  /** Whether Qwen says where a sentence has begun. */
  reportsStarts = true;
  /** Whether Qwen says where a sentence has ended. */
  reportsEnds = true;
  /** It hears so much faster than people speak. */
  pace = Infinity;
  /** How long the translation of each sentence takes. */
  lagMs = 0;
  /** How long it takes to end a session in which all is translated. */
  finishMs = 10;
  /** The time between two frames of an answer; 0 sends them all at once. */
  frameGapMs = 0;
  /** A sentence's source comes this long after its translation; at 0 where Qwen's host or Volcengine puts it. */
  sourceLagMs = 0;
  /** Qwen's voice begins this long after the sentence's text, and ends as long after that. */
  voiceLagMs = 0;
  /** Qwen sends only the text. */
  withoutVoice = false;
  /** Every answer of Qwen fails in the middle. */
  fails = false;
  /** Sentences that it writes down, and never translates. */
  readonly untranslated = new Set<number>();
  /** It writes down what is said, and that is all. */
  onlyWrites = false;
  /** Of what it does not translate, Qwen says only where it has heard speech. */
  writesNothing = false;
  /** What it does not translate, Qwen answers with an empty text and an empty voice. */
  answersEmpty = false;
  /** Qwen says nothing of what it has heard, and translates it. */
  onlyTranslates = false;
  /** How long the separate voice speaks for each cue. */
  separateVoiceMs = VOICE_MS;
  /** The separate voice connects, and answers every text with this error. */
  voiceRefusal = '';
  /** The code of these errors. */
  voiceRefusalCode: string | undefined;
  /** Sentences that the separate voice refuses to say, each time with an error. */
  readonly unspeakable = new Set<number>();
  /** It takes audio, hears nothing in it, and says nothing. */
  silent = false;
  /** While it is set, it runs in place of the confirmation of a translation session. */
  answerHandshake: ((socket: FarSocket) => void) | null = null;
  /** While it is set, every translation session suffers it right after its confirmation. */
  incident: ((socket: FarSocket) => void) | null = null;
  latestSentence = 0;

  constructor(clock: ManualClock) {
    super();
    this.clock = clock;
  }

  /** It does not translate what it hears. */
  get isInTrouble(): boolean {
    return this.silent || this.onlyWrites || this.fails;
  }

  /** The newest translation socket. */
  get socket(): FarSocket {
    return this.translationSockets.at(-1)!;
  }

  readonly openSocket = (address: string): FarSocket => {
    const url = new URL(address);
    const isVoice = url.pathname.includes('/tts/');
    const socket = isVoice ? new VoiceSocket(this, url) : new TranslationSocket(this, url);
    (isVoice ? this.voiceSockets : this.translationSockets).push(socket);
    this.clock.setTimer(() => {
      if (socket.readyState !== 0) return;
      if (this.down[isVoice ? 'voice' : 'translation']) socket.hangUp();
      else socket.open();
    }, OPEN_MS);
    return socket;
  };
}
