// Plays the speech that comes with the translation, counts what becomes of it, and falls back to subtitles when it fails.
import { base64ToBytes } from '../../../../src/shared/base64.ts';
import { wholeSamples } from '../../../../src/shared/providers/whole-samples.ts';
import { isOneOf } from '../../../../src/shared/values.ts';
import { IntegratedSentencePlayer } from '../../../audio/integrated/integrated-sentence-player.ts';
import type {
  DropReason,
  IntegratedAudioDrop,
  IntegratedPlayerCallbacks,
  SentenceReference,
} from '../../../audio/integrated/player-options.ts';
import { providerDisplayName } from '../../../messages/provider-name.ts';
import { failureNotice } from '../../../messages/user-message.ts';
import type { ProviderLink } from '../../connection/provider-link.ts';
import type { FirstLatencies } from '../../diagnostics/first-latencies.ts';
import type { TranslationProgress } from '../../diagnostics/translation-progress.ts';
import type { EchoGuard } from '../../input/echo-guard.ts';
import type { SessionContext } from '../../session-context.ts';
import { providerVoicePolicy } from '../../session-policy.ts';
import type { AudioOutput } from '../audio-output.ts';
import type { SubtitleOutput } from '../subtitle-output.ts';

/** After each of these the voice can no longer be trusted to belong to its subtitle. */
const DEGRADE_REASONS: readonly DropReason[] = [
  'overlapping-sentence-start',
  'missing-translation-text',
  'webaudio-schedule-failed',
  'orphan-audio-packet',
  'orphan-sentence-done',
  'provider-done-timeout',
  'provider-done-without-audio',
  'sentence-plan-capacity',
  'cross-unit-text-update',
  'text-update-after-playback-start',
  'invalid-text-update',
  'subtitle-publish-failed',
];

interface Neighbours {
  readonly ctx: SessionContext;
  readonly echo: EchoGuard;
  readonly latencies: FirstLatencies;
  readonly link: ProviderLink;
  readonly output: AudioOutput;
  readonly progress: TranslationProgress;
  readonly subtitles: SubtitleOutput;
}

