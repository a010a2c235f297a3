// What the workbench says when the provider's connection fails. The shell shows the reconnect from the session's state.
// The broadcast always goes on, and no provider is ever switched.
import { QUEUE_CAPACITY_MS } from '../../audio/upload/audio-queue.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import type { SessionContext } from '../session-context.ts';

const RECOVERING = `翻译连接暂时异常，直播继续；程序正在后台恢复，最多暂存 ${QUEUE_CAPACITY_MS / 1000} 秒音频并按顺序补发。`;

/** The message may quote the provider, so it is only measured. */
export interface ReportedFault {
  readonly message: string;
  readonly providerErrorCode: string | null;
}

/** For whoever notices that the connection cannot go on. A fault without a report shows only as the reconnect. */
export type OnConnectionFault = (reported?: ReportedFault) => void;

function recordFault({ events }: SessionContext, fault: ReportedFault, recoveryMode: 'retry' | 'pause'): void {
  const { message, providerErrorCode } = fault;
  events.record('runtime.recoverable_fault', {
    providerErrorCode,
    originalMessageLength: message.length,
    recoveryMode,
  });
}

export function tellFault(ctx: SessionContext, fault: ReportedFault): void {
  const { window } = ctx;
  recordFault(ctx, fault, 'retry');
  if (window.facts().liveRunning) {
    window.setRuntimeState('running', '直播继续 · 后台恢复中');
    window.showSessionStatus('直播继续，同传后台恢复中', RECOVERING);
  }
  window.showWorkbenchMessage(RECOVERING, 'normal');
}

/** The provider has never answered, and is not asked again. */
export function tellGivenUp(ctx: SessionContext, occurrenceCount: number): void {
  const { events, provider: activeProvider, window } = ctx;
  events.record('provider.runtime_failure_decision', { activeProvider, occurrenceCount });
  recordFault(ctx, { message: LIVE_NOTICES.retriesExhausted.running, providerErrorCode: null }, 'pause');
  window.showWorkbenchMessage(LIVE_NOTICES.retriesExhausted, 'error');
  window.setRuntimeState('running', '直播继续 · 翻译暂停');
  window.showSessionStatus(
    '平台直播继续，翻译暂时暂停',
    '当前接口有限重连已耗尽；软件不会自动切换。请停止翻译并在设置中手动选择另一接口。',
  );
  window.showServiceStatus('providerPolicyStatus', '接口故障，请手动更换。');
  events.record('provider.translation_paused_after_reconnect_exhausted', { occurrenceCount });
}
