// Limits how often anything is posted to the room, by automatic and manual replies together.
import type { SendRefusal } from '../../shared/public-chat/public-chat-status.ts';
import { plainLine } from '../../shared/text.ts';
import { sanitizePublicChatSettings } from '../public-chat-settings.ts';
import { forgetBefore, setNewest } from './aging.ts';
import { MinuteWindow } from './minute-window.ts';
import type { GuardOptions } from './translation-guard.ts';

export interface Viewer {
  readonly userId?: string;
  readonly uniqueId?: string;
  readonly nickname?: string;
}

export function viewerKeyOf({ userId, uniqueId, nickname }: Viewer): string {
  return plainLine(userId || uniqueId || nickname, 160) || 'anonymous';
}

export type PublicChatSendReservation =
  | { readonly allowed: true; readonly reason: '' }
  | { readonly allowed: false; readonly reason: SendRefusal };

export function createPublicChatSendGuard({ settings, now = Date.now }: GuardOptions) {
  const { cooldownSeconds, viewerCooldownSeconds, perMinuteLimit } = sanitizePublicChatSettings(settings);
  const lastByViewer = new Map<string, number>();
  const lastMinute = new MinuteWindow();
  let lastGrantedAt = -Infinity;

  function refusalOf(viewer: string, time: number): SendRefusal | null {
    if (time - lastGrantedAt < cooldownSeconds * 1000) return 'global-cooldown';
    if (time - (lastByViewer.get(viewer) ?? -Infinity) < viewerCooldownSeconds * 1000) return 'viewer-cooldown';
    return lastMinute.countAt(time) >= perMinuteLimit ? 'minute-limit' : null;
  }

  /** A grant counts at once, whether or not a reply is then posted. */
  function reserve(viewerKey: string): PublicChatSendReservation {
    const time = now();
    forgetBefore(lastByViewer, time - viewerCooldownSeconds * 1000, Number);
    const viewer = viewerKeyOf({ userId: viewerKey });
    const reason = refusalOf(viewer, time);
    if (reason) return { allowed: false, reason };
    lastGrantedAt = time;
    setNewest(lastByViewer, viewer, time);
    lastMinute.add(time);
    return { allowed: true, reason: '' };
  }

  function reset(): void {
    lastGrantedAt = -Infinity;
    lastByViewer.clear();
    lastMinute.clear();
  }

  return Object.freeze({ reserve, reset });
}

export type PublicChatSendGuard = ReturnType<typeof createPublicChatSendGuard>;
