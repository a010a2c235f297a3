// The legal texts that the membership service keeps, each in a dialog of its own.
import { SingleFlight } from '../../../src/shared/async.ts';
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import { DOCUMENT_KINDS } from '../../../src/shared/host/agreements.ts';
import { ERROR_MESSAGES } from '../../../src/shared/membership/membership-errors.ts';
import type { LegalResource, LegalResourceAction } from '../../../src/shared/membership/membership-types.ts';
import { recordOf } from '../../../src/shared/values.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { errorText } from '../../messages/user-message.ts';
import type { ComplianceResources } from '../account-panel-types.ts';
import { appendAutoRenew } from '../payment/purchase/auto-renew.ts';
import { agreementRows, type DocumentOpener } from './agreement-documents.ts';
import { openNoticeDialog } from './notice-dialog.ts';

const UNREADABLE = '信息暂时无法读取，请稍后重试。';

/**
 * Each key here also becomes a method of the object that `createComplianceResources` returns, so a
 * new action needs only its row in this table to be readable and openable. `title` heads the
 * dialog, and `failureText` goes with the error when the text can't be read.
 */
const RESOURCES: Readonly<Record<LegalResourceAction, { title: string; failureText: string }>> = {
  about: { title: '关于汀帆同传', failureText: '公示信息暂时无法读取。' },
  complaint: { title: '投诉举报', failureText: '投诉入口暂时无法打开。' },
  privacyRequest: { title: '个人信息请求', failureText: '个人信息请求入口暂时无法打开。' },
  cancellation: { title: '注销申请进度', failureText: UNREADABLE },
  autoRenew: { title: '我的会员 · 管理自动续费', failureText: UNREADABLE },
  pricing: { title: '资费标准', failureText: UNREADABLE },
};

interface ResourcePorts {
  readonly host: DocumentOpener & Pick<HostBridge, 'getComplianceResource'>;
  /** A dialog closes with it, and a text that arrives after its end is dropped. */
  accountLifetime(): AbortSignal;
  /**
   * Asked while the dialog is being built, not when the resources are created, so a version that
   * becomes known later is still shown.
   */
  version(): string;
}

export function createComplianceResources({ host, accountLifetime, version }: ResourcePorts): ComplianceResources {
  // Failures leave as an `Error` whose message has gone through `errorText` with the action's own
  // `failureText`, and the original stays as `cause`. A reply without `paragraphs` is thrown
  // inside the `try`, so it takes the same road as a failed call.
  async function read(action: LegalResourceAction): Promise<LegalResource> {
    try {
      const resource = await host.getComplianceResource(action);
      if ('paragraphs' in resource) return resource;
      throw new Error(ERROR_MESSAGES.MEMBERSHIP_RESPONSE_INVALID);
    } catch (cause) {
      throw new Error(errorText(cause, RESOURCES[action].failureText), { cause });
    }
  }

  async function open(action: LegalResourceAction): Promise<void> {
    // Taken before the wait, so that it belongs to the account that asked. Taken after it, the
    // signal could be that of a later account, and the check below would let the old text through.
    const signal = accountLifetime();
    const { paragraphs, links, contract = null } = await read(action);
    if (signal.aborted) return;
    const dialog = openNoticeDialog(RESOURCES[action].title, { signal });
    dialog.content.append(...paragraphs.map((text) => shellTextElement('p', text)), ...links.map(linkText));
    // `contract` is used for this action alone; a reply that leaves it out passes null.
    if (action === 'autoRenew') appendAutoRenew(host, dialog, contract);
    if (action !== 'about') return;
    const agreements = DOCUMENT_KINDS.map((kind) => ({ kind }));
    // The paragraphs are already in place, so the version has to be prepended to stand above them,
    // while the agreements go to the end.
    dialog.content.prepend(shellTextElement('p', `汀帆同传 v${version()}`, 'about-version'));
    dialog.content.append(shellElement('ul', 'agreement-list', ...agreementRows(host, agreements, dialog)));
  }

  // One `SingleFlight` for each action: a text that is slow to arrive doesn't hold back the
  // opening of a different one.
  return recordOf(Object.keys(RESOURCES) as LegalResourceAction[], (action) => {
    // A double click opens one dialog.
    const opening = new SingleFlight<void>();
    // The flight covers the reading and the building of the dialog. It doesn't last until the
    // dialog is closed, because `open` doesn't wait for that.
    return () => opening.run(() => open(action));
  });
}

/** As text to copy: the page may not open an address that the service names. */
function linkText({ label, url }: LegalResource['links'][number]): HTMLElement {
  return shellElement(
    'p',
    'resource-link',
    shellTextElement('small', label, 'tf-muted'),
    shellTextElement('span', url),
  );
}
