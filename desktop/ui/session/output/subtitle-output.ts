// Everything that the audience reads goes through here: rolling captions, the cues of the voice, and timed subtitles.
import { BoundedMap } from '../../../src/shared/bounded.ts';
import { errorMessage } from '../../../src/shared/errors.ts';
import { subtitleLookOf } from '../../../src/shared/host/overlay.ts';
import type { Timer } from '../../../src/shared/timers.ts';
import { clamp } from '../../../src/shared/values.ts';
import type { SubtitleFallbackCue } from '../../audio/split-tts/player-options.ts';
import { CAPTION_PLACEHOLDERS } from '../../messages/caption-placeholders.ts';
import { failureNotice } from '../../messages/user-message.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import type { TranslationProgress } from '../diagnostics/translation-progress.ts';
import type { NormalizedProviderEvent } from '../provider-events/provider-event.ts';
import type { SessionContext } from '../session-context.ts';
import { CaptionMetrics } from './captions/caption-metrics.ts';
import { CaptionPublisher, type Caption, type CaptionLines } from './captions/caption-publisher.ts';
import { TranslationUnitTracker } from './captions/translation-unit-tracker.ts';
import { outputActions, type OutputClause } from './output-clause.ts';
import type { OutputGate } from './output-gate.ts';

interface Neighbours {
  readonly ctx: SessionContext;
  readonly gate: OutputGate;
  readonly link: ProviderLink;
  readonly progress: TranslationProgress;
}

interface Subtitle {
  readonly translation: string;
  readonly source: string;
  readonly itemId: string;
}

/** How long a subtitle stays when its voice has ended: the next one may take as long to begin. */
const CUE_GAP_MS = 1000;

const SHORTEST_READING_MS = 1200;
/** For the last words of a caption that was read as it grew. */
const SHORTEST_ENDING_MS = 500;

/** More than can wait for their source. */
const REMEMBERED_UNITS = 16;

/** Whether it is a whole line of them: "Now 199 yuan." does not show "99 yuan.". */
const hasLine = (lines: string, line: string) => `\n${lines}\n`.includes(`\n${line}\n`);

const readingTimeMs = (text: string) => clamp(70 * text.length, SHORTEST_READING_MS, 3000);

/** With more subtitles behind it, each gets a little less time: those of a fluent seller would fall ever further behind. */
const UNHURRIED_BACKLOG = 6;
const HURRIED_SHARE = 0.7;
/** A subtitle that waits behind its own voice must take less time than that, or it would never catch up. */
const HEARD_SHARE = 0.5;
const VOICE_RETURNED = 'voice-returned';

