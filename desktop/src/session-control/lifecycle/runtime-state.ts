// Holds the record of the one live session, which defines "live" everywhere, and prevents two concurrent stops.
import { SingleFlight } from '../../shared/async.ts';
import type { EndedRuntimeSession, RuntimeSessionRecord } from '../../shared/session-control/runtime-session.ts';
import type { RuntimeStopResult } from '../../shared/session-control/start-and-stop.ts';
import { isOneOf, textOf, type PlainRecord } from '../../shared/values.ts';

/**
 * Used for original output, where nothing is translated, so whatever provider the request names is
 * ignored.
 */
const WITHOUT_TRANSLATION = {
  provider: 'none',
  primaryProvider: 'none',
  standbyProvider: 'none',
  providerSelectionPolicy: 'none',
  fallbackUsed: false,
  failoverReasonCode: null,
} as const;

/**
 * `provider` is the one in use, while the primary and standby roles stay fixed. Anything but
 * exactly "volcengine" is recorded as "qwen". `fallbackUsed` must be the boolean true, and a
 * reason code that isn't text becomes null.
 */
function providersOf({ provider, fallbackUsed, failoverReasonCode }: PlainRecord) {
  return {
    provider: provider === 'volcengine' ? 'volcengine' : 'qwen',
    primaryProvider: 'volcengine',
    standbyProvider: 'qwen',
    providerSelectionPolicy: 'primary-standby-sequential',
    fallbackUsed: fallbackUsed === true,
    failoverReasonCode: typeof failoverReasonCode === 'string' ? failoverReasonCode.slice(0, 80) : null,
  } as const;
}

function sessionRecord(request: PlainRecord, startedAtMs: number, sequence: number): RuntimeSessionRecord {
  // An unknown or missing mode counts as original, which also decides below that no provider is
  // recorded.
  const outputMode = isOneOf(request.outputMode, ['voice', 'subtitles']) ? request.outputMode : 'original';
  // The number keeps ids apart when two sessions start in the same millisecond. An empty or
  // missing language becomes "en" before the text is cut to 12 characters.
  return {
    id: `desktop-${startedAtMs}-${sequence}`,
    startedAt: new Date(startedAtMs).toISOString(),
    ...(outputMode === 'original' ? WITHOUT_TRANSLATION : providersOf(request)),
    targetLanguage: textOf(request.targetLanguage || 'en').slice(0, 12),
    outputMode,
    proxyKind: isOneOf(request.proxyKind, ['https', 'local']) ? request.proxyKind : 'unset',
  };
}

/** `steadyNow` measures the session, whose end would otherwise lie before its start when the clock is set back. */
export function createRuntimeState(now: () => number = Date.now, steadyNow = now) {
  // Null means that no session runs. Callers get copies, so assigning to a field of a returned
  // record can't alter this one.
  let live: RuntimeSessionRecord | null = null;
  let clockOffsetMs = 0;
  let sequence = 0;
  return Object.freeze({
    start(request: PlainRecord = {}): RuntimeSessionRecord {
      // Thrown before the sequence is raised, so a refused start leaves no gap in the numbers.
      if (live) throw new Error('已有同传会话正在运行');
      const startedAtMs = now();
      // The distance from the steady clock to the wall clock, fixed once per session. `stop` adds
      // it to the steady time, so later wall clock changes don't affect the session's length.
      clockOffsetMs = startedAtMs - steadyNow();
      live = sessionRecord(request, startedAtMs, ++sequence);
      return { ...live };
    },
    // Returns null when nothing is live, so one session yields one ended record. The default
    // applies only to an undefined reason; longer ones are cut to 80 characters.
    stop(reason: unknown = 'user'): EndedRuntimeSession | null {
      if (!live) return null;
      const stoppedAt = new Date(steadyNow() + clockOffsetMs).toISOString();
      const ended = { ...live, stoppedAt, reason: textOf(reason).slice(0, 80) };
      // Cleared last, after the ended record has been built from it. From here a new start is
      // accepted.
      live = null;
      return ended;
    },
    snapshot: (): RuntimeSessionRecord | null => live && { ...live },
  });
}

export type RuntimeSession = ReturnType<typeof createRuntimeState>;

/**
 * Independent of the runtime state above: it knows nothing of sessions and only makes overlapping
 * stops share one promise.
 */
export function createSingleFlightStopCoordinator<Outcome>() {
  const flight = new SingleFlight<Outcome>();
  return Object.freeze({
    // A getter, because a plain property would keep the value from the moment of creation.
    get stopping() {
      return flight.running !== null;
    },
    /** Fails with the running stop's own failure. */
    waitForStop: (): Promise<Outcome | undefined> => flight.running ?? Promise.resolve(undefined),
    /** A call during a running stop returns that stop's result; its own `work` never runs. */
    stop: (work: () => Promise<Outcome>): Promise<Outcome> => flight.run(work),
  });
}

export type RuntimeStopCoordinator = ReturnType<typeof createSingleFlightStopCoordinator<RuntimeStopResult | null>>;
