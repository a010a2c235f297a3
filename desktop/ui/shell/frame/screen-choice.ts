// Which screen the frame shows, and when it builds that screen anew.
import { isSessionActive, type ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import type { ShellRoute } from './screen.ts';

export type ScreenName = ShellRoute | 'setup' | 'live' | 'summary';

/** Where the seller has gone. */
export interface Place {
  readonly route: ShellRoute;
  readonly section: string;
  /** The session whose summary the seller has closed. */
  readonly finishedSummaryId: string;
}

export const FIRST_PLACE: Place = { route: 'home', section: 'translation', finishedSummaryId: '' };

/** A change of one of these rebuilds the screen. Everything else reaches a screen through its `update`. */
const TRACKED_FIELDS = [
  'phase',
  'locked',
  'onboarding',
  'checks',
  'outputMode',
  'voiceMuted',
  'ownVoiceMixed',
  'service',
  'language',
  'languages',
  'voice',
  'voices',
  'microphone',
  'microphones',
  'output',
  'subtitle',
  'virtualAudio',
  'voicePreviewAllowed',
  'account',
] as const;

/**
 * These sections read their lists anew after a rebuild, which throws whoever is reading back to the top. So they stay when a
 * device or a check changes, as with the first word that the microphone hears.
 */
const LIST_SECTIONS: readonly string[] = ['terms', 'faq'];
const LIST_FIELDS = ['phase', 'locked', 'service', 'language', 'account'] as const;

/** The set-up takes the place of this route. */
export function inSetup({ authenticated, onboarding, phase }: ShellSnapshot, route: ShellRoute): boolean {
  return !authenticated || (!onboarding.completed && !isSessionActive(phase) && route !== 'account');
}

export function chooseScreen(snapshot: ShellSnapshot, { route, finishedSummaryId }: Place): ScreenName {
  const { phase, session } = snapshot;
  if (inSetup(snapshot, route)) return 'setup';
  if (route !== 'home') return route;
  if (phase === 'live' || phase === 'stopping') return 'live';
  return phase === 'summary' && session.id !== finishedSummaryId ? 'summary' : 'home';
}

/** When this changes, nothing that was on the screen may stay. */
export function shownAccountKey({ authenticated, account, publicBetaEnabled, paidPolicy }: ShellSnapshot): string {
  return JSON.stringify([authenticated, account.id, publicBetaEnabled, paidPolicy]);
}

export function renderKey(snapshot: ShellSnapshot, place: Place): string {
  const { route, section, finishedSummaryId } = place;
  const frame = [shownAccountKey(snapshot), route, section, finishedSummaryId, inSetup(snapshot, route)];
  return JSON.stringify([frame, screenParts(snapshot, place)]);
}

function screenParts(snapshot: ShellSnapshot, { route, section }: Place): unknown {
  // A rebuild of the sign-in form would lose the typed password.
  if (!snapshot.authenticated) return 'sign-in';
  // A rebuild would close the record that is being read, as soon as a headset is unplugged. A session that ends adds one.
  if (route === 'history') return snapshot.phase;
  // A rebuild would wipe off what became of a problem report, as soon as the sale has ended or a device comes back.
  if (route === 'account') return snapshot.account.membershipEndsAt;
  const { available, enabled, connected, problem } = snapshot.publicChat;
  // The live screen stays while the session ends, and with it the last sentences.
  if (route === 'home' && isSessionActive(snapshot.phase)) return [snapshot.phase === 'starting', enabled];
  if (route === 'settings' && LIST_SECTIONS.includes(section))
    return [LIST_FIELDS.map((field) => snapshot[field]), available];
  const tracked = TRACKED_FIELDS.map((field) => snapshot[field]);
  return [tracked, available, enabled, connected, problem, route === 'home' && snapshot.balance];
}
