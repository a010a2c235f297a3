// A page's request to save the settings: switching the public chat on needs the member's consent first.
import type { RequestOf } from '../../shared/bridge/bridge-sides.ts';
import { markValue } from '../../shared/generation.ts';
import type { Settings } from '../../shared/host/settings.ts';
import type { SettingsService } from './settings-service.ts';

export interface SettingsSaveRequestOptions {
  readonly settings: Pick<SettingsService, 'current' | 'saveSettings'>;
  readonly getScope: () => string;
  readonly isLive: () => boolean;
  /** Asks the membership service, and fails unless the member has consented to the live chat. */
  readonly requireChatConsent: () => Promise<unknown>;
}

export function createSettingsSaveRequest({
  settings,
  getScope,
  isLive,
  requireChatConsent,
}: SettingsSaveRequestOptions) {
  return async (request: RequestOf<'saveSettings'>): Promise<Settings> => {
    // Any truthy value switches the chat on, so any truthy value needs the consent.
    if (request?.publicChat?.enabled && !settings.current().publicChat.enabled) {
      const account = markValue(getScope);
      await requireChatConsent();
      if (!getScope() || !account.isCurrent() || isLive()) throw new Error('账号或同传状态已变化，请重新操作。');
    }
    return settings.saveSettings(request);
  };
}
