// Joins the two halves of this folder, which call each other: the settings, services and devices, and the member.
import type { AccountPanels, AccountPorts } from './account-panel-types.ts';
import { createSettingsPanels } from './create-settings-panels.ts';
import { createMemberPanels } from './membership/create-member-panels.ts';

export function createAccountPanels(ports: AccountPorts): AccountPanels {
  const settings = createSettingsPanels({
    ...ports,
    ensureVodIvezi: () => member.complianceCenter.ensureVodIvezi(),
    refreshStartReadiness: () => member.refreshStartReadiness(),
    renderPaymentHeader: () => member.renderPaymentHeader(),
  });
  const member = createMemberPanels(ports, settings);
  return { ...settings, ...member, listeners: [...settings.listeners, ...member.listeners] };
}