export class ProviderVoice {
  readonly #parts: Neighbours;
  /**
   * Null until createPlayer has found both a provider voice and an audio graph, and null again
   * after stop. The getters read it with optional chaining, so without a player they answer false.
   */
  #player: IntegratedSentencePlayer | null = null;
  /** Why a degrade is due; it happens when the sentence being heard has ended. */
  #degradeReason: string | null = null;
  /**
   * Set once the change to subtitles has been announced, so that it is announced once. Only
   * replaceSpentPlayer clears it.
   */
  #degraded = false;
  /** The sentence whose packets arrive, and what puts their samples together. */
  #arriving = { key: '', wholeOf: wholeSamples() };
  /**
   * Counts drops by reason, one for each call of recordDrop. A single drop of 5 chunks adds 1 here
   * but 5 to integratedAudioChunksDropped, so the two totals need not agree.
   */
  readonly #dropReasons: Record<string, number> = {};
  /**
   * These totals belong to the session's voice, not to one player: replaceSpentPlayer leaves them
   * as they are, and the next player goes on adding to them.
   */
  readonly #counts = {
    integratedAudioChunksReceived: 0,
    integratedAudioBytesReceived: 0,
    integratedAudioSamplesDecoded: 0,
    integratedAudioChunksScheduled: 0,
    integratedAudioDurationMsScheduled: 0,
    integratedAudioNodesEnded: 0,
    integratedAudioNodesCancelled: 0,
    integratedAudioChunksDropped: 0,
    integratedAudioSentenceDoneEvents: 0,
  };

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  get player(): IntegratedSentencePlayer | null {
    return this.#player;
  }

  /** A sentence has begun whose end the provider has not sent yet. */
  get receiving(): boolean {
    // A sentence whose sound is being ignored still counts as open, because its end is still to
    // come from the provider.
    const snapshot = this.#player?.snapshot();
    return Boolean(snapshot?.receivingItemId || snapshot?.ignoredSentenceOpen);
  }

  /** The player has failed, and nothing more is heard of it. */
  get spent(): boolean {
    // The request alone is not enough. While an item is active the last sentence can still be
    // heard, and replacing the player then would cut it off.
    const snapshot = this.#player?.snapshot();
    return Boolean(snapshot?.subtitleOnlyRequested && !snapshot.activeItemId);
  }

  /**
   * True from the moment a reason is noted, thus before the status has been shown and while the
   * current sentence may still be playing.
   */
  get degraded(): boolean {
    return this.#degraded || this.#degradeReason !== null;
  }

  /**
   * Both levels are copied, so a caller holds the figures of this moment and cannot change the
   * live ones.
   */
  get counters() {
    return { ...this.#counts, integratedAudioDropReasons: { ...this.#dropReasons } };
  }

  /**
   * The audio graph must exist before this is called; otherwise it returns without a player, and
   * arriving packets are counted as drops.
   */
  createPlayer(): void {
    const { ctx, output } = this.#parts;
    if (!ctx.usesProviderVoice || !output.stages) return;
    // The policy is spread first, so a value named below it wins over one of the same name in the
    // policy.
    this.#player = new IntegratedSentencePlayer(this.#callbacks(), {
      ...providerVoicePolicy,
      audioContext: output.stages.graph,
      audioDestination: output.stages.playbackGain,
      subtitleOnlyQueuedAudioMs: ctx.settings.subtitleOnlyQueuedAudioMs,
      streamingAudio: ctx.provider === 'qwen',
      now: ctx.now,
      timers: ctx.timers,
    });
  }

  /** For a new connection. A spent player would otherwise stay silent for the rest of the session. */
  replaceSpentPlayer(): void {
    // A player that is still healthy, or still finishing its last sentence, is kept across the new
    // connection.
    if (!this.spent) return;
    // The stop comes before the two fields are reset. A drop reported during the stop may set a
    // reason again, and that must not pass to the new player.
    this.#player?.stop('session-handoff');
    this.#degradeReason = null;
    this.#degraded = false;
    this.createPlayer();
  }

  /**
   * Packets that arrive after this are still counted, and then dropped as
   * 'audio-context-unavailable'.
   */
  stop(): void {
    this.#player?.stop('session-stop');
    this.#player = null;
  }

  /**
   * The reason is stored before the player is asked. If the player reports at once that it is
   * ready, #activateSubtitleOnly would find no reason and do nothing.
   */
  requestSubtitleOnly(reason: string): void {
    this.#degradeReason = reason;
    this.#player?.requestSubtitleOnly(reason);
  }

  /**
   * Counts and records a packet first, whatever becomes of it, and then either passes it to the
   * player or records one drop. Received chunks therefore include the dropped ones.
   */
  acceptIntegratedAudio(base64: string, unitId = ''): void {
    const { ctx, latencies, link } = this.#parts;
    // A lost connection may leave half a sample behind, which would turn the repeated sentence into noise.
    const key = `${link.generation}:${unitId}`;
    // Under an unchanged key the same assembler goes on, so a sample split between two packets can
    // be joined. Going from '3:a' to '4:a' starts afresh although the unit is the same. Packets
    // without a unit id share one key per connection.
    if (key !== this.#arriving.key) this.#arriving = { key, wholeOf: wholeSamples() };
    const samples = this.#decode(base64);
    const decodedSamples = samples?.length ?? 0;
    this.#counts.integratedAudioChunksReceived++;
    // Derived from the 16-bit samples and not from the payload: 2400 samples count as 4800 bytes,
    // and a packet that cannot be decoded adds 0.
    this.#counts.integratedAudioBytesReceived += 2 * decodedSamples;
    this.#counts.integratedAudioSamplesDecoded += decodedSamples;
    const detail = { chunkBytes: 2 * decodedSamples, decodedSamples, decodeSucceeded: samples !== null };
    ctx.events.record('provider.integrated_audio_received', detail);
    latencies.noteProviderVoicePacket();

    // The packet does not carry its rate. It is read for each packet from the current status of
    // the provider.
    const sampleRate = ctx.window.facts().directStatuses[ctx.provider].audioSampleRate;
    // Decoding is checked first because the later branches need the samples. The rate check is a
    // negated range, so that a missing rate or NaN fails it too; two plain comparisons for "too
    // low" and "too high" would let both through.
    if (!samples) this.recordDrop('decode-failed');
    else if (!(sampleRate >= 8000 && sampleRate <= 96_000)) this.recordDrop('invalid-sample-rate', decodedSamples);
    else if (this.#player) this.#player.pushPcm(samples, sampleRate);
    else this.recordDrop('audio-context-unavailable', decodedSamples);
  }

  /**
   * Also called from outside the player's reports: for a packet that never reached it. The
   * defaults describe one chunk of unknown length.
   */
  recordDrop(reason: string, decodedSamples = 0, chunkCount = 1): void {
    this.#counts.integratedAudioChunksDropped += chunkCount;
    this.#dropReasons[reason] = (this.#dropReasons[reason] ?? 0) + 1;
    this.#parts.ctx.events.record('provider.integrated_audio_dropped', { reason, decodedSamples, chunkCount });
  }

  #decode(base64: string): Int16Array | null {
    try {
      // The view starts at byte 0 of the buffer, so wholeOf has to return bytes that begin there.
      // 4800 bytes give 2400 samples. An exception from either step becomes null, which the caller
      // records as 'decode-failed'.
      const { buffer, length } = this.#arriving.wholeOf(base64ToBytes(base64));
      return new Int16Array(buffer, 0, length / 2);
    } catch {
      return null;
    }
  }

  /**
   * Each player gets its own set of callbacks, but all sets write to the same counters and the
   * same degrade reason.
   */
  #callbacks(): IntegratedPlayerCallbacks {
    const { ctx, echo, latencies, progress, subtitles } = this.#parts;
    const { events, now } = ctx;
    const counts = this.#counts;
    // Follows from the provider alone and is not measured for each chunk.
    const subtitleActivatedBeforeAudio = ctx.provider !== 'qwen';
    return {
      // Nothing is published here: with this voice the overlay shows the rolling captions.
      onSubtitle: (item) => subtitles.notePlaying(item?.id ?? ''),
      onBeforeAudioSchedule: (samples, sampleRate) => echo.rememberPlaybackForLoopback(samples, sampleRate),
      // The item id and generation are taken out of the record, and a unit reference stands in
      // their place. The durations come from sample counts: 24000 samples in and 20000 out at
      // 24000 Hz are 1000 ms and about 833 ms.
      onTimeStretch: ({ itemId, generation, ...stretch }) => {
        subtitles.metrics.stretch(stretch.requestedRate);
        events.record('provider.native_time_stretch', {
          ...stretch,
          unitReference: this.#referenceOf({ itemId, generation }),
          inputAudioMs: (1000 * stretch.inputSamples) / stretch.sampleRate,
          outputAudioMs: (1000 * stretch.outputSamples) / stretch.sampleRate,
        });
      },
      onAudioScheduled: ({ itemId, generation, ...chunk }) => {
        progress.observeScheduled(chunk);
        counts.integratedAudioChunksScheduled++;
        counts.integratedAudioDurationMsScheduled += chunk.scheduledDurationMs;
        // A plan, not an observation. At 10000 ms with a delay of 250 and a duration of 400, the
        // chunk is due from 10250 to 10650. The real end is recorded by onNodeEnded.
        const audioPlannedStartAtMs = now() + chunk.scheduledDelayMs;
        events.record('provider.integrated_audio_scheduled', {
          ...chunk,
          itemIdPresent: itemId !== '',
          unitReference: this.#referenceOf({ itemId, generation }),
          audioPlannedStartAtMs,
          audioPlannedEndAtMs: audioPlannedStartAtMs + chunk.scheduledDurationMs,
          subtitleActivatedBeforeAudio,
        });
      },
      onFirstAudioScheduled: (first) => latencies.noteAudioScheduled(first),
      onNodeEnded: ({ scheduledDurationMs, ...sentence }) => {
        progress.observePlayed();
        counts.integratedAudioNodesEnded++;
        const unitReference = this.#referenceOf(sentence);
        events.record('provider.integrated_audio_node_ended', {
          scheduledDurationMs,
          unitReference,
          audioEndedAtMs: now(),
        });
      },
      // Unlike onNodeEnded this does not tell the progress that something was played, since the
      // chunk was not heard to its end.
      onNodeCancelled: ({ remainingDurationMs, reason }) => {
        counts.integratedAudioNodesCancelled++;
        events.record('provider.integrated_audio_node_cancelled', { remainingDurationMs, reason });
      },
      onDrop: (drop) => this.#onDrop(drop),
      onSentenceDone: ({ itemId, ...outcome }) => {
        const { responseDone, playable, naturalPlaybackCompleted } = outcome;
        // Only a sentence that the provider finished, that could be played and that was heard to
        // its end is counted. The event below is recorded for the others as well.
        if (responseDone && playable && naturalPlaybackCompleted) counts.integratedAudioSentenceDoneEvents++;
        const detail = { ...outcome, itemIdPresent: itemId !== '', providerBoundaryObserved: responseDone };
        events.record('provider.integrated_audio_sentence_done', detail);
      },
      onSubtitleOnlyReady: () => this.#activateSubtitleOnly(),
      // Only shows the message. The change to subtitles depends on a degrade reason, which comes
      // from #onDrop or requestSubtitleOnly.
      onError: (message) =>
        ctx.window.showWorkbenchMessage(failureNotice(`${message}；实时文字仍会继续显示。`), 'error'),
    };
  }

  /**
   * A sentence keeps the generation it came with, because it may be played after a reconnect. The
   * link's present one is used only when none is given.
   */
  #referenceOf({ itemId, generation = this.#parts.link.generation }: SentenceReference): string {
    return this.#parts.subtitles.metrics.reference(itemId, generation).unitReference;
  }

  #onDrop({ reason, decodedSamples, chunkCount, itemId, generation }: IntegratedAudioDrop): void {
    const { ctx, subtitles } = this.#parts;
    this.recordDrop(reason, decodedSamples, chunkCount);
    // Only notes that a degrade is due; the sound goes on until the player calls
    // onSubtitleOnlyReady. A later reason replaces an earlier one.
    if (isOneOf(reason, DEGRADE_REASONS)) this.#degradeReason = reason;
    // Skipping a sentence because of backlog is no reason to degrade. It is reported as a skipped
    // unit, which needs an item id to refer to.
    if (!itemId || reason !== 'severe-backlog-future-sentence') return;
    subtitles.metrics.skip(chunkCount);
    ctx.events.record('provider.native_unit_skipped', {
      unitReference: this.#referenceOf({ itemId, generation }),
      chunkCount,
    });
  }

  #activateSubtitleOnly(): void {
    const { ctx, subtitles } = this.#parts;
    const reason = this.#degradeReason;
    // Does nothing the second time, or when the player is ready without a noted reason.
    if (this.#degraded || reason === null) return;
    this.#degraded = true;
    ctx.window.showSessionStatus(
      '已安全降级为仅字幕',
      `${providerDisplayName(ctx.provider)}一体式译音发生积压或句界异常；已在当前句自然播完后停止后续声音。`,
    );
    subtitles.republish();
    ctx.events.record('volcengine.queue.degraded_to_subtitles', { reason });
  }
}
