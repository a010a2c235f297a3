// When each fault holds. Of several, the first in the list of the faults is told.
import type { AccountRefusal } from '../../src/shared/providers/account-refusal.ts';
import { LIVE_FAULTS, type StandingFault } from '../messages/live-notices.ts';
import type { SessionParts } from './session-parts.ts';

/** The attempts that a provider may refuse before the seller is told. */
const PASSING_REFUSALS: Readonly<Record<AccountRefusal, number>> = {
  // An open connection may end with such an error only because it was old.
  authentication: 1,
  // A limit on the requests, or on the connections at a time, often passes by itself. These take seven seconds.
  quota: 3,
};
/** They take a minute at least. Then the seller may rather change to another service than wait. */
const PASSING_FAILURES = 6;

const isRefused = ({ link, recovery }: SessionParts, reason: AccountRefusal) =>
  link.refusal === reason && (recovery.paused || recovery.attempt > PASSING_REFUSALS[reason]);

const neverBegan = ({ link, recovery }: SessionParts) => recovery.paused && !link.everReady;

const HOLDS: Readonly<Record<StandingFault, (parts: SessionParts) => boolean>> = {
  keyRefused: (parts) => isRefused(parts, 'authentication'),
  quotaSpentFromStart: (parts) => isRefused(parts, 'quota') && parts.recovery.paused,
  quotaSpent: (parts) => isRefused(parts, 'quota'),
  settingsRefused: (parts) => neverBegan(parts) && parts.link.refusesSettings,
  neverConnected: neverBegan,
  serviceAway: ({ ctx, hearing, recovery }) =>
    ((recovery.isOutage && recovery.attempt > PASSING_FAILURES) || hearing.translatesNothing) &&
    // Without a network there is nothing to change to, and the seller is told of that.
    ctx.window.facts().membershipReachable,
  microphoneLost: ({ microphoneRecovery }) => microphoneRecovery.fault === 'microphoneLost',
  microphoneForbidden: ({ microphoneRecovery }) => microphoneRecovery.fault === 'microphoneForbidden',
  microphoneTaken: ({ microphoneRecovery }) => microphoneRecovery.fault === 'microphoneTaken',
  captureStopped: ({ microphone, microphoneRecovery }) =>
    microphoneRecovery.fault === 'captureStopped' || microphone.captureStopped,
  microphoneMuted: ({ microphone }) => microphone.isMuted,
  outputLost: ({ output }) => output.deviceLost,
  voiceRefused: ({ separateVoice }) => separateVoice.fault === 'authentication',
  voiceUnpaid: ({ separateVoice }) => separateVoice.fault === 'quota',
  voiceUnavailable: ({ separateVoice }) => separateVoice.fault !== null,
  voiceStopped: ({ providerVoice, progress }) => providerVoice.spent || progress.voiceMissing,
};

export function standingFault(parts: SessionParts): StandingFault | null {
  // A session that has ended gave up its connection and its devices itself.
  if (parts.gate.stopping) return null;
  const held = parts.ctx.window.facts().inputHeld ? 'paused' : 'running';
  const words = parts.ending.begun ? 'ending' : held;
  const faults = Object.keys(LIVE_FAULTS) as StandingFault[];
  // One without words is of no concern now, and must not hide another.
  return faults.find((fault) => LIVE_FAULTS[fault][words] !== '' && HOLDS[fault](parts)) ?? null;
}
