// The texts and states of the live screen.
import type { DirectWalletStatus } from '../../../../src/shared/membership/membership-platform-types.ts';
import { formatBeans } from '../../../account/payment/bean-format.ts';
import { LIVE_FAULTS, needsSubtitles, type Fault } from '../../../messages/live-notices.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { audienceLag, SLOW_DOWN_FROM_MS, type AudienceLag } from '../../../session/audience-lag.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { choiceLabel, formatClock } from '../../widgets/formatters.ts';

const RESTORED_NOTICE_MS = 5000;
/** Only a busy computer lets the microphone's sound wait so long. The line then looks slow, too, and is not to blame. */
const BUSY_FROM_MS = 2000;
/** A sound line takes the microphone's sound at once. */
const SLOW_LINE_FROM_MS = 1000;

/** What the screen remembers of the connection from one update to the next. */
export interface Recovery {
  readonly reconnecting: boolean;
  readonly restoredUntil: number;
}

export const NEVER_INTERRUPTED: Recovery = { reconnecting: false, restoredUntil: 0 };

const AUDIENCE_TEXTS: Readonly<Record<AudienceLag['level'], (seconds: number) => string>> = {
  'caught-up': () => SHELL_TEXT.audienceCaughtUp,
  behind: SHELL_TEXT.audienceBehind,
  'slow-down': SHELL_TEXT.audienceSlowDown,
};

interface FaultView {
  readonly missed: string;
  readonly translates: boolean;
  readonly hearsVoice: boolean;
}

/** By what a fault leaves the viewers. */
const FAULT_VIEWS: Readonly<Record<Fault['viewersGet'], FaultView>> = {
  nothing: { missed: SHELL_TEXT.audienceGetsNothing, translates: false, hearsVoice: false },
  subtitles: { missed: SHELL_TEXT.audienceHearsNothing, translates: true, hearsVoice: false },
};
const NO_FAULT: FaultView = { missed: '', translates: true, hearsVoice: true };
const viewOf = (fault: ShellSnapshot['fault']) => (fault ? FAULT_VIEWS[LIVE_FAULTS[fault].viewersGet] : NO_FAULT);

export function nextRecovery(previous: Recovery, { phase, connection, fault }: ShellSnapshot, now: number): Recovery {
  const reconnecting = phase === 'live' && connection.reconnecting;
  const restored = previous.reconnecting && !reconnecting && phase === 'live' && viewOf(fault).hearsVoice;
  return { reconnecting, restoredUntil: restored ? now + RESTORED_NOTICE_MS : previous.restoredUntil };
}

/** With nothing waiting here, the provider may be as much to blame as the line. */
function slownessOf({ unsentMs, soundDelayMs }: ShellSnapshot['connection']) {
  if (soundDelayMs >= BUSY_FROM_MS) return SHELL_TEXT.slowComputer;
  return unsentMs >= SLOW_LINE_FROM_MS ? SHELL_TEXT.slowUpload : SHELL_TEXT.slowTranslation;
}

/** How far the viewers are behind before anything of it is played. */
const lateMsOf = ({ unsentMs, heardLateMs, soundDelayMs }: ShellSnapshot['connection']) =>
  Math.max(unsentMs, heardLateMs, soundDelayMs);

function connectionStrip(snapshot: ShellSnapshot, recovery: Recovery, now: number) {
  const { connection, inputHeld, outputMode, ownVoiceMixed } = snapshot;
  const { hearsVoice } = viewOf(snapshot.fault);
  if (recovery.reconnecting) {
    const missing = outputMode === 'subtitles' ? '看不到新的字幕' : '听不到新的译音';
    const text = `正在恢复连接（第${Math.max(1, connection.attempt)}次），观众暂时${missing}…`;
    return { strip: 'reconnecting', stripText: text } as const;
  }
  const missed = audienceMisses(snapshot);
  if (missed) return { strip: 'missed', stripText: missed } as const;
  if (now < recovery.restoredUntil && !inputHeld) return { strip: 'restored', stripText: SHELL_TEXT.restored } as const;
  // Also when the line has just come back: whoever reads that the translation goes on believes that the viewers get his words.
  if (inputHeld) {
    const stripText = ownVoiceMixed && hearsVoice ? SHELL_TEXT.heldNoteMixed : SHELL_TEXT.heldNote;
    return { strip: 'held', stripText } as const;
  }
  const lateMs = lateMsOf(connection);
  // A stop during an outage has a line that takes nothing, for whatever reason, and not a slow one.
  const isSlow = hearsVoice && !connection.reconnecting && outputMode !== 'original' && lateMs >= SLOW_DOWN_FROM_MS;
  if (!isSlow) return { strip: null, stripText: '' };
  return { strip: 'slow', stripText: slownessOf(connection)(Math.round(lateMs / 1000)) } as const;
}

