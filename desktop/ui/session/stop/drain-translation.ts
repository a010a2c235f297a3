// Lets the provider translate all that was said before a stop, reconnecting if need be, and lets the voice play it.
import type { AudioUpload } from '../connection/audio-upload.ts';
import type { ConnectionRecovery } from '../connection/connection-recovery.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import { UPSTREAM_STALL_TIMEOUT_MS } from '../hearing/assumptions.ts';
import type { ProviderHearing } from '../hearing/provider-hearing.ts';
import type { OutputGate } from '../output/output-gate.ts';
import type { SubtitleOutput } from '../output/subtitle-output.ts';
import type { ProviderVoice } from '../output/voices/provider-voice.ts';
import type { SeparateVoice } from '../output/voices/separate-voice.ts';
import type { MessageRouter } from '../sentences/message-router.ts';
import type { FinishDrain, StopDrainResult } from './finish-drain.ts';

const POLL_INTERVAL_MS = 50;
/** An account that has been refused for so long stays refused. A limit on the requests may take a minute to pass. */
const REFUSAL_LASTS_MS = { authentication: 10_000, quota: 90_000 };
/** Time for some attempts of the stop's own. */
const ASKED_AGAIN_MS = 5000;

export interface DrainedParts {
  readonly gate: OutputGate;
  readonly hearing: ProviderHearing;
  readonly link: ProviderLink;
  readonly providerVoice: ProviderVoice;
  readonly recovery: ConnectionRecovery;
  readonly router: MessageRouter;
  readonly separateVoice: SeparateVoice;
  readonly subtitles: SubtitleOutput;
  readonly upload: AudioUpload;
}

export async function drainTranslationOnStop(parts: DrainedParts, drain: FinishDrain): Promise<StopDrainResult> {
  const { gate, hearing, link, recovery, separateVoice } = parts;
  if (link.lost && !hearing.owesSpeech) drain.translated('empty');
  if (drain.receiving) recovery.retryNow();
  separateVoice.retryNow();
  let patienceMs = UPSTREAM_STALL_TIMEOUT_MS;
  let askedLastTime = false;
  for (let waitedMs = 0; drain.receiving; waitedMs += POLL_INTERVAL_MS) {
    if (drain.triesAgain && recovery.isOutage) {
      recovery.pause();
      drain.translated('timeout');
      break;
    }
    const { refusal } = link;
    const staysRefused = refusal !== null && link.refusedMs >= REFUSAL_LASTS_MS[refusal] && waitedMs >= ASKED_AGAIN_MS;
    // On a slow line the answer may still be on its way.
    if (staysRefused && !recovery.connecting) {
      // The last answer may be half a minute old, and the refusal over since.
      if (!askedLastTime) recovery.retryNow();
      else {
        recovery.pause();
        drain.leaveUntranslated();
      }
    } else if (!drain.finishSent) tryToSendFinish(parts, drain);
    // One that is only slow would otherwise be asked anew again and again, and never come to the end.
    else if (providerHangs(parts, drain, patienceMs)) patienceMs *= 2;
    askedLastTime ||= staysRefused;
    await drain.delay(POLL_INTERVAL_MS);
  }

  while (drain.playingAudio) {
    await Promise.race([gate.settled(), drain.result]);
    if (await allPlayed(parts)) drain.audioPlayed();
    await drain.delay(POLL_INTERVAL_MS);
  }
  return drain.result;
}

/** The finish may go out only behind the last byte of audio, and again on a new connection when that one is lost. */
function tryToSendFinish({ hearing, link, recovery, upload }: DrainedParts, drain: FinishDrain): void {
  if (!link.usable) return void recovery.recover();
  hearing.signOfLife.check();
  upload.flushBufferedPcm();
  if (!link.usable || !upload.allSent) return;
  drain.markFinishSent(link.generation);
  try {
    link.socket?.finish();
  } catch {
    recovery.sealAndRecover();
  }
}

/** The seller says nothing more, so a provider that is silent for so long may not answer at all. */
function providerHangs({ hearing }: DrainedParts, drain: FinishDrain, patienceMs: number): boolean {
  if (Math.min(drain.finishWaitedMs, hearing.sinceLastMessageMs) < patienceMs) return false;
  if (hearing.owesSpeech) hearing.signOfLife.giveUp();
  else drain.translated('timeout');
  return true;
}

async function allPlayed({ providerVoice, router, separateVoice, subtitles }: DrainedParts): Promise<boolean> {
  if (router.stream.holdsOutput || providerVoice.player?.isNaturallyIdle() === false || subtitles.beingRead)
    return false;
  return separateVoice.isIdle();
}
