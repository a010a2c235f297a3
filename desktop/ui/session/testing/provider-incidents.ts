// What a provider in trouble does for a while, although it can be reached.
import type { Random } from '../../../src/shared/testing/seeded-random.ts';
import type { FarSocket, ScriptedProvider } from './scripted-provider.ts';

const UNAVAILABLE = { type: 'error', error: { code: 'service_unavailable', message: 'Service unavailable' } };
const LIMITED = { type: 'error', error: { code: 'rate_limit_exceeded', message: 'Too many requests' } };
const LATEST_END_MS = 3000;
const ANSWER_MS = 300;

type Trouble = (socket: FarSocket, random: Random) => void;

/** What happens to each session after it was confirmed. */
const TROUBLES: readonly Trouble[] = [
  (socket, random) => socket.later(random(LATEST_END_MS), () => socket.receive(UNAVAILABLE)),
  (socket, random) => socket.later(random(LATEST_END_MS), () => socket.hangUp(1011)),
  (socket) => (socket.spoilt = () => socket.later(ANSWER_MS, () => socket.receive(LIMITED))),
  (socket) => (socket.spoilt = () => socket.later(ANSWER_MS, () => socket.hangUp(1011))),
  // It hangs.
  (socket) => (socket.spoilt = () => {}),
];

function strikeAll(provider: ScriptedProvider, trouble: (socket: FarSocket) => void): void {
  provider.incident = trouble;
  for (const socket of provider.translationSockets) if (socket.isOpen) trouble(socket);
}

const INCIDENTS: readonly ((provider: ScriptedProvider, random: Random) => void)[] = [
  ...TROUBLES.map(
    (trouble) => (provider: ScriptedProvider, random: Random) =>
      strikeAll(provider, (socket) => trouble(socket, random)),
  ),
  (provider) => {
    provider.answerHandshake = (socket) => socket.receive(LIMITED);
    provider.socket.hangUp();
  },
  // It hears nothing, and later goes on with what is said then.
  (provider) => void (provider.silent = true),
];

/** Begins an incident of any kind, which ends after `durationMs`. */
export function beginIncident(provider: ScriptedProvider, random: Random, durationMs: number): void {
  INCIDENTS[random(INCIDENTS.length)]!(provider, random);
  provider.clock.setTimer(() => {
    Object.assign(provider, { incident: null, answerHandshake: null, silent: false });
  }, durationMs);
}
