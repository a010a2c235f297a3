// Starts a session: the audio graph, the microphone, the connections, and the texts that say how it went.
import { warmUpCuePlanner } from '../../audio/cues/cue-planner.ts';
import { recordAiConfigurationFingerprint } from '../diagnostics/ai-configuration-fingerprint.ts';
import { ProviderHandshakeFailure } from '../provider-events/handshake-failure.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionParts } from '../session-parts.ts';
import { hasOpening, playServerOpening, prepareSeparateVoice } from './opening-prompts.ts';
import { runStartSequence } from './start-sequence.ts';

/** "recovering": the first handshake failed, and the session runs while it reconnects. */
export type StartOutcome = 'ready' | 'recovering';

type Starters = Pick<
  SessionParts,
  | 'connector'
  | 'ctx'
  | 'ending'
  | 'health'
  | 'microphone'
  | 'output'
  | 'progress'
  | 'providerVoice'
  | 'readiness'
  | 'recovery'
  | 'separateVoice'
  | 'subtitles'
  | 'upload'
>;

/**
 * A stop may come during any of the awaits, so `assertStartAllowed` is asked again after them,
 * before the next resource is opened.
 */
export async function startSession(parts: Starters): Promise<StartOutcome> {
  const { ctx, ending, health, output, progress, providerVoice, readiness } = parts;
  ending.assertStartAllowed();
  // Refused before the upload, the network watch and the progress are started, so this error
  // leaves none of them running.
  if (ctx.usesProviderVoice && !ctx.qwenOwnVoice)
    throw new Error('当前厂商缺少已通过真实检查的独立发声链路，无法保证声音与同句字幕严格对应，已阻止本软件翻译启动');
  parts.upload.start();
  parts.recovery.watchNetwork();
  progress.start();
  // The frame by which the seller finds the empty subtitle window would else stay before the viewers until the first words.
  parts.subtitles.clearOverlay();

  await recordAiConfigurationFingerprint(ctx);
  ending.assertStartAllowed();
  if (ctx.splitTtsEnabled) warmUpCuePlanner();
  // Must come before `playServerOpening`, which plays into `output.stages` and throws if a due
  // opening finds none.
  await output.prepare();
  ending.assertStartAllowed();
  providerVoice.createPlayer();
  // Returns at once unless Qwen's own voice is used and a server opening is due. Openings for the
  // separate voice are handled in `prepareSeparateVoice`.
  await playServerOpening(parts);
  const outcome = await openMicrophoneAndConnect(parts);

  showStarted(ctx, outcome, parts.separateVoice.unavailable);
  // Comes after `showStarted` because it may replace the runtime state just written: if the
  // separate voice is not ready yet, “真实同传中” becomes “译音连接准备中”.
  readiness.render();
  // Runs for a "recovering" start as well, but not for a session that passes on the original sound
  // alone.
  if (ctx.translates) health.startSampling();
  return outcome;
}

async function openMicrophoneAndConnect(parts: Starters): Promise<StartOutcome> {
  const { ctx, connector, ending, microphone, readiness, recovery } = parts;
  let voicePrepared: Promise<void> | undefined;
  // Both start steps may ask for the voice. The first call stores its promise and the second gets
  // the same one, so the voice connects once and the opening is spoken once, and a failure reaches
  // both.
  const prepareVoice = () => (voicePrepared ??= prepareSeparateVoice(parts));
  async function connectProvider(): Promise<void> {
    // The provider must not hear the opening.
    if (ctx.splitTtsEnabled && hasOpening(ctx)) await prepareVoice();
    // With an opening this line waits until it has been played, and is never reached if that
    // failed. Without one, the provider and the voice connect side by side.
    await connector.connect();
  }

  try {
    await runStartSequence({
      startLocalPreflight: () => microphone.start(),
      connectProvider: ctx.translates ? connectProvider : undefined,
      connectIndependentTts: ctx.splitTtsEnabled ? prepareVoice : undefined,
      markReady: () => readiness.render(),
      assertCanContinue: () => ending.assertStartAllowed(),
    });
    return 'ready';
  } catch (error) {
    // A stop makes whatever it interrupts fail; that is a cancelled start, not a failed one.
    ending.assertStartAllowed();
    // Only a failed handshake with the provider is left to recovery. Other errors, such as a
    // microphone that does not open or an opening that was not played, end the start.
    // `runStartSequence` raises the provider's failure before the voice's, so if both fail, the
    // provider's decides.
    if (!(error instanceof ProviderHandshakeFailure)) throw error;
    const { reason, providerErrorCode } = error;
    ctx.events.record('provider.initial_handshake_recovering', { reason, providerErrorCode });
    recovery.sealAndRecover();
    return 'recovering';
  }
}

function showStarted(ctx: SessionContext, outcome: StartOutcome, voiceUnavailable: boolean): void {
  const { window, settings } = ctx;
  // Without translation there is no connection to report on, so the outcome and the voice are not
  // looked at.
  if (!ctx.translates) {
    const routing = settings.liveMixEnabled ? '原声正送入所选直播混音设备' : '仅保留本机收音状态';
    window.showSessionStatus('仅原声安全状态', `未调用翻译接口 · ${routing}`);
    return window.setRuntimeState('running', '仅原声');
  }
  const running = voiceUnavailable ? '真实会话运行中（译音暂不可用）' : '真实会话运行中';
  const recovering = outcome === 'recovering';
  window.showSessionStatus(
    recovering ? '软件保持运行，翻译接口后台重连中' : running,
    sessionDetail(ctx, voiceUnavailable),
  );
  window.setRuntimeState('running', recovering ? '直播继续 · 翻译重连中' : '真实同传中');
}

function sessionDetail(ctx: SessionContext, voiceUnavailable: boolean): string {
  const { settings, splitTtsEnabled } = ctx;
  const { presenterStyles } = ctx.window.facts().bootstrapReply.styleCatalog;
  // A style id that the catalogue does not list is shown as “自然型” instead of failing the start.
  const styleLabel = presenterStyles.find(({ id }) => id === settings.presenterStyle)?.label ?? '自然型';
  const separateVoice = voiceUnavailable ? '字幕继续，译音暂不可用' : '翻译与发声双连接已预热';
  return [
    ctx.providerLabel,
    settings.targetLanguage.toUpperCase(),
    ctx.provider === 'qwen' && !splitTtsEnabled ? '模型原生声音' : styleLabel,
    '实时译文直出',
    splitTtsEnabled ? separateVoice : '厂商一体式译音',
    settings.liveMixEnabled ? '原声＋译音直播混音' : '本机译音',
    `记忆 ${ctx.memoryContext.appliedCount} 条`,
  ].join(' · ');
}
