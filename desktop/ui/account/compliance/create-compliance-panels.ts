// Joins the compliance center and the legal texts to the window's state, form and message line.
import { whileBusy } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { errorText } from '../../messages/user-message.ts';
import { selectedOutputMode } from '../../state/form-readers.ts';
import type { AccountPorts } from '../account-panel-types.ts';
import type { SettingsPanels } from '../settings-panel-types.ts';
import { createComplianceCenter } from './compliance-center.ts';
import { createComplianceResources } from './compliance-resources.ts';
import type { VoiceCloneModel } from './privacy-view.ts';

interface CompliancePorts extends Pick<AccountPorts, 'host' | 'elements' | 'state' | 'messages'> {
  readonly service: Pick<
    SettingsPanels,
    'isPlatformSource' | 'selectedHostedRoute' | 'isProviderVoiceRoute' | 'applyCredentialStatuses'
  >;
  agreementsChanged(): void;
}

export function createCompliancePanels({
  host,
  elements,
  state,
  messages,
  service,
  agreementsChanged,
}: CompliancePorts) {
  const report = (error: unknown) => messages.showMemberMessage(errorText(error), 'error');

  // Worked out anew at each call from the form, the route and the catalog, so the answer follows a
  // change of any of them. Null unless the platform is the source, the output is a voice, the
  // route has a provider voice, and the catalog lists the route's translation model as one that
  // can be cloned.
  function voiceCloneModel(): VoiceCloneModel | null {
    const route = service.selectedHostedRoute();
    const speaks = service.isPlatformSource() && selectedOutputMode(elements) === 'voice';
    if (!speaks || !service.isProviderVoiceRoute(route)) return null;
    // Without a route or a translation component this is undefined, and the last line then gives
    // null. With a component whose model is "m", the result is "m" only if `clone.models` contains
    // "m" as well.
    const id = route?.components.find(({ purpose }) => purpose === 'translation')?.model;
    const clone = state.service.hostedCatalog?.capabilities.qwen.translation.voice_clone;
    return id && clone?.supported && clone.models.includes(id) ? { id, label: '阿里云百炼' } : null;
  }

  const complianceCenter = createComplianceCenter({
    host,
    // A function, because another member may sign in after the panels are built.
    account: () => state.account.signedInAccountId,
    voiceCloneModel,
    // The state is set first, so that whoever `agreementsChanged` notifies reads the new status.
    agreementState(status) {
      state.account.setAgreementState(status);
      agreementsChanged();
    },
    // The status is written out here instead of being asked from the host: not configured, and
    // with no fields present.
    chatWithdrawn: () =>
      service.applyCredentialStatuses({
        vodivezi: { configured: false, authMode: 'none', presentFields: [], updatedAt: '' },
      }),
  });

  // Built after the center, whose `accountLifetime` it borrows: the dialogs with legal texts then
  // end with the same account as the center's own work.
  const complianceResources = createComplianceResources({
    host,
    accountLifetime: complianceCenter.accountLifetime,
    // Empty until the bootstrap reply is there.
    version: () => state.startup.bootstrapReply?.version ?? '',
  });

  // `report` is the end of the road for an error that `read` throws in the resources: the click
  // handler leaves no rejected promise behind.
  const opens = (button: HTMLButtonElement, open: () => Promise<void>) =>
    on(button, 'click', () => whileBusy(button, open).catch(report));

  // Only three of the texts get their button here. The others are opened through the returned
  // `complianceResources`.
  return {
    complianceCenter,
    complianceResources,
    listeners: [
      opens(elements.membershipComplaintOpen, complianceResources.complaint),
      opens(elements.membershipCancelProgressOpen, complianceResources.cancellation),
      opens(elements.membershipPrivacyRequestOpen, complianceResources.privacyRequest),
    ],
  };
}
