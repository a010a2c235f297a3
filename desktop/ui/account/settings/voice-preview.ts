// The voice preview: a stored sample of the provider's own voice, or one sentence that a separate voice speaks.
import { unlessAborted, withDeadline } from '../../../src/shared/async.ts';
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import { TTS_SAMPLE_RATE } from '../../../src/shared/providers/realtime-events.ts';
import { SplitTtsPlayer } from '../../audio/split-tts/split-tts-player.ts';
import { LatestLifetime } from '../../dom/lifetime.ts';
import { errorText, readStringField } from '../../messages/user-message.ts';
import { ttsStreamUrl } from '../../session/routes/session-addresses.ts';
import { presenterInstructions, ttsLanguageName } from '../../session/routes/voice-choice.ts';
import { writeMessage, type MessageTone } from '../../state/message-line.ts';
import { playOnOutput } from '../devices/play-on-output.ts';
import type { ChosenService } from '../service/service-readers.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';
import { previewSentences } from './preview-sentences.ts';

const IDLE_TEXT = '试听不会开始直播。';
const PLAYING_TEXT = '正在播放试听…';
const FAILURE_TEXT = '试听没有完成，请检查翻译服务和声音输出后重试。';
/** For the device and the service together, and then for the playback. */
const TIMEOUT_MS = 15_000;

/** One preview, with what it has proved so far. */
interface Attempt {
  /**
   * Collected once at the start, so edits made in the form during a preview do not change it.
   */
  readonly settings: Settings;
  /**
   * Aborted when the preview is stopped or has finished; later steps check it before they write to
   * the status line.
   */
  readonly signal: AbortSignal;
  /**
   * Set by the first audio of a separate voice. A stored sample leaves it false, and the event
   * record then says so.
   */
  actualProviderCall: boolean;
  /**
   * For a separate voice, set when its first audio is scheduled; for a stored sample, only after
   * `playOnOutput` has resolved.
   */
  playbackScheduled: boolean;
}

