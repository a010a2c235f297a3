// Measures, once in a session, how long after the first speech the first text and the first sound came.
import { roundTo } from '../events/rounding.ts';
import type { SessionContext } from '../session-context.ts';

/**
 * All figures count from the same origin, the beginning of the first speech. That is confirmed
 * only some time after it began, so text or sound may be noted before the origin is known; each
 * method has its own answer to that.
 */
export class FirstLatencies {
  readonly #ctx: SessionContext;
  /** Backdated to where the speech began. */
  #speechAtMs: number | null = null;
  /**
   * Kept apart from `#textMs`, because the moment can be known while the latency cannot be
   * computed yet.
   */
  #textVisibleAtMs: number | null = null;
  #confirmedTextSeen = false;
  #textMs: number | null = null;
  #packetMs: number | null = null;
  #scheduledMs: number | null = null;

  constructor(ctx: SessionContext) {
    this.#ctx = ctx;
  }

  get speechConfirmed(): boolean {
    return this.#speechAtMs !== null;
  }

  /**
   * A figure is null until it has been measured. A separate voice leaves the packet figure null,
   * since `noteSeparateVoicePacket` stores nothing.
   */
  get figures() {
    return {
      firstTextLatencyMs: this.#textMs,
      firstProviderAudioPacketLatencyMs: this.#packetMs,
      firstAudioScheduledLatencyMs: this.#scheduledMs,
      firstAudioScheduledEvidenceClass: this.#scheduledMs === null ? null : 'planned_not_device_observed',
    };
  }

  /**
   * Text that was already visible gets its latency now. Call this once: a second call would move
   * the origin and could record the first translation again.
   */
  noteFirstSpeech(beganAtMs: number): void {
    this.#speechAtMs = beganAtMs;
    if (this.#textVisibleAtMs !== null) this.#commitFirstTranslation(beganAtMs, this.#textVisibleAtMs);
  }

  /**
   * Only the first call counts. If the speech is still unconfirmed, the moment is stored and
   * `noteFirstSpeech` finishes the measurement.
   */
  noteTranslationVisible(): void {
    const { events, now, window } = this.#ctx;
    if (this.#textVisibleAtMs !== null) return;
    this.#textVisibleAtMs = now();
    if (this.#speechAtMs !== null) return this.#commitFirstTranslation(this.#speechAtMs, this.#textVisibleAtMs);
    window.showMetric('metricFirstText', '起点待复核');
    events.record('provider.first_translation_pending_measurement', { observedAtMonotonicMs: this.#textVisibleAtMs });
  }

  /**
   * Unlike the visible text, this is not measured afterwards: if no speech is confirmed yet, the
   * latency stays null in the record.
   */
  noteConfirmedTranslation(): void {
    if (this.#confirmedTextSeen) return;
    this.#confirmedTextSeen = true;
    const nowMs = this.#ctx.now();
    this.#ctx.events.record('provider.first_confirmed_translation_observed', {
      observedAtMonotonicMs: nowMs,
      sinceFirstVisibleTextMs: this.#textVisibleAtMs === null ? null : Math.round(nowMs - this.#textVisibleAtMs),
      latencyMs: this.#sinceSpeech(nowMs),
    });
  }

  noteProviderVoicePacket(): void {
    const { events, now, provider } = this.#ctx;
    // The guard closes only after a successful measurement. Before the speech is confirmed, each
    // packet is recorded as output without speech, and a later one can still give the figure.
    if (this.#packetMs !== null) return;
    this.#packetMs = this.#sinceSpeech(now());
    if (this.#packetMs !== null)
      return events.record('provider.first_integrated_audio_packet', { latencyMs: this.#packetMs });
    const detail = { provider, outputKind: 'integrated_audio_packet', observedAtMonotonicMs: now() } as const;
    events.record('media.provider_output_without_confirmed_speech', detail);
  }

  /**
   * Nothing here limits this to the first packet, so the caller must call it only for that one.
   */
  noteSeparateVoicePacket(providerTtsLatencyMs: number): void {
    const { events, now, settings, voiceProvider: provider } = this.#ctx;
    const packet = { observedAtMonotonicMs: now(), providerTtsLatencyMs };
    const latencyMs = this.#sinceSpeech(now());
    if (latencyMs === null)
      events.record('media.provider_output_without_confirmed_speech', {
        provider,
        outputKind: 'split_tts_audio_packet',
        ...packet,
      });
    else
      events.recordVoice(provider, '.tts.first_audio_packet', {
        ...packet,
        latencyMs,
        speechRate: settings.speechRate,
      });
  }

  noteAudioScheduled(first: { readonly scheduledDelayMs: number; readonly startAtContextTime: number }): void {
    const { events, now, splitTtsEnabled: splitTts, provider, voiceProvider } = this.#ctx;
    if (this.#scheduledMs !== null) return;
    const scheduled = {
      provider: splitTts ? voiceProvider : provider,
      observedAtMonotonicMs: now(),
      scheduledDelayMs: roundTo(first.scheduledDelayMs, 3),
      startAtContextTime: roundTo(first.startAtContextTime, 3),
    };
    // The sound is planned, not yet heard, so its delay is added. With speech at 1000, now at 2500
    // and a delay of 120, the latency is 1620 ms.
    this.#scheduledMs = this.#sinceSpeech(now() + first.scheduledDelayMs);
    if (this.#scheduledMs === null)
      return events.record('media.provider_output_without_confirmed_speech', {
        ...scheduled,
        outputKind: 'webaudio_schedule',
      });
    // With a separate voice this is false, and spreading false adds no field.
    const subtitle = !splitTts && { subtitleActivatedBeforeAudio: provider !== 'qwen' };
    events.record('provider.first_audio_scheduled', {
      ...scheduled,
      latencyMs: this.#scheduledMs,
      splitTts,
      ...subtitle,
    });
  }

  #sinceSpeech(atMs: number): number | null {
    return this.#speechAtMs === null ? null : Math.round(atMs - this.#speechAtMs);
  }

  #commitFirstTranslation(speechAtMs: number, observedAtMonotonicMs: number): void {
    const { events, window } = this.#ctx;
    // The backdated beginning can lie after the text. The difference would be negative, so no
    // latency is stored and `figures` keeps null for the text.
    if (observedAtMonotonicMs < speechAtMs) {
      window.showMetric('metricFirstText', '讲话起点未测得');
      return events.record('provider.first_translation_unmeasurable', { observedAtMonotonicMs });
    }
    this.#textMs = Math.round(observedAtMonotonicMs - speechAtMs);
    window.showMetric('metricFirstText', `${this.#textMs} ms`);
    events.record('provider.first_translation', { observedAtMonotonicMs, latencyMs: this.#textMs });
  }
}
