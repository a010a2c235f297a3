// Binds each Volcengine final to one sentence of Volcengine's own voice, and gives way to subtitles when the two do not match.
// No session gets here today: a start refuses Volcengine's voice without a separate voice service.
import { BoundedSet } from '../../../../src/shared/bounded.ts';
import type { Timer } from '../../../../src/shared/timers.ts';
import { LIVE_NOTICES } from '../../../messages/live-notices.ts';
import type { NormalizedProviderEvent } from '../../provider-events/provider-event.ts';
import { INTEGRATED_BOUNDARY_TIMEOUT_MS } from '../../session-policy.ts';
import type { CurrentUnit } from '../current-unit.ts';
import type { StreamNeighbours } from '../stream-neighbours.ts';

interface SentenceTexts {
  readonly textUnitId: string;
  readonly translatedText: string;
  readonly sourceText: string;
}

/**
 * Copies the texts out, because the stream's unit moves on to the next sentence while a final
 * still waits here.
 */
const textsOf = ({ id, text, sourceText }: CurrentUnit): SentenceTexts => ({
  textUnitId: id,
  translatedText: text,
  sourceText,
});

type Neighbours = Pick<StreamNeighbours, 'ctx' | 'link' | 'providerVoice'>;

/**
 * Whichever half of a sentence comes first waits in one of two slots: the final in
 * `#awaitingAudio`, or the unit id in `#awaitingFinalId`. The two are never filled together. Audio
 * frames name no unit here, so pairing rests on order alone, and an order that leaves doubt ends
 * in `#fail`.
 */
export class VolcengineVoiceUnits {
  readonly #parts: Neighbours;
  readonly #onSyncFailed: () => void;
  /**
   * Units that a voice start has already used, so that a second start cannot take the same open
   * unit again.
   */
  readonly #boundUnitIds = new BoundedSet<string>(64);
  /** A final whose voice has not begun. A second one before that voice is a fault. */
  #awaitingAudio: (SentenceTexts & { readonly timer: Timer }) | null = null;
  /** A unit whose voice has begun before its final. */
  #awaitingFinalId = '';
  #audioOpen = false;
  #sequence = 0;

  constructor(parts: Neighbours, onSyncFailed: () => void) {
    this.#parts = parts;
    this.#onSyncFailed = onSyncFailed;
  }

  /**
   * Counts only a final without its voice; a voice that still lacks its final does not show here.
   */
  get waiting(): boolean {
    return this.#awaitingAudio !== null;
  }