export class SubtitleOutput {
  readonly metrics = new CaptionMetrics();
  readonly #parts: Neighbours;
  readonly #tracker = new TranslationUnitTracker();
  readonly #captions: CaptionPublisher;
  #approved: Subtitle | null = null;
  #playingItemId = '';
  #sentenceId = '';
  /** The subtitle that stays until the viewers have had the time to read it; empty without one. */
  #timedText = '';
  /** The subtitles that wait for their time. */
  #waiting = 0;
  /** The latest caption units: how long each was on the overlay while it grew and since, and how long with its last word. */
  readonly #seen = new BoundedMap<string, { readonly text: string; seenMs: number; wholeMs: number }>(REMEMBERED_UNITS);
  #onAir = { translation: '', sinceMs: 0 };
  /** The latest that the voice has said. Its source may still come. */
  #cue = { itemId: '', text: '', sourceText: '' };
  #cueEnd: Timer | null = null;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    this.#captions = new CaptionPublisher((caption) => this.#showCaption(caption), parts.ctx.now);
  }

  /** The audience would miss the last words if they were taken away now: those without a voice, or behind a returned one. */
  get beingRead(): boolean {
    if (this.#timedText || this.#waiting > 0) return true;
    const { translation, sinceMs } = this.#onAir;
    const { settings, now } = this.#parts.ctx;
    return settings.outputMode !== 'voice' && translation !== '' && now() - sinceMs < readingTimeMs(translation);
  }

  /** The empty text when no voice is playing. */
  notePlaying(itemId: string): void {
    this.#playingItemId = itemId;
  }

  /** The sentence whose translation is arriving; the empty text when there is none on this connection yet. */
  noteSentence(unitId: string): void {
    this.#sentenceId = unitId;
  }

  publishOverlay(subtitle: Subtitle): void {
    this.#approved = subtitle;
    this.#parts.progress.observe('subtitle');
    this.#send(subtitle, true);
  }

  /**
   * Shows what the voice says. It is called again when the source text comes. When a lost voice is back, its subtitle waits
   * behind those that stood in for it and have not been read yet.
   */
  showCue(text: string, sourceText: string, itemId: string): void {
    const isKnown = itemId === this.#cue.itemId;
    if (isKnown) this.#cue.sourceText = sourceText;
    else this.#cue = { itemId, text, sourceText };
    const isBeingRead = isKnown && this.#timedText === text;
    if (isBeingRead || (!this.#timedText && this.#waiting === 0))
      this.publishOverlay({ translation: text, source: sourceText, itemId });
    else if (!isKnown) this.queueSubtitles([this.#cue], VOICE_RETURNED);
  }

  /** A spoken cue is over. Cleared at once, the whole box would flicker between two cues. */
  endCue(): void {
    const { timers } = this.#parts.ctx;
    timers.clearTimer(this.#cueEnd);
    this.#cueEnd = timers.setTimer(() => this.#timedText || this.clearOverlay(), CUE_GAP_MS);
  }

  clearOverlay(): void {
    this.#approved = null;
    this.#send({ translation: '', source: '', itemId: this.#playingItemId || this.#sentenceId }, false);
  }

  republish(): void {
    if (this.#approved) this.publishOverlay(this.#approved);
    else this.clearOverlay();
  }

  /** Without a separate voice, the overlay follows the text as it arrives. */
  presentNativeCaption(event: NormalizedProviderEvent, generation: number, source: string | undefined): void {
    const unit = this.#tracker.update(event, generation, this.#parts.ctx.now());
    if (!unit) return;
    if (generation !== this.#captions.generation) this.#captions.reset(generation);
    this.#noteCaption(unit.unitId, unit.text.trim());
    this.#captions.update({ ...unit, source });
  }

  /** Qwen's source is paired only after the translation's final, when no further event would bring it to the overlay. */
  showNativeSource(unitId: string, source: string): void {
    this.#showSource(this.#captions.bindSource(unitId, source));
  }

  /**
   * Takes back the given caption, or all that are unfinished: half a sentence can tell a wrong price, and would stand there
   * until the next one, through a whole outage.
   */
  withdrawCaption(unitId?: string): void {
    // What was wrong need not be read to its end.
    if (unitId !== undefined && this.#captions.textOf(unitId) === this.#timedText) this.#timedText = '';
    const lines = this.#captions.withdraw(unitId);
    if (lines) this.#showLines(lines);
  }

  /**
   * Shows cues one after another, each long enough to be read: those that will not be spoken, and sentences of the provider's
   * own voice, which may come all at once.
   */
  queueSubtitles(cues: readonly SubtitleFallbackCue[], reason: string): void {
    const { ctx, gate, progress } = this.#parts;
    if (ctx.splitTtsEnabled && reason !== VOICE_RETURNED) progress.observeUnspoken(cues.length);
    for (const [index, cue] of cues.entries()) {
      // Its source is only read when it is shown: it may still come.
      const { text, structuralKey } = cue;
      this.#waiting++;
      const show = async () => {
        this.#waiting--;
        if (!this.#wasRead(text.trim()) && gate.letsThrough(structuralKey)) {
          const { lines } = this.#captions;
          // The captions may still hold it, with the next sentence below it. Both are read at once, so a backlog shrinks.
          if (hasLine(lines.translation, text.trim())) this.#showLines(lines);
          else
            this.publishOverlay({
              translation: text,
              source: cue.sourceText,
              itemId: `tts-fallback-${reason}-${index}`,
            });
          this.#timedText = text.trim();
          const hurriedShare = this.#waiting > UNHURRIED_BACKLOG ? HURRIED_SHARE : 1;
          const share = reason === VOICE_RETURNED ? HEARD_SHARE : hurriedShare;
          const holdMs = share * readingTimeMs(text);
          // Without a separate voice it hides the seller's newest words, so it gets at most the shortest time.
          await gate.hold(ctx.splitTtsEnabled ? holdMs : Math.min(holdMs, SHORTEST_READING_MS));
          this.#timedText = '';
        }
        if (this.#waiting === 0 && !gate.stopping) this.#showNewestCaption();
      };
      gate.queueDisplay(show).catch((error: unknown) => {
        ctx.window.showWorkbenchMessage(failureNotice(errorMessage(error) || '译音回退字幕显示失败'), 'error');
      });
    }
  }

  /** Call it from the gate's speech queue, which keeps the sentences in order. */
  publishSubtitleAfterLocalGate(clause: OutputClause, key: string): void {
    const { ctx, link } = this.#parts;
    const { text, source, unitId, providerUnitId, cueKey: structuralKey } = clause;
    this.queueSubtitles([{ text, sourceText: source, structuralKey }], `direct-subtitle-${key}`);
    ctx.events.record('translation.direct_to_subtitle', outputActions('subtitle-only'));
    ctx.recordTranscript({
      stage: 'subtitle-published',
      sourceText: source,
      translationText: text,
      localUnitId: unitId,
      translationProviderUnitId: providerUnitId,
      connectionGeneration: link.generation,
    });
  }

  /** A finished sentence of a session without a voice. It waits behind those before it. */
  queueSentence(clause: OutputClause): void {
    // The captions that follow still show this sentence, and would take its source away again.
    this.#showSource(this.#captions.bindSourceByText(clause.text, clause.source));
    void this.#parts.gate.queueSpeech(() => this.publishSubtitleAfterLocalGate(clause, clause.unitId));
  }

  #showSource(lines: CaptionLines | null): void {
    if (lines && this.#parts.ctx.settings.subtitleDisplayMode === 'target-and-source') this.#showLines(lines);
  }

  /** Shows what came while another text was being read. */
  #showNewestCaption(): void {
    const { lines, newestText } = this.#captions;
    if (newestText && !hasLine(this.#onAir.translation, newestText)) this.#showLines(lines);
  }

  /** Returns false when they would hide a text that is still being read. */
  #showLines({ translation, source, unitId }: CaptionLines): boolean {
    if (this.#timedText && !hasLine(translation, this.#timedText)) return false;
    if (translation) this.publishOverlay({ translation, source, itemId: unitId });
    else this.clearOverlay();
    return true;
  }

  #showCaption(caption: Caption): void {
    if (!this.#showLines(caption)) return;
    const { translation, generation, sentenceCount, receivedAtMs, displayedAtMs } = caption;
    this.#parts.ctx.events.record('provider.caption_presented', {
      generation,
      sentenceCount,
      receivedAtMs,
      displayedAtMs,
      presentationDelayMs: displayedAtMs - receivedAtMs,
      ...this.metrics.caption(caption.updatedUnitId, generation, receivedAtMs, displayedAtMs),
      textLength: translation.length,
    });
  }

  #noteCaption(unitId: string, text: string): void {
    this.#noteOnAir(this.#onAir.translation);
    const { text: before = '', seenMs = 0, wholeMs = 0 } = this.#seen.get(unitId) ?? {};
    this.#seen.set(unitId, {
      text,
      // A text that has more than doubled has to be read anew.
      seenMs: 2 * before.length < text.length ? 0 : seenMs,
      wholeMs: text === before ? wholeMs : 0,
    });
  }

  #noteOnAir(translation: string): void {
    const sinceMs = this.#parts.ctx.now();
    const shown = this.#onAir;
    for (const unit of this.#seen.values()) {
      if (!hasLine(shown.translation, unit.text)) continue;
      unit.seenMs += sinceMs - shown.sinceMs;
      unit.wholeMs += sinceMs - shown.sinceMs;
    }
    this.#onAir = { translation, sinceMs };
  }

  /** Whether captions have shown the sentence for long enough, also how it ends. It is asked once for each. */
  #wasRead(text: string): boolean {
    this.#noteOnAir(this.#onAir.translation);
    const caption = [...this.#seen].findLast(([, unit]) => unit.text === text);
    if (!caption) return false;
    const [unitId, { seenMs, wholeMs }] = caption;
    this.#seen.delete(unitId);
    return seenMs >= SHORTEST_READING_MS && wholeMs >= SHORTEST_ENDING_MS;
  }

  #send({ translation, source: knownSource, itemId }: Subtitle, active: boolean): void {
    const { ctx, gate, progress } = this.#parts;
    const { settings } = ctx;
    ctx.timers.clearTimer(this.#cueEnd);
    this.#noteOnAir(translation);
    const source = settings.subtitleDisplayMode === 'target-and-source' ? knownSource : '';
    const preview = active ? translation : CAPTION_PLACEHOLDERS.translation;
    ctx.window.showLine('preview', source ? `${preview} · 原文：${source}` : preview);
    const reply = ctx.host.updateOverlay({
      active,
      sessionActive: ctx.translates && !gate.stopping,
      source,
      translation,
      provider: ctx.provider,
      ...subtitleLookOf(settings),
      itemId,
      diagnosticContext: progress.overlayContext,
    });
    progress.watchOverlayUpdate(reply, active);
  }
}
