// Finds a line to a provider that has died without a close. Otherwise nobody would notice before someone speaks.
import type { WebSocket } from 'ws';
import { systemTimers, type Timer, type Timers } from '../shared/timers.ts';
import { isOpen, monotonicMs } from './provider-socket.ts';

/** So often, because a line can die right behind a long upload, and nobody should wait for what has arrived already. */
const CHECK_INTERVAL_MS = 500;
/**
 * Counted in checks: a computer that slept, or was busy, has missed no answer. After a Wi-Fi gap of three seconds a sound
 * line is back only when the system sends for the fourth time, 4.5 seconds after the first loss.
 */
const SILENT_CHECKS = 9;
/**
 * The slower a line answers, the later the system sends again what was lost. On one that the seller's own stream fills, a gap of
 * three seconds lasts longer by the time of so many answers.
 */
const ANSWERS_TO_RECOVER = 4;
/**
 * With more, a dead line would outlast the twelve seconds that the page gives a spoken sentence. That then counts as one which the
 * voice cannot end, and is not said again.
 */
const LONGEST_ANSWER_MS = 600;
const AVERAGED_ANSWERS = 32;
/** What a line that can just carry the seller's speech takes from one check to the next. */
const SLOWEST_BYTES_PER_CHECK = 16_000;

/**
 * Ends the socket when nothing at all comes through it any more, which its owner sees as an ordinary close. A server that
 * has never answered a ping is not judged. Call the returned function when you close the socket yourself.
 */
export function watchLine(socket: WebSocket, timers: Timers = systemTimers, now = monotonicMs): () => void {
  let checks: Timer | undefined;
  const stop = () => timers.clearTimer(checks);

  socket.on('upgrade', ({ socket: line }) => {
    /** Each ping says how much was sent before it, so the answer says how much has arrived. */
    let arrivedBytes = NaN;
    let waitingBytes = 0;
    let readBytes = 0;
    let silentChecks = 0;
    /** How long the line takes for an answer, on average. */
    let answerMs = NaN;

    function check(): void {
      if (!isOpen(socket)) return;
      const isAlive = line.bytesRead > readBytes;
      readBytes = line.bytesRead;
      silentChecks = isAlive ? 0 : silentChecks + 1;
      // The next ping waits behind all that is still under way, on a slow line for many seconds.
      if (isAlive) waitingBytes = line.bytesWritten - arrivedBytes;
      const slowness = waitingBytes / SLOWEST_BYTES_PER_CHECK + (ANSWERS_TO_RECOVER * answerMs) / CHECK_INTERVAL_MS;
      if (silentChecks > SILENT_CHECKS + slowness) socket.terminate();
      else socket.ping(`${line.bytesWritten} ${now()}`);
    }

    function takeAnswer(ping: Buffer): void {
      const [sentBefore, askedAtMs] = ping.toString().split(' ').map(Number);
      arrivedBytes = sentBefore!;
      const takenMs = Math.min(now() - (askedAtMs ?? now()), LONGEST_ANSWER_MS);
      answerMs = Number.isNaN(answerMs) ? takenMs : answerMs + (takenMs - answerMs) / AVERAGED_ANSWERS;
    }

    // Also at once: a VPN that changes its node can end the new line, too, before the first check.
    socket.on('open', check);
    checks = timers.setRepeatingTimer(check, CHECK_INTERVAL_MS);
    socket.on('pong', takeAnswer).on('close', stop);
  });
  return stop;
}