  /**
   * Called before the unit is closed. The caller looks at `providerVoice.degraded` straight
   * afterwards, so a sentence that fails here still gets its subtitle.
   */
  acceptFinal(unit: CurrentUnit): void {
    const { ctx, link, providerVoice } = this.#parts;
    const texts = textsOf(unit);
    if (providerVoice.degraded) return;
    if (this.#awaitingFinalId && this.#awaitingFinalId !== unit.id)
      return this.#fail('translation-final-crossed-unresolved-audio-boundary');
    if (this.#awaitingAudio) return this.#fail('provider-boundary-missing-before-next-final');
    // The voice is already with the player, so the final only updates its texts and needs no
    // timer.
    if (this.#awaitingFinalId) {
      this.#awaitingFinalId = '';
      if (!providerVoice.player?.updateReceivingSentence({ ...texts, translationFinal: true })) return;
    } else {
      const timer = ctx.timers.setTimer(() => this.#fail('provider-boundary-timeout'), INTEGRATED_BOUNDARY_TIMEOUT_MS);
      this.#awaitingAudio = { ...texts, timer };
    }
    ctx.events.record('translation.direct_to_integrated_audio');
    const { sourceText, text: translationText, id: localUnitId } = unit;
    ctx.recordTranscript({
      stage: 'integrated-final-bound',
      sourceText,
      translationText,
      localUnitId,
      connectionGeneration: link.generation,
    });
  }

  /**
   * Any kind other than a start or a chunk ends the sentence. `#awaitingFinalId` stays set, so the
   * final may still come after the whole voice.
   */
  acceptAudio({ kind, audioBase64 = '' }: NormalizedProviderEvent, unit: CurrentUnit): void {
    const { ctx, providerVoice } = this.#parts;
    if (kind === 'audio_started') return this.#startSentence(unit);
    if (kind === 'audio') return providerVoice.acceptIntegratedAudio(audioBase64);
    this.#audioOpen = false;
    const acceptedPlayableSentence = providerVoice.player?.finishSentence() ?? false;
    ctx.events.record('provider.integrated_audio_provider_done', { acceptedPlayableSentence });
  }

  /**
   * Drops the waiting final without passing it on. Its timer must go too, or it would later report
   * a timeout for a sentence already settled.
   */
  end(): void {
    this.#parts.ctx.timers.clearTimer(this.#awaitingAudio?.timer);
    this.#awaitingAudio = null;
  }

  #startSentence(unit: CurrentUnit): void {
    const { ctx, providerVoice } = this.#parts;
    const final = this.#awaitingAudio;
    // An open unit qualifies only while no other audio runs and no voice has used it. A closed
    // unit can get its voice only through the waiting final.
    const open = !unit.closed && !this.#audioOpen && !this.#boundUnitIds.has(unit.id) ? textsOf(unit) : null;
    // With final 1 waiting and sentence 2 already open, this voice could belong to either, so
    // neither is chosen.
    if (final && open) return this.#fail('pending-final-conflicts-with-current-open-unit');
    const texts = final ?? open;
    if (!texts) return this.#refuseUnboundAudio();
    if (this.#awaitingFinalId) return this.#fail('audio-boundary-crossed-unresolved-translation');

    this.end();
    const { textUnitId, translatedText, sourceText } = texts;
    const item = { id: `integrated-sentence-${++this.#sequence}`, translatedText, sourceText, createdAtMs: ctx.now() };
    this.#audioOpen =
      providerVoice.player?.startSentence(item, { textUnitId, translationFinal: final !== null }) ?? false;
    // Noted even if the player refuses the sentence. In that case no final is awaited below, and a
    // later one waits for a new voice start instead.
    this.#boundUnitIds.add(textUnitId);
    if (this.#audioOpen && !final) this.#awaitingFinalId = textUnitId;
    this.#reportStart(this.#audioOpen, texts, final !== null);
  }

  /**
   * Nothing waits for a voice at this point, so there is no timer to stop, and finals held for
   * their source stay held.
   */
  #refuseUnboundAudio(): void {
    const { ctx, providerVoice } = this.#parts;
    providerVoice.recordDrop('missing-translation-text', 0, 0);
    providerVoice.requestSubtitleOnly('missing-translation-text');
    this.#reportStart(false, null, false);
    ctx.window.showWorkbenchMessage(LIVE_NOTICES.voiceWithoutText, 'error');
  }

  #reportStart(accepted: boolean, texts: SentenceTexts | null, final: boolean): void {
    this.#parts.ctx.events.record('provider.integrated_audio_sentence_started', {
      accepted,
      finalTextBoundAtStart: final,
      textUnitIdBoundAtStart: texts !== null,
      failClosedNoBinding: texts === null,
      translatedTextPresent: Boolean(texts?.translatedText),
      sourceTextPresent: Boolean(texts?.sourceText),
      localTranslationGateStatus: final ? 'approved' : 'awaiting-final',
    });
  }

  /**
   * Discards the finals still held for their source, then empties both slots, so that the broken
   * pair cannot trip a later event. Once the voice is degraded, `acceptFinal` returns at once.
   */
  #fail(reasonCode: string): void {
    const { ctx, providerVoice } = this.#parts;
    this.#onSyncFailed();
    this.end();
    this.#awaitingFinalId = '';
    providerVoice.requestSubtitleOnly(reasonCode);
    ctx.events.record('provider.integrated_boundary_sync_failed', { reasonCode });
    ctx.window.showWorkbenchMessage(LIVE_NOTICES.voiceMismatched, 'error');
  }
}
