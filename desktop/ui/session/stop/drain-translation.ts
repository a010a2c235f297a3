// Lets the provider translate all that was said before a stop, reconnecting if need be, and lets the voice play it.
import type { Parts } from '../session-parts.ts';
import type { FinishDrain, StopDrainResult } from './finish-drain.ts';

const POLL_INTERVAL_MS = 50;

export type DrainedParts = Parts<
  'gate' | 'link' | 'providerVoice' | 'recovery' | 'router' | 'separateVoice' | 'upload'
>;

export async function drainTranslationOnStop(parts: DrainedParts, drain: FinishDrain): Promise<StopDrainResult> {
  const { gate, recovery, router, upload } = parts;
  const { pendingBytes, unconfirmedBytes } = upload.buffered;
  if (recovery.active && pendingBytes + unconfirmedBytes === 0 && router.stream.nothingLeft) drain.empty();
  if (drain.receiving) recovery.retryNow();
  while (drain.receiving && !tryToSendFinish(parts, drain)) await drain.delay(POLL_INTERVAL_MS);

  await drain.upstream;
  await Promise.race([gate.epoch.settled(), drain.result]);
  while (drain.playingAudio) {
    if (await allPlayed(parts)) drain.audioPlayed();
    await drain.delay(POLL_INTERVAL_MS);
  }
  return drain.result;
}

/** The finish may go out only behind the last byte of audio. */
function tryToSendFinish({ link, recovery, upload }: DrainedParts, drain: FinishDrain): boolean {
  if (link.usable) upload.flushBufferedPcm();
  else void recovery.recover();
  if (!link.usable || !upload.allSent) return false;
  upload.close();
  drain.markFinishSent(link.generation);
  try {
    link.socket?.send({ type: 'session.finish' });
  } catch {
    drain.socketClosed(link.generation);
  }
  return true;
}

async function allPlayed({ providerVoice, router, separateVoice }: DrainedParts): Promise<boolean> {
  if (router.stream.holdsOutput || providerVoice.player?.isNaturallyIdle() === false) return false;
  return (await separateVoice.player?.waitForPlaybackIdle(0)) ?? true;
}
