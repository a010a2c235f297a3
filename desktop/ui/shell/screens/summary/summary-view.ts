// The texts of the summary of a session.
import { formatBeans } from '../../../account/payment/bean-format.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { formatApproxDuration, formatYuan } from '../../widgets/formatters.ts';

/** An empty text means that its element is hidden. The figures are named by the keys of their labels. */
export function summaryView({ session, balance, publicBetaEnabled }: ShellSnapshot, showsMoney: boolean) {
  const { sentences = 0, recoveries = 0, reminders = 0 } = session.recap ?? {};
  const settling = session.settlement === 'DRAINING' || session.settlement === 'RECONCILING';
  // A free session has no charge to check, but its end still has to be confirmed.
  const [settlingText, retry] = publicBetaEnabled
    ? [SHELL_TEXT.confirmingStop, SHELL_TEXT.retryStop]
    : [SHELL_TEXT.settling, SHELL_TEXT.retrySettlement];
  const cost = settling ? SHELL_TEXT.settling : formatYuan(session.costYuan);
  return {
    interrupted: session.reason !== '',
    settling,
    heading: session.reason ? SHELL_TEXT.summaryStopped : SHELL_TEXT.summary,
    reason: settling ? settlingText : session.reason || SHELL_TEXT.summaryNote,
    retry: settling ? retry : '',
    elapsed: formatApproxDuration(session.elapsedSeconds),
    recapSentences: `${sentences} 句`,
    recapRecoveries: `${recoveries} 次`,
    recapReminders: `${reminders} 次`,
    spent: showsMoney && Number.isFinite(session.costYuan) ? cost : '',
    remaining: showsMoney ? formatBeans(balance.micro) : '',
    note: reminders > 0 ? SHELL_TEXT.recapRemindersNote : '',
  };
}
