// The server's end of one open socket: it keeps the time and carries out the faults, so that a service only talks.
import type { WebSocket } from 'ws';
import type { Timer, Timers } from '../../desktop/src/shared/timers.ts';
import type { FaultFrames, Frame, LineFault } from './faults.ts';

export interface Line {
  send(frame: Frame): void;
  /** Closes in order, after everything that was sent. */
  finish(code?: number, reason?: string): void;
  /** Lets the service's time pass. On a closed socket it never ends, and so ends whatever waits for it. */
  wait(ms: number): Promise<void>;
  suffers(kind: LineFault['kind']): boolean;
}

export function createLine(socket: WebSocket, timers: Timers, timeScale: number) {
  const pending = new Set<Timer>();
  const suffered = new Set<LineFault['kind']>();
  let lagMs = 0;
  let stalled: (() => void)[] | null = null;
  socket.on('close', () => pending.forEach((timer) => timers.clearTimer(timer)));

  /** Without a delay it runs before this returns. */
  function after(ms: number, run: () => void): void {
    if (socket.readyState !== socket.OPEN) return;
    if (ms <= 0) return run();
    const timer = timers.setTimer(() => {
      pending.delete(timer);
      run();
    }, ms);
    pending.add(timer);
  }

  function deliver(act: () => void): void {
    if (suffered.has('silent')) return;
    after(lagMs, () => (stalled ? stalled.push(act) : act()));
  }

  function stall(forMs: number | undefined): void {
    stalled ??= [];
    socket.pause();
    if (forMs === undefined) return;
    after(forMs, () => {
      for (const act of stalled ?? []) act();
      stalled = null;
      socket.resume();
    });
  }

  function strike(fault: LineFault, frames: FaultFrames): void {
    suffered.add(fault.kind);
    switch (fault.kind) {
      case 'drop':
        return socket.terminate();
      case 'close':
        return closeWith(socket, fault.code, fault.reason);
      case 'stall':
        return stall(fault.forMs);
      case 'slow':
        lagMs = fault.byMs;
        return;
      case 'malformed':
      case 'oversized':
      case 'unknown':
        return socket.send(frames[fault.kind]());
      case 'error':
      case 'legacy-error':
        return socket.send(frames[fault.kind](fault.message ?? 'Internal server error.'));
      case 'frame':
        return socket.send(fault.frame);
      case 'silent':
      case 'out-of-order':
      case 'bursts':
      case 'no-audio':
        // These change what is sent from now on, by having been suffered.
        return;
    }
  }

  const line: Line = {
    send: (frame) => deliver(() => socket.send(frame)),
    finish: (code = 1000, reason) => deliver(() => socket.close(code, reason)),
    wait: (ms) => new Promise((resolve) => after(ms * timeScale, resolve)),
    suffers: (kind) => suffered.has(kind),
  };
  return { line, after, strike };
}

/** Two codes are never sent: a peer sees 1005 when the close frame has no code, and 1006 when there is no frame. */
function closeWith(socket: WebSocket, code: number, reason: string | undefined): void {
  if (code === 1006) socket.terminate();
  else if (code === 1005) socket.close();
  else socket.close(code, reason);
}