export function createVoicePreview(
  { host, elements, state }: Pick<SettingsPanelPorts, 'host' | 'elements' | 'state'>,
  readers: ChosenService,
  collectSettings: () => Settings,
) {
  const previews = new LatestLifetime();
  // The signal of the latest separate-voice preview. It is not reset to null afterwards: its
  // `aborted` flag tells whether that preview still runs.
  let synthesis: AbortSignal | null = null;

  const show = (text: string, tone?: MessageTone) => writeMessage(elements.voicePreviewStatus, text, tone);

  function stopVoicePreview(text = IDLE_TEXT): void {
    previews.end();
    show(text);
  }

  async function playSample(attempt: Attempt, voice: string): Promise<void> {
    const { settings, signal } = attempt;
    const bytes = await unlessAborted(() => host.nativeVoiceSample(voice), signal);
    show(PLAYING_TEXT);
    // `decodeAudioData` detaches the buffer it is given and reads it from the start, so the bytes
    // are first copied into an array with a buffer of its own.
    const decode = (graph: AudioContext) => graph.decodeAudioData(Uint8Array.from(bytes).buffer);
    await playOnOutput(settings.outputDeviceId, decode, { signal, volume: settings.translatedVolume });
    attempt.playbackScheduled = true;
  }

  async function synthesize(attempt: Attempt, provider: ProviderId, voice: string): Promise<void> {
    const { settings, signal } = attempt;
    // The assertion holds because `runVoicePreview` returns early without a reply, and nothing is
    // awaited between that check and this line.
    const { directGateway: gateway, styleCatalog } = state.startup.bootstrapReply!;
    const connection = readers.resolvedApiConnections().voice;
    const url = new URL(ttsStreamUrl(settings, connection, { gateway, hostedSession: null }));
    // For Volcengine the gateway ignores the session's voice, and uses the saved one unless the address names another.
    if (provider === 'volcengine' && settings.connectionMode === 'direct') url.searchParams.set('preview_voice', voice);
    // Begins as the general text and is overwritten by `onError`. The deadline and the final check
    // read it only when they fail, so the seller sees the player's last message if there was one.
    let failure = FAILURE_TEXT;
    const player = new SplitTtsPlayer(
      {
        onSubtitle() {},
        onStatus(status) {
          if (status === 'synthesizing' && !signal.aborted && !attempt.playbackScheduled) show('正在生成试听…');
        },
        onFirstAudio: () => void (attempt.actualProviderCall = true),
        onFirstWebAudioScheduled() {
          attempt.playbackScheduled = true;
          if (!signal.aborted) show(PLAYING_TEXT);
        },
        onError: (message) => void (failure = message),
      },
      {
        voice,
        languageType: ttsLanguageName(provider, settings.targetLanguage),
        speechRate: settings.speechRate,
        sampleRate: TTS_SAMPLE_RATE,
        maxPendingItems: 1,
        maxCuesPerBatch: 1,
        outputDeviceId: settings.outputDeviceId,
        volume: settings.translatedVolume,
        instructions: presenterInstructions(provider, settings, styleCatalog),
        optimizeInstructions: false,
      },
    );
    // Set before connecting, so that a second press during the connection already counts as a
    // stop.
    synthesis = signal;
    try {
      const timeoutError = () => new Error(failure);
      // The deadline covers the connection alone. Playback then gets its own 15 seconds, so a slow
      // preview may take up to about 30 seconds before it fails.
      await withDeadline(() => player.connect(url.href), { timeoutMs: TIMEOUT_MS, signal, timeoutError });
      player.enqueue(previewSentences.get(settings.targetLanguage) ?? '');
      const idle = await unlessAborted(() => player.waitForPlaybackIdle(TIMEOUT_MS), signal);
      // Being idle is no proof of sound: a player that received nothing is idle too. Success
      // therefore also needs audio from the provider and audio that was scheduled.
      if (!idle || !attempt.actualProviderCall || !attempt.playbackScheduled) throw new Error(failure);
    } finally {
      // Runs after success, failure, timeout and abort alike, so no outcome leaves the player
      // running.
      player.stop();
    }
  }

  // Ends the attempt and returns the failure text, or an empty string for a success or a stopped
  // preview. Taking `settings` and `signal` out leaves just the two flags in `proved`, which go
  // into the event record.
  function finish(
    { settings, signal, ...proved }: Attempt,
    provider: ProviderId,
    failure?: { error: unknown },
  ): string {
    // A preview that was stopped or replaced must not write over the status text of whatever ended
    // it, and it leaves no record. The check comes before `previews.end()`, since afterwards it
    // could not tell a stop from a normal finish.
    if (signal.aborted) return '';
    previews.end();
    const failureText = failure ? errorText(failure.error, FAILURE_TEXT) : '';
    // Not the tone "error": its second lookup would replace the fallback by the generic text.
    show(failureText || '试听完成。', failureText ? 'warning' : 'success');
    // Carries the length of the error message, not its text. Without a failure the spread adds
    // nothing, so a passed preview has no `errorLength`.
    const detail = {
      provider,
      targetLanguage: settings.targetLanguage,
      outcome: failure ? 'failed' : 'passed',
      ...proved,
      ...(failure && { errorLength: readStringField(failure.error, 'message').length }),
      rawTextPersisted: false,
    };
    // The log is no concern of the seller's: a lost record changes nothing about the preview.
    host.recordEvent('settings.voice_preview_completed', detail).catch(() => {});
    return failureText;
  }

  // One button starts and stops: while a separate voice is being previewed, a second call ends it
  // and returns an empty string. A stored sample has no such check, so a second call starts a new
  // attempt.
  async function runVoicePreview(voiceId?: string): Promise<string> {
    if (state.live.stoppable || !state.startup.bootstrapReply) return '';
    if (synthesis?.aborted === false) {
      stopVoicePreview('试听已停止。');
      return '';
    }
    // Collected before the lifetime is renewed, so if the form throws here, no new attempt has
    // begun.
    const settings = collectSettings();
    const attempt = { settings, signal: previews.renew(), actualProviderCall: false, playbackScheduled: false };
    const separate = readers.separateVoiceProvider();
    show('正在准备试听…');
    const played = separate
      ? synthesize(attempt, separate, voiceId ?? elements.voice.value)
      : playSample(attempt, voiceId ?? settings.nativeVoice);
    // The rejection is wrapped in an object, so that even an undefined error is told apart from
    // success. `finish` then handles both outcomes in one place.
    const failure = await played.then(
      () => undefined,
      (error: unknown) => ({ error }),
    );
    // Without a separate voice the sample is the native voice of Qwen, hence the provider in the
    // record.
    return finish(attempt, separate ?? 'qwen', failure);
  }

  return { runVoicePreview, stopVoicePreview };
}
