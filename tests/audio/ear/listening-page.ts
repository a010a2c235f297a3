// A page whose session listens to the real microphone, and that measures how long the session works on it.
import { PageSession, type SessionOrder } from '../page-session.ts';

let live: PageSession;
let startedAtMs = 0;
let firstSoundAtMs: number | undefined;
let busyMs = 0;

export async function listen(order: SessionOrder): Promise<void> {
  live = await PageSession.prepare(order);
  live.overhear = (listener) => (channels, ageMs) => {
    const atMs = performance.now();
    listener(channels, ageMs);
    busyMs += performance.now() - atMs;
    if (channels[0]!.some((sample) => Math.abs(sample) > 1e-5)) firstSoundAtMs ??= atMs;
  };
  await live.begin();
  startedAtMs = performance.now();
}

export const timesOf = (type: string) => live.events.filter((event) => event.type === type).map(({ atMs }) => atMs);

/** The first sound is where the recording began. */
export async function heard() {
  const shareOfCore = busyMs / (performance.now() - startedAtMs);
  await live.session.pause();
  return { events: live.events, firstSoundAtMs: firstSoundAtMs!, shareOfCore };
}
