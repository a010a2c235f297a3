// The seller's corrections of one live session: each goes to the provider at once, and to review after the stop.
import { errorMessage } from '../../../src/shared/errors.ts';
import type { SessionCorrection, SessionCorrectionResult } from '../../../src/shared/memory/session-memory-types.ts';
import type { PhraseMap } from '../../../src/shared/memory/term-phrases.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import type { CorrectionOutcome } from '../../workbench/workbench-ports.ts';
import type { LiveTranslationSession } from '../live-translation-session.ts';
import type { ControlContext } from './control-ports.ts';

/**
 * An empty message means that there is nothing to tell the seller, as after a stop.
 */
const refused = (message: string): CorrectionOutcome => ({ applied: false, message });

type Texts = ReturnType<ControlContext['workbench']['readLiveCorrection']>;

function confirmation({ highRisk, riskReasons }: SessionCorrection): string {
  return highRisk
    ? `软件已自动换到带新译法的真实接口会话。检测到${riskReasons.join('、')}，所以停播后不会自动进入长期词库。`
    : '软件已自动换到带新译法的真实接口会话；旧会话在新会话就绪后才关闭。该译法用于后续内容，停播后再进入“待我确认”，不会直接成为长期规则。';
}

export function createLiveCorrections(ctx: ControlContext) {
  const { host, workbench } = ctx;
  const { live } = ctx.state;
  // Called without its object from here on, so it must not rely on `this`.
  const showState = workbench.renderLiveCorrectionAvailability;

  // Runs only once the session has taken the phrases. Merged earlier, a correction whose switch
  // failed would stay in the live record.
  function keep({ correction, correctionCount }: SessionCorrectionResult, phrases: PhraseMap): void {
    const { highRisk, riskReasons } = correction;
    live.mergeCorrectedPhrases(phrases);
    workbench.markCorrectionRisk(highRisk);
    workbench.clearCorrectionTarget();
    const detail = { highRisk, riskReasonCount: riskReasons.length, correctionCount };
    ctx.events().record('memory.live_correction_confirmed', detail);
  }

  // Failures of the host or the session become a refused outcome here instead of being thrown.
  async function correct(session: LiveTranslationSession, texts: Texts): Promise<CorrectionOutcome> {
    // Taken before the first wait. After a failure it is compared with the record, which shows
    // whether another session has begun meanwhile.
    const sessionId = live.runtimeSessionId;
    showState('正在后台建立带新译法的新会话…');
    try {
      // The host comes first because its reply holds the texts that are applied, and the risk. If
      // the session then fails, the host has the correction but the live record does not.
      const reply = await host.addSessionCorrection({ sessionId, ...texts });
      const { sourceText, targetText, highRisk } = reply.correction;
      // The host's list also has the corrections that were refused. The seller may have chosen another word since.
      const phrases = { [sourceText]: targetText };
      await session.applySessionCorrection(phrases);
      keep(reply, phrases);
      showState(highRisk ? '新会话已就绪 · 高风险内容仅本场保留' : '新会话已就绪 · 停播后进入待确认');
      return { applied: true, message: confirmation(reply.correction) };
    } catch (error) {
      // After a stop there is no old connection that goes on.
      const stopped = live.liveStopRequested || live.runtimeSessionId !== sessionId;
      // After a stop the state is shown without a text of its own, as the claim that the old
      // session goes on would be untrue.
      showState(stopped ? undefined : '切换失败 · 旧会话继续，可重试');
      return refused(stopped ? '' : errorMessage(error) || '本场纠错切换失败，旧会话仍在继续');
    }
  }

  // The checks go from the session to the texts, so the fields are read only when a correction is
  // possible. An empty source or target is refused before the host is asked.
  async function submitLiveCorrection(): Promise<CorrectionOutcome> {
    const session = ctx.currentSession();
    if (!live.liveRunning || !session) return refused(SESSION_REFUSALS.correctionWithoutSession);
    if (live.activeSessionSettings?.apiSource === 'platform') {
      showState();
      return refused(SESSION_REFUSALS.correctionOnPlatform);
    }
    const texts = workbench.readLiveCorrection();
    if (!texts.sourceText || !texts.targetText) return refused(SESSION_REFUSALS.correctionIncomplete);
    const outcome = await workbench.whileCorrecting(() => correct(session, texts));
    // `correct` gives an outcome for success and refusal alike, so a missing one is taken to mean
    // that another correction is still running.
    return outcome ?? refused(SESSION_REFUSALS.correctionUnderWay);
  }

  return { submitLiveCorrection };
}
