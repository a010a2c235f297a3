// What can go wrong with a provider, in words that all the stand-ins understand.

export type Frame = string | Uint8Array;

/** The WebSocket never opens. */
export type OpeningFault =
  /** `unfinished`: more of the body seems to follow. */
  | { readonly kind: 'refuse'; readonly status: number; readonly body?: string; readonly unfinished?: boolean }
  | { readonly kind: 'drop-opening' }
  | { readonly kind: 'hold-opening' };

/** Strikes an open connection. Its times are plain milliseconds, whatever the server's time scale. */
export type LineFault =
  /** Still listens, but never says anything again. */
  | { readonly kind: 'silent' }
  /** Ends the connection without a close frame. */
  | { readonly kind: 'drop' }
  | { readonly kind: 'close'; readonly code: number; readonly reason?: string }
  /** Neither reads nor writes, for ever or for a while; then it catches up. */
  | { readonly kind: 'stall'; readonly forMs?: number }
  /** Every frame is late by the same time. */
  | { readonly kind: 'slow'; readonly byMs: number }
  /** A translation is whole before its source; a synthesis ends before its last piece of sound. */
  | { readonly kind: 'out-of-order' }
  /** Sound comes a second at a time, at three times real time. */
  | { readonly kind: 'bursts' }
  /** Everything but the sound. */
  | { readonly kind: 'no-audio' }
  /** One such frame in the service's own framing; the conversation goes on. */
  | { readonly kind: 'malformed' | 'oversized' | 'unknown' }
  /** The service's error event, or the older form that stands outside its events. */
  | { readonly kind: 'error' | 'legacy-error'; readonly message?: string }
  /** Exactly this frame. */
  | { readonly kind: 'frame'; readonly frame: Frame };

/** Without `afterMs`, a line fault strikes before the server has said a word. */
export type Fault = OpeningFault | (LineFault & { readonly afterMs?: number });

/** How one service words the faults that are a frame. */
export type FaultFrames = Readonly<
  Record<'malformed' | 'oversized' | 'unknown', () => Frame> &
    Record<'error' | 'legacy-error', (message: string) => Frame>
>;

/** More than any client takes: they allow between 1 and 16 MiB. */
export const OVERSIZED_BYTES = 17 * 1024 * 1024;
