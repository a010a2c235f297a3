// What the live acceptance card shows, and when its form may record a result.
import type {
  LiveAcceptanceStatus,
  LiveAcceptanceSummary,
  SummarisedCheckpoint,
} from '../../../src/shared/qa/live-acceptance.ts';

/**
 * Used by the list and by the form's options, except that the option for "passed" has a wording of
 * its own.
 */
const acceptanceStatusLabels: Readonly<Record<LiveAcceptanceStatus, string>> = {
  untested: '还没测',
  passed: '真实通过',
  failed: '没有通过',
  blocked: '暂时受阻',
};

/**
 * The totals 2 and 5 are fixed in the text, not counted from the list. With the account available
 * and three checkpoints passed, one of them needing the account, it reads "本机 2/2 · TikTok 1/5".
 */
export function acceptanceSummaryText(summary: Pick<LiveAcceptanceSummary, 'tiktokAccountAvailable' | 'checkpoints'>) {
  const passed = summary.checkpoints.filter(({ status }) => status === 'passed');
  const onTikTok = passed.filter(({ requiresTikTokAccount }) => requiresTikTokAccount).length;
  return `本机 ${passed.length - onTikTok}/2 · TikTok ${summary.tiktokAccountAvailable ? `${onTikTok}/5` : '等待账号'}`;
}

/**
 * A missing account hides the status, whatever it is.
 */
export function checkpointStatusText({ accountBlocked, status }: SummarisedCheckpoint): string {
  return accountBlocked ? '等账号' : acceptanceStatusLabels[status];
}

export interface AcceptanceForm {
  readonly accountBlocked: boolean;
  readonly status: LiveAcceptanceStatus;
  readonly tester: string;
  readonly evidencePath: string;
  readonly attested: boolean;
}

export function acceptanceFormView(form: AcceptanceForm) {
  // A checkpoint blocked by its account cannot stay "passed". It becomes "blocked", which needs no
  // evidence, so the form may be saved with empty fields.
  const status = form.status === 'passed' && form.accountBlocked ? 'blocked' : form.status;
  const needsEvidence = status === 'passed';
  // A tester or path made only of spaces counts as empty.
  const proven = form.tester.trim() !== '' && form.evidencePath.trim() !== '' && form.attested;
  return {
    status,
    statusOptions: [
      { id: 'untested', label: acceptanceStatusLabels.untested },
      { id: 'blocked', label: acceptanceStatusLabels.blocked },
      { id: 'failed', label: acceptanceStatusLabels.failed },
      { id: 'passed', label: '真实测试通过', disabled: form.accountBlocked },
    ],
    needsEvidence,
    canSave: proven || !needsEvidence,
  };
}
