// The readiness card's action: it leads to the place that mends what the card complains of.
import { on, type Listener } from '../../dom/listeners.ts';
import type { Navigation } from '../frame/navigation.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';
import type { ReadinessCard } from './readiness-card.ts';

type Ports = Pick<WorkbenchPorts, 'elements'> &
  Port<'state', 'account'> &
  Port<'account', 'membershipAllowsStart' | 'reconnectMembershipService' | 'runServiceAction' | 'openServiceSetup'> & {
    readonly card: Pick<ReadinessCard, 'problemArea' | 'nextView'>;
    readonly navigation: Pick<Navigation, 'showWorkspace' | 'showSettingsSection' | 'openMembershipSettings'>;
    checkFromButton(): Promise<void>;
  };

export function readinessActionListeners(ports: Ports): Listener[] {
  const { elements, state, account, card, navigation } = ports;

  // A membership that does not allow a start wins over the area. With the area 'audio' and an
  // expired membership, the button opens the membership settings, because mending the sound would
  // not yet permit a start.
  async function openSetup(): Promise<void> {
    const area = card.problemArea();
    if (area === 'membership' || !account.membershipAllowsStart()) return navigation.openMembershipSettings();
    if (area === 'chat-translation') return account.runServiceAction(() => account.openServiceSetup('qwen'));
    if (area === 'configuration' || area === 'runtime')
      return account.runServiceAction(() => account.openServiceSetup());
    // Only 'public-chat' and 'audio' get this far, and each is passed on unchanged as the name of
    // a settings section.
    navigation.showSettingsSection(area);
    navigation.showWorkspace('setup');
  }

  // Both action buttons run this. The reconnection has to be tested before the next view, since a
  // membership problem also leads to 'setup' and would open the settings instead. Only an explicit
  // false counts as unreachable; null does not reconnect.
  async function runReadinessAction(): Promise<void> {
    const membership = state.account.membershipState;
    if (card.problemArea() === 'membership' && membership?.authenticated && membership.serverReachable === false)
      return account.reconnectMembershipService();
    if (card.nextView() === 'setup') return openSetup();
    // The detail view's button can still be pressed while the check button is disabled, so the
    // disabled state is honoured here and the click does nothing.
    if (card.nextView() === 'preflight') return elements.preflight.disabled ? undefined : ports.checkFromButton();
    navigation.showWorkspace('anchor');
    const first = elements.workspaceSections.find(({ dataset }) => dataset.workspaceView === 'anchor');
    first?.scrollIntoView({ behavior: 'smooth' });
  }

  return [
    on(elements.readinessAction, 'click', runReadinessAction),
    on(elements.readinessDetailAction, 'click', runReadinessAction),
    on(elements.readinessMember, 'click', navigation.openMembershipSettings),
  ];
}
