// Limits how often anything is posted to the room, by automatic and manual replies together.
import type { SendRefusal } from '../../shared/public-chat/public-chat-status.ts';
import { plainLine } from '../../shared/text.ts';
import { sanitizePublicChatSettings } from '../public-chat-settings.ts';
import type { GuardOptions } from './translation-guard.ts';

const MINUTE_MS = 60_000;

export interface Viewer {
  readonly userId?: string;
  readonly uniqueId?: string;
  readonly nickname?: string;
}

export function viewerKeyOf({ userId, uniqueId, nickname }: Viewer): string {
  return plainLine(userId || uniqueId || nickname, 160) || 'anonymous';
}

/** The permission to post one reply. */
export interface SendTurn {
  /** For a reply that was not posted after all: the next one need not wait for it. */
  giveBack(): void;
}

export type PublicChatSendReservation =
  | { readonly allowed: true; readonly reason: ''; readonly turn: SendTurn }
  | { readonly allowed: false; readonly reason: SendRefusal };

export function createPublicChatSendGuard({ settings, now = Date.now }: GuardOptions) {
  const { cooldownSeconds, viewerCooldownSeconds, perMinuteLimit } = sanitizePublicChatSettings(settings);
  const cooldownMs = cooldownSeconds * 1000;
  const viewerCooldownMs = viewerCooldownSeconds * 1000;
  /** With at most ten a minute, these are never many. */
  let granted: { readonly viewer: string; readonly time: number }[] = [];

  function refusalOf(viewer: string, time: number): SendRefusal | null {
    const within = (spanMs: number) => granted.filter((turn) => time - turn.time < spanMs);
    if (within(cooldownMs).length > 0) return 'global-cooldown';
    if (within(viewerCooldownMs).some((turn) => turn.viewer === viewer)) return 'viewer-cooldown';
    return within(MINUTE_MS).length >= perMinuteLimit ? 'minute-limit' : null;
  }

  /** A grant counts from now on, so that no other reply is let in while this one is being translated. */
  function reserve(viewerKey: string): PublicChatSendReservation {
    const time = now();
    const viewer = viewerKeyOf({ userId: viewerKey });
    const reason = refusalOf(viewer, time);
    if (reason) return { allowed: false, reason };
    const grant = { viewer, time };
    granted = [...granted.filter((turn) => time - turn.time < Math.max(MINUTE_MS, viewerCooldownMs)), grant];
    const giveBack = () => void (granted = granted.filter((turn) => turn !== grant));
    return { allowed: true, reason: '', turn: { giveBack } };
  }

  return Object.freeze({ reserve, reset: () => void (granted = []) });
}

export type PublicChatSendGuard = ReturnType<typeof createPublicChatSendGuard>;
