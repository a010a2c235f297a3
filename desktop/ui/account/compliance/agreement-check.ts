// Whether one signed-in account has accepted the current agreements, and the dialogs that ask for them and list them.
import { SingleFlight } from '../../../src/shared/async.ts';
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import type { AgreementState } from '../../../src/shared/membership/membership-types.ts';
import { shellButton } from '../../dom/controls.ts';
import { LatestLifetime } from '../../dom/lifetime.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { USER_MESSAGES_BY_CODE } from '../../messages/code-messages.ts';
import type { AgreementStatus } from '../../state/records/account-record.ts';
import { runPanelAction } from '../panel-action.ts';
import { acceptances, agreementRows, isVersionMismatch, type DocumentOpener } from './agreement-documents.ts';
import { openNoticeDialog, type NoticeDialog } from './notice-dialog.ts';

export interface AgreementPorts {
  readonly host: DocumentOpener & Pick<HostBridge, 'getAccountAgreements' | 'acceptAccountAgreements'>;
  agreementState(state: AgreementStatus): void;
}

/** `signal` ends with the account's sign-in. Returns `refreshAgreements`. */
export function createAgreementCheck({ host, agreementState }: AgreementPorts, signal: AbortSignal) {
  const checks = new SingleFlight<AgreementState | null>();
  const dialogs = new LatestLifetime(signal);
  // `pending` means that no answer is known. A failed check leaves it so, and the next unforced
  // call asks again.
  let status: AgreementStatus = 'pending';

  // An answer that comes after the account has gone is kept here but not reported, or it would set
  // the state of the next account.
  function setStatus(next: AgreementStatus): void {
    status = next;
    if (!signal.aborted) agreementState(next);
  }

  function list(dialog: NoticeDialog, lead: string, { agreements }: AgreementState): void {
    const rows = shellElement('ul', 'agreement-list', ...agreementRows(host, agreements, dialog));
    dialog.content.replaceChildren(shellTextElement('p', lead), rows);
  }

  function askToAccept(initial: AgreementState): void {
    const lead = '请阅读以下协议。同意后才能开始翻译。';
    // `accept` is defined further down because it needs `dialog`, which needs this button. The
    // arrow function looks it up only when pressed.
    const action = shellButton('同意', () => void accept(), 'primary');
    const dialog = openNoticeDialog('协议更新提示', { signal: dialogs.renew(), dismiss: '暂不同意', action });
    const { mark, line } = dialog;
    let shown = initial;
    list(dialog, lead, shown);

    const accept = () =>
      runPanelAction({ mark, line, controls: action, failureText: '' }, async (fresh) => {
        try {
          // Sends the versions that the dialog lists, not the newest ones, so nobody accepts a
          // text that was not offered.
          const { required } = await host.acceptAccountAgreements(acceptances(shown.agreements));
          // An answer that still requires acceptance is treated as a version mismatch, so the rows
          // are read again below.
          if (required) throw new Error(USER_MESSAGES_BY_CODE.AGREEMENT_VERSION_MISMATCH);
        } catch (error) {
          if (isVersionMismatch(error)) {
            shown = await fresh(host.getAccountAgreements());
            list(dialog, lead, shown);
          }
          // Thrown also after new rows were listed: the dialog stays open, and the seller has to
          // press again for the new versions.
          throw error;
        }
        // The service has the acceptance, also if the dialog was closed meanwhile.
        dialogs.end();
        setStatus('accepted');
      });
  }

  /** Returns null when its account has gone. */
  async function check(): Promise<AgreementState | null> {
    // Once the account has gone, a failure concerns nobody and becomes null. The test after it
    // drops a late answer in the same way.
    const state = await host.getAccountAgreements().catch((error: unknown) => {
      if (signal.aborted) return null;
      throw error;
    });
    if (!state || signal.aborted) return null;
    // Set before the question opens, so declining leaves `required`, and an unforced call does not
    // ask again.
    setStatus(state.required ? 'required' : 'accepted');
    if (state.required) askToAccept(state);
    return state;
  }

  return async function refreshAgreements(force: boolean): Promise<void> {
    // Snapshots arrive every few minutes.
    if (!force && status !== 'pending') return;
    const state = await checks.run(check).catch((error: unknown) => {
      // Nobody waits for an answer, and the status goes on saying that there is none.
      if (!force) return null;
      throw error;
    });
    // Where acceptance is still required, `check` has already opened its question, so this list is
    // for a forced call with nothing left to accept.
    if (force && state && !state.required)
      list(openNoticeDialog('协议与同意状态', { signal: dialogs.renew() }), '你已同意以下协议的当前版本。', state);
  };
}
