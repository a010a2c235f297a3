// What follows a fault that a session reports. The broadcast always goes on, and no provider is ever switched.
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import type { LiveTranslationSession } from '../live-translation-session.ts';
import type { RecoverableFaultKind } from '../session-ports.ts';
import type { ControlContext } from './control-ports.ts';

/**
 * Without a `recoveryMode` the fault is treated as `retry`.
 */
interface RecoverableFault {
  readonly kind: RecoverableFaultKind;
  readonly providerErrorCode: string | null;
  readonly recoveryMode?: 'retry' | 'pause';
}

const FAULT_TEXTS: Record<RecoverableFaultKind, string> = {
  provider: '翻译连接暂时异常，直播继续；程序正在后台恢复，最多暂存 120 秒音频并按顺序补发。',
  'translation-safety': '当前句关联异常，已记录并跳过该异常片段；后续句和直播继续。',
  'device-or-input': '麦克风输入暂时异常，直播继续；程序会在后台观察恢复，不要求重启直播。',
};

const providerRecoveryFailedMessage = (provider: ProviderId) =>
  `${providerDisplayName(provider)}当前接口未能恢复：平台直播继续，仅翻译暂停。请停止本场翻译，在设置中手动选择另一接口后重新开始。`;

/** The message may quote the provider, so it is only measured. */
export function reportRecoverableFault(
  ctx: ControlContext,
  session: LiveTranslationSession,
  message: string,
  { kind, providerErrorCode, recoveryMode = 'retry' }: RecoverableFault,
): void {
  // The fault is recorded in every case, but the status changes only while the broadcast runs, so
  // a late fault cannot put the display back to running.
  const { workbench, messages } = ctx;
  const retries = recoveryMode === 'retry';
  const text = kind === 'provider' && !retries ? LIVE_NOTICES.retriesExhausted : FAULT_TEXTS[kind];
  const detail = { kind, providerErrorCode, originalMessageLength: message.length, recoveryMode };
  ctx.events().record('runtime.recoverable_fault', detail);
  // First the texts, then the action: the countdown of the reconnect is what should stay.
  if (ctx.state.live.liveRunning) {
    workbench.setRuntimeState('running', '直播继续 · 后台恢复中');
    workbench.showSessionStatus('直播继续，同传后台恢复中', text);
  }
  messages.showWorkbenchMessage(text, kind === 'provider' && retries ? 'normal' : 'error');
  // A microphone fault ends here: the provider's generation and its queues are not sealed, and no
  // new connection is asked for.
  if (kind === 'device-or-input') return void session.beginMicrophoneInputRecovery();
  // Sealing comes before the reconnect and happens in `pause` mode too. When it returns false, no
  // recovery is started from here.
  const sealed = session.sealFaultedProviderGenerationAndQueues(kind);
  if (sealed && retries) void session.recoverTranslationConnection();
}

export function pauseTranslationAfterProviderFailure(
  ctx: ControlContext,
  session: LiveTranslationSession,
  provider: ProviderId,
  failure: { readonly failureKind: string; readonly occurrenceCount: number },
): void {
  // A session that was ready at some time gets another recovery instead of a pause, and nothing is
  // recorded here. The pause is only for one that never was. It is also skipped when translation
  // is paused already, a stop has been requested or no settings are active.
  const { workbench } = ctx;
  const { live } = ctx.state;
  if (session.hasTranslationBeenReady) return void session.recoverTranslationConnection();
  if (live.translationPaused || live.liveStopRequested || !live.activeSessionSettings) return;
  // Automatic recovery is halted before the fault is reported. The `pause` mode below then seals
  // the session without starting a reconnect.
  session.pauseAutomaticTranslationRecovery();
  ctx.events().record('provider.runtime_failure_decision', { activeProvider: provider, ...failure });
  const fault = { kind: 'provider', providerErrorCode: null, recoveryMode: 'pause' } as const;
  // This message is only measured for the record; the line on the screen shows `retriesExhausted`.
  reportRecoverableFault(ctx, session, providerRecoveryFailedMessage(provider), fault);
  // Must follow the report, which has just written that recovery is going on in the background. In
  // the other order, that text would stay on the screen during the pause.
  workbench.setRuntimeState('running', '直播继续 · 翻译暂停');
  workbench.showSessionStatus(
    '平台直播继续，翻译暂时暂停',
    '当前接口有限重连已耗尽；软件不会自动切换。请停止翻译并在设置中手动选择另一接口。',
  );
  workbench.showServiceStatus('providerPolicyStatus', '接口故障，请手动更换。');
  ctx.events().record('provider.translation_paused_after_reconnect_exhausted', failure);
}
