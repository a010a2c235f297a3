// Keeps the sentences of a separate voice that was lost until it is back. When it stays away, they become subtitles.
import type { SpokenCue, SubtitleFallbackCue } from '../../../audio/split-tts/player-options.ts';
import type { SplitTtsPlayer } from '../../../audio/split-tts/split-tts-player.ts';
import { LIVE_FAULTS, LIVE_NOTICES } from '../../../messages/live-notices.ts';
import type { ProviderLink } from '../../connection/provider-link.ts';
import type { SessionContext } from '../../session-context.ts';
import type { SessionEnding } from '../../stop/session-ending.ts';
import type { OutputGate } from '../output-gate.ts';
import type { SubtitleOutput } from '../subtitle-output.ts';
import { MAX_CUES } from './separate-voice-setup.ts';

export const PLAYBACK_END_WAIT_MS = 30_000;
const TERMINAL_FAILURE = 'tts_terminal_failure';

/** How many failures in a row the sentences wait out, while the translation's line is up: of a silent voice, and of any. */
const MOST_SILENT_FAILURES = 2;
const MOST_FAILURES = 5;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly gate: OutputGate;
  readonly link: ProviderLink;
  readonly subtitles: SubtitleOutput;
}

/** A batch holds the cues of one sentence, up to as many as the player takes. */
function sentencesOf(cues: readonly SubtitleFallbackCue[]) {
  const sentences: [structuralKey: string | undefined, cues: SpokenCue[]][] = [];
  for (const { structuralKey, ...cue } of cues) {
    const last = sentences.at(-1);
    if (last && last[0] === structuralKey && last[1].length < MAX_CUES) last[1].push(cue);
    else sentences.push([structuralKey, [cue]]);
  }
  return sentences;
}

export function showReconnecting({ window }: SessionContext): void {
  window.setRuntimeState('running', '直播继续 · 译音重连中');
  window.showSessionStatus(
    '独立译音正在限定次数内重连',
    '平台直播继续；未播放队列保持原顺序，不重播已经中断的旧语音。',
  );
  window.showWorkbenchMessage(LIVE_NOTICES.voiceReconnecting, 'error');
}

export class UnsaidSentences {
  readonly #parts: Neighbours;
  #cues: readonly SubtitleFallbackCue[] = [];
  /** Set while the sentences wait for the voice. */
  #returning: PromiseWithResolvers<void> | null = null;
  #givenUp = false;
  /** How many lists of subtitles still stand in for the voice, one after another. */
  #fallbacks = 0;
  /** Since the voice last began to speak. One that has never connected has no such patience. */
  #silentFailures = MOST_SILENT_FAILURES;
  /** Since a cue last came whole. */
  #failures = 0;
  /** The text that the voice refused last, if no cue has come whole since. */
  #refusedText = '';

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  get waiting(): boolean {
    return this.#returning !== null;
  }

  /** Some have yet to be said, or shown in place of that. */
  get remains(): boolean {
    return this.#cues.length > 0 || this.#fallbacks > 0;
  }

  /** The voice has failed for good, and no new connection is ready yet. */
  get givenUp(): boolean {
    return this.#givenUp;
  }

  /** Resolves when the voice can take a sentence, or will not for now. */
  async whenSettled(): Promise<void> {
    await this.#returning?.promise;
  }

  noteSpeaking(): void {
    this.#silentFailures = 0;
  }

  noteCueSpoken(): void {
    this.#failures = 0;
    this.#refusedText = '';
  }

