// The line that tells with which pause length and clause rule the running session translates.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import { DEFAULT_TUNING } from '../../session/session-policy.ts';
import type { LiveRecord } from '../../state/records/live-record.ts';
import type { RunningSession } from '../../state/records/running-session.ts';

export interface TuningFacts extends Readonly<
  Pick<
    LiveRecord,
    | 'liveRunning'
    | 'liveStarting'
    | 'liveStopRequested'
    | 'runtimeSessionId'
    | 'translationPaused'
    | 'translationTuning'
  >
> {
  readonly activeSessionSettings: Pick<Settings, 'provider' | 'outputMode'> | null;
  readonly currentSession: Pick<RunningSession, 'currentQwenSilenceDurationMs'> | null;
}

/**
 * A requested stop wins over a start in progress, but counts only while something runs or starts.
 * After that the line reads '未开播' even if the request flag is still set.
 */
function phaseWithoutTuning({ liveRunning, liveStarting, liveStopRequested }: TuningFacts): string {
  if (liveStopRequested && (liveRunning || liveStarting)) return '本场正在停止';
  return liveStarting ? '正在读取本场参数' : '未开播';
}

/**
 * Null means that no confirmed value is known, which is told apart from a differing one: 500
 * requested and 800 confirmed gives '厂商实际 800 ms，与请求不一致'.
 */
function confirmation(requestedMs: number, confirmedMs: number | null): string {
  if (confirmedMs === null) return '停顿未确认';
  return confirmedMs === requestedMs ? '厂商已确认' : `厂商实际 ${confirmedMs} ms，与请求不一致`;
}

function qwenTuningText({ translationTuning, translationPaused, currentSession }: TuningFacts): string {
  // Without a tuning of its own the session is described by the defaults, and the label below says
  // so in place of a revision number.
  const tuning = translationTuning ?? DEFAULT_TUNING;
  // While paused, a value still held by the session is not reported as confirmed. A missing
  // session also yields null, which is what confirmation tests for.
  const confirmedMs = translationPaused ? null : (currentSession?.currentQwenSilenceDurationMs ?? null);
  // The first piece is false unless translation is paused, and the filter below removes it so that
  // no stray separator remains.
  const pieces = [
    translationPaused && '翻译已暂停',
    translationTuning ? `本场测试参数 · 修订 ${translationTuning.revision}` : '本场使用默认参数',
    `停顿请求 ${tuning.qwenSilenceDurationMs} ms（${confirmation(tuning.qwenSilenceDurationMs, confirmedMs)}）`,
    tuning.qwenSpeechSegmentation === 'sentence'
      ? '整句播报（词数/字符门槛不适用）'
      : `短句播报（弱标点处 ≥ ${tuning.qwenMinClauseWords} 词或 ≥ ${tuning.qwenMinClauseChars} 字符）`,
  ];
  return `${pieces.filter(Boolean).join(' · ')}。后台改动在下次开播读取。`;
}

export function liveTuningText(facts: TuningFacts): string {
  const { activeSessionSettings: settings, runtimeSessionId, liveStopRequested, liveRunning, liveStarting } = facts;
  // A starting session with settings and an id already gets the full line; until then, and once a
  // stop is requested, only the phase is told.
  if (!settings || !runtimeSessionId || liveStopRequested || !(liveRunning || liveStarting))
    return `${phaseWithoutTuning(facts)} · 测试参数将在下次开播时读取。`;
  // Tested before the provider, because original sound uses no translation parameters whichever
  // provider is set.
  if (settings.outputMode === 'original') return '仅原声 · 本场不使用翻译参数。';
  if (settings.provider !== 'qwen') return `${providerDisplayName(settings.provider)} · 千问测试参数不适用。`;
  return qwenTuningText(facts);
}
