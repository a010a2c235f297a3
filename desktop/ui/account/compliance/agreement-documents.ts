// The three agreements, for every dialog that shows them or asks for them.
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import { DOCUMENT_NAMES, type DocumentKind } from '../../../src/shared/host/agreements.ts';
import type { AgreementAcceptance, AgreementVersion } from '../../../src/shared/membership/membership-types.ts';
import { shellButton } from '../../dom/controls.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes } from '../../dom/update.ts';
import { agreementVersionLabel } from '../../messages/agreement-version.ts';
import { USER_MESSAGES_BY_CODE } from '../../messages/code-messages.ts';
import { errorText } from '../../messages/user-message.ts';
import { runPanelAction, type PanelAction } from '../panel-action.ts';
import type { NoticeDialog } from './notice-dialog.ts';

export type DocumentOpener = Pick<HostBridge, 'openMembershipRegistrationDocument'>;

export function acceptances(documents: readonly AgreementVersion[]): AgreementAcceptance[] {
  return documents.map(({ kind, version, document_sha256 }) => ({ kind, version, document_sha256, accepted: true }));
}

/** The service has replaced an agreement since it was read, so the same rows can never be accepted. */
export function isVersionMismatch(error: unknown): boolean {
  return errorText(error) === USER_MESSAGES_BY_CODE.AGREEMENT_VERSION_MISMATCH;
}

/** The host asks before it opens the browser. A seller who declines there has met no failure. */
export function openAgreement(host: DocumentOpener, kind: DocumentKind, action: Omit<PanelAction, 'failureText'>) {
  const failureText = '协议暂时无法打开。';
  return runPanelAction({ ...action, failureText }, () => host.openMembershipRegistrationDocument(kind));
}

interface ListedAgreement {
  readonly kind: DocumentKind;
  readonly version?: string;
  readonly accepted?: boolean;
}

export function agreementRows(host: DocumentOpener, agreements: readonly ListedAgreement[], dialog: NoticeDialog) {
  return agreements.map(({ kind, version, accepted }) => {
    const name = `《${DOCUMENT_NAMES[kind]}》`;
    const { mark, line } = dialog;
    const open = shellButton('查看', () => void openAgreement(host, kind, { mark, line, controls: open }), 'text');
    const versionText = version && shellTextElement('small', agreementVersionLabel(version), 'tf-muted');
    return shellElement(
      'li',
      '',
      shellElement('div', '', shellTextElement('span', name), versionText),
      accepted && shellTextElement('span', '已同意', 'tf-tag'),
      setAttributes(open, { 'aria-label': `查看${name}` }),
    );
  });
}