  takeFrom(player: SplitTtsPlayer): void {
    const lost = player.drainUnplayedForSubtitleFallback(TERMINAL_FAILURE);
    const unsaid = this.#withoutRefused(player, lost);
    this.#cues = [...unsaid, ...this.#cues];
    const { ending, link } = this.#parts;
    // The next text has its own two tries. Each first one counts: a voice that refuses text after text is in trouble.
    if (unsaid !== lost) this.#silentFailures = 0;
    // A stop that only plays what has come does not wait for the translation's line.
    else if (!link.lost || ending.drain?.playingAudio) {
      this.#silentFailures++;
      this.#failures++;
    }
    const isPatient = this.#silentFailures <= MOST_SILENT_FAILURES && this.#failures <= MOST_FAILURES;
    if (!isPatient || this.#givenUp) this.#giveWayToSubtitles(player);
    else this.#wait();
  }

  /** The translation is back after a lost connection, which has probably taken the voice with it. */
  waitAfterOutage(): void {
    this.#silentFailures = this.#failures = 0;
    this.#wait();
  }

  /** Returns whether the voice had been given up. */
  giveTo(player: SplitTtsPlayer): boolean {
    const wasGivenUp = this.#givenUp;
    if (!wasGivenUp && !this.waiting) this.#silentFailures = 0;
    this.#givenUp = false;
    for (const [structuralKey, cues] of sentencesOf(this.#takeCues()))
      if (this.#parts.gate.letsThrough(structuralKey)) player.readmitBatch(cues, structuralKey);
    this.endWait();
    return wasGivenUp;
  }

  endWait(): void {
    this.#returning?.resolve();
    this.#returning = null;
  }

  #wait(): void {
    this.#givenUp = false;
    this.#returning ??= Promise.withResolvers();
    showReconnecting(this.#parts.ctx);
  }

  #takeCues(): readonly SubtitleFallbackCue[] {
    const cues = this.#cues;
    this.#cues = [];
    return cues;
  }

  /** A text that is refused twice in a row becomes a subtitle alone: it must not silence those behind it. */
  #withoutRefused(player: SplitTtsPlayer, cues: readonly SubtitleFallbackCue[]): readonly SubtitleFallbackCue[] {
    const [next, ...others] = cues;
    if (!next?.refused) return cues;
    const isRepeated = next.text === this.#refusedText;
    this.#refusedText = next.text;
    if (!isRepeated) return cues;
    this.#showInPlaceOfVoice(player, [next]);
    this.#recordFallback('refused', 1);
    return others;
  }

  #recordFallback(status: string, fallbackSubtitleCues: number): void {
    const { events, voiceProvider } = this.#parts.ctx;
    events.recordVoice(voiceProvider, '.tts.output_temporarily_unavailable', { status, fallbackSubtitleCues });
  }

  /** The subtitles wait for the cue that is being heard. */
  #showInPlaceOfVoice(player: SplitTtsPlayer, cues: readonly SubtitleFallbackCue[]): void {
    const { gate, subtitles } = this.#parts;
    void gate.queueDisplay(() => this.#waitForPlaybackEnd(player));
    subtitles.queueSubtitles(cues, TERMINAL_FAILURE);
    this.#fallbacks++;
    void gate.queueDisplay(() => {
      this.#fallbacks--;
    });
  }

  #giveWayToSubtitles(player: SplitTtsPlayer): void {
    const { window } = this.#parts.ctx;
    const isFirstFailure = !this.#givenUp;
    this.#givenUp = true;
    const cues = this.#takeCues();
    this.#showInPlaceOfVoice(player, cues);
    this.endWait();
    window.setRuntimeState('running', '直播继续 · 译音暂不可用');
    window.showSessionStatus(
      '独立译音暂不可用，字幕继续',
      '限定重连已经结束；未播放内容按原顺序转为字幕，平台直播不受影响。',
    );
    window.showWorkbenchMessage(LIVE_FAULTS.voiceUnavailable, 'error');
    if (isFirstFailure) this.#recordFallback('failed', cues.length);
  }

  async #waitForPlaybackEnd(player: SplitTtsPlayer): Promise<void> {
    const { ctx, gate } = this.#parts;
    if ((await player.waitForPlaybackIdle(PLAYBACK_END_WAIT_MS)) || gate.stopping) return;
    ctx.events.recordVoice(ctx.voiceProvider, '.tts.playback_boundary_timeout', { reason: TERMINAL_FAILURE });
  }
}
