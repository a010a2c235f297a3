// Reads the platform's catalog, and says in the platform panel whether its service can be used.
import { Generation } from '../../../src/shared/generation.ts';
import type { HostedCatalog } from '../../../src/shared/membership/membership-platform-types.ts';
import { USER_MESSAGES_BY_CODE } from '../../messages/code-messages.ts';
import { errorText } from '../../messages/user-message.ts';
import { writeMessage, type MessageTone } from '../../state/message-line.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';
import { usableRoutes } from './service-rules.ts';

type Ports = Pick<SettingsPanelPorts, 'host' | 'elements' | 'state' | 'workbench' | 'refreshStartReadiness'>;

const SIGN_IN_FIRST = '登录会员后可使用平台翻译服务。';

/**
 * Anything but BUSY, including no admission at all, gets the general text for an unavailable
 * service. The flag comes recomputed from the usable routes, so a catalog without one ends in a
 * warning here.
 */
function catalogStatus({ available, admission }: HostedCatalog): [string, MessageTone] {
  if (available) return ['平台翻译服务可用。', 'success'];
  return [USER_MESSAGES_BY_CODE[admission === 'BUSY' ? 'RESOURCE_BUSY' : 'HOSTED_UNAVAILABLE'], 'warning'];
}

/** `redraw` draws everything that depends on the catalog. */
export function createHostedCatalog(ports: Ports, redraw: () => void) {
  const { host, elements, workbench } = ports;
  const { account, service } = ports.state;
  const requests = new Generation();

  function keep(catalog: HostedCatalog | null, text: string, tone?: MessageTone): void {
    // Read before the new catalog replaces the old one, or the comparison at the end would find no
    // change.
    const wasAvailable = service.hostedCatalog?.available === true;
    service.keepHostedCatalog(catalog);
    writeMessage(elements.hostedStatus, text, tone);
    redraw();
    workbench.renderSetupGuide();
    // The card was rated before the catalog came, and would go on asking for a service.
    if (wasAvailable !== (catalog?.available === true)) ports.refreshStartReadiness();
  }

  // Two host calls follow each other, and `isCurrent` is asked after each, so an answer for an
  // earlier request or another page context changes nothing.
  async function refreshHostedCatalog(): Promise<void> {
    const request = requests.advance();
    const context = account.capturePageContext();
    const isCurrent = () => request.isCurrent() && account.isPageContextCurrent(context);
    // The request was made just above, so it is the page context that fails here. The old catalog
    // is dropped too.
    if (!isCurrent()) return keep(null, SIGN_IN_FIRST);
    try {
      const read = await host.getHostedCatalog();
      if (!isCurrent()) return;
      const session = await host.getHostedStatus();
      if (!isCurrent()) return;
      // Overrides the flag that the host sent, so that later readers of `available` mean a route
      // this program can use.
      const catalog = { ...read, available: usableRoutes(read).length > 0 };
      // The catalog is kept as it is while the account reconciles; only the message differs.
      if (session?.state === 'RECONCILING') keep(catalog, USER_MESSAGES_BY_CODE.ACTIVE_TASK_CONFLICT, 'warning');
      else keep(catalog, ...catalogStatus(catalog));
    } catch (error) {
      if (isCurrent()) keep(null, errorText(error), 'error');
    }
  }

  // Changes the message alone: the stored catalog stays until the next refresh.
  function forgetStatus(): void {
    writeMessage(elements.hostedStatus, account.signedInAccountId === null ? SIGN_IN_FIRST : '');
  }

  return { refreshHostedCatalog, forgetStatus };
}