/** For a seller who stands two metres away. There he can't read the banner, which says why and what helps. */
function audienceMisses({ phase, fault, inputHeld, outputMode, subtitle }: ShellSnapshot): string {
  if (phase !== 'live' || inputHeld || outputMode === 'original') return '';
  return needsSubtitles(fault, outputMode) && !subtitle.visible ? SHELL_TEXT.audienceGetsNothing : viewOf(fault).missed;
}

function activity({ phase, outputMode, inputHeld, fault }: ShellSnapshot) {
  if (phase === 'stopping') return { activity: 'stopping', title: '正在结束翻译' };
  if (!viewOf(fault).translates) return { activity: 'held', title: SHELL_TEXT.summaryStopped };
  if (outputMode === 'original') return { activity: 'translating', title: SHELL_TEXT.originalOnly };
  return inputHeld ? { activity: 'held', title: SHELL_TEXT.held } : { activity: 'translating', title: SHELL_TEXT.live };
}

/** An empty text means that its element is hidden. */
export function liveView(snapshot: ShellSnapshot, recovery: Recovery, now: number) {
  const { phase, outputMode, inputHeld } = snapshot;
  const { translates, hearsVoice } = viewOf(snapshot.fault);
  const connection = connectionStrip(snapshot, recovery, now);
  // The voice may have played all that has come, while most of what was said is still on its way up.
  const isUnknown = !hearsVoice || recovery.reconnecting || lateMsOf(snapshot.connection) >= SLOW_DOWN_FROM_MS;
  const lag = isUnknown ? null : audienceLag(snapshot.audienceQueuedMs);
  const speaks = outputMode === 'voice';
  const holdLabel = inputHeld ? SHELL_TEXT.resumeTranslation : SHELL_TEXT.holdTranslation;
  return {
    ...activity(snapshot),
    ...connection,
    clock: formatClock(snapshot.session.elapsedSeconds),
    audienceLevel: lag?.level ?? null,
    audienceText: lag ? AUDIENCE_TEXTS[lag.level](lag.seconds) : '',
    holdLabel: phase === 'live' && outputMode !== 'original' ? holdLabel : '',
    voice: speaks ? choiceLabel(snapshot.voices, snapshot.voice) : '',
    // A missing device has its own warning.
    output: speaks && (hearsVoice || !translates) ? `译音输出：${snapshot.output.label}` : '',
  };
}

export function liveWalletStatusText(wallet: DirectWalletStatus): string {
  if (wallet.graceActive) return graceText(wallet);
  const balance = `余额 ${formatBeans(wallet.sessionBalanceMicro)}`;
  const seconds = wallet.estimatedRemainingSeconds;
  if (seconds === null) return balance;
  return `${balance} · 按当前速度约还能播${seconds < 60 ? '不足 1 分钟' : ` ${Math.floor(seconds / 60)} 分钟`}`;
}

function graceText({ graceLeftMicro, consumptionMicroPerMinute }: DirectWalletStatus): string {
  const perMinute = BigInt(consumptionMicroPerMinute ?? 0);
  if (perMinute === 0n) return '余额已用完，宽限中，请立即充值';
  const minutes = BigInt(graceLeftMicro) / perMinute;
  return minutes >= 1n
    ? `余额已用完，宽限中：约 ${minutes} 分钟后停止，请立即充值`
    : '余额已用完，宽限中，即将停止，请立即充值';
}
