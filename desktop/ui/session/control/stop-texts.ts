// What the message line and the readiness card say after a stop.
import { always, state } from '../../messages/notice.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { sessionStopMessage, type StopReason } from '../../messages/session-stop.ts';
import type { HostStop } from './host-stop.ts';

const STOPPED = '译音与字幕已清空。';

/** `leftSpeech`: the last words were not translated, or not heard. */
export function stopTexts(reason: StopReason, { confirmed, correctionReview }: HostStop, leftSpeech: boolean) {
  const { saved, highRiskSkipped, waiting, failed } = correctionReview;
  const reasonText = sessionStopMessage(reason);
  const sentences = [
    reasonText || (confirmed && `本场已安全停止，${STOPPED}`),
    !confirmed && SESSION_REFUSALS.stopUnconfirmed,
    leftSpeech && '最后说的话没能全部传给观众。',
    saved > 0 && `${saved} 条非高风险纠错已放入“设置”的“专用词”，等你确认。`,
    highRiskSkipped > 0 && `${highRiskSkipped} 条价格、数字、承诺或功效类纠错按规则只用于本场，没有自动留下。`,
    waiting > 0 &&
      `${waiting} 条纠错还没放进待确认列表，因为那里已满。请在“设置”的“专用词”里处理，下次打开软件时会自动补上。`,
    failed > 0 && `${failed} 条待确认内容保存失败，已写入问题报告。`,
  ];
  const nextStep = failed > 0 ? '有待确认内容保存失败，请导出问题报告。' : '如需再次开播，请先重新检查。';
  // The shell shows no success. A correction that waits is used in no later session until the seller has decided on it.
  const corrections = saved + highRiskSkipped + waiting + failed;
  return {
    message: state(always(sentences.filter(Boolean).join(' ')), saved > 0 ? 'corrections' : undefined),
    tone: reasonText || leftSpeech || corrections > 0 || !confirmed ? 'error' : 'success',
    readiness: confirmed ? `本场已经安全停止，${STOPPED}${nextStep}` : SESSION_REFUSALS.stopUnconfirmed,
  } as const;
}
