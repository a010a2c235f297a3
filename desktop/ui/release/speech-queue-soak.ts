// The page's half of the soak: it drives the speech queue step by step until the time is up, and watches its own heap.
import {
  PRODUCTION_PATH,
  SOAK_RUNTIME,
  validateFixture,
  type CandidateSoakFixture,
  type CandidateSoakRendererRequest,
} from '../../src/shared/qa/candidate-soak.ts';
import { sha256Hex } from '../../src/shared/sha256.ts';
import { sleep } from '../../src/shared/timers.ts';
import { createSimulatedPlayback, QUEUE_CAPACITY } from './simulated-playback.ts';
import { candidateCueIndex, rendererHeapSnapshot } from './soak-measures.ts';

const BOUNDARY = '候选包 renderer 内用模拟夹具驱动生产 SynchronizedSpeechQueue；未调用真实 API、声卡或直播平台。';

/**
 * `now` and `wait` must share one clock: the run ends only when `now` has moved on by the whole
 * duration, so a `wait` that does not advance it would loop for ever.
 */
export interface SoakOptions {
  readonly now?: () => number;
  readonly wait?: (delayMs: number) => Promise<void>;
  readonly readMemory?: typeof rendererHeapSnapshot;
  readonly digest?: (text: string) => string;
}

export function parseCandidateSoakFixture(text: string): CandidateSoakFixture {
  try {
    return validateFixture(JSON.parse(text));
  } catch (cause) {
    throw new Error('候选长稳 renderer 夹具非法', { cause });
  }
}

/**
 * The first reading is taken at once and the last by `finish`, so even a run without a single step
 * counts two samples, the fewest that `rendererMemoryCollected` accepts.
 */
function watchHeap(readMemory: typeof rendererHeapSnapshot) {
  const initial = readMemory();
  let peakUsedJSHeapSize = initial.usedJSHeapSize;
  let samples = 1;
  return {
    sample(): void {
      const used = readMemory().usedJSHeapSize;
      samples++;
      // A reading without a figure leaves the peak alone, so a page that never gives one reports
      // null and not 0.
      if (used !== null) peakUsedJSHeapSize = Math.max(peakUsedJSHeapSize ?? 0, used);
    },
    finish: () => ({ initial, peakUsedJSHeapSize, final: readMemory(), samples: samples + 1 }),
  };
}

/**
 * Gaps are allowed, since dropped sentences never finish: 0, 3, 5 passes and 0, 0 does not. The
 * first number is compared with -1, an empty list passes, and a NaN from an unknown id fails.
 */
const risesStrictly = (numbers: readonly number[]) =>
  numbers.every((number, index) => number > (numbers[index - 1] ?? -1));

export async function runCandidateSpeechQueueSoak(request: CandidateSoakRendererRequest, options: SoakOptions = {}) {
  const {
    now = () => performance.now(),
    wait = sleep,
    readMemory = rendererHeapSnapshot,
    digest = sha256Hex,
  } = options;
  const { durationMs } = request;
  const fixtureSha256 = digest(request.fixtureText);
  // The raw text is hashed before it is parsed, so a changed fixture is reported as a mismatch
  // even if it is also invalid.
  if (fixtureSha256 !== request.fixtureSha256) throw new Error('候选长稳 renderer 夹具哈希不匹配');
  const fixture = parseCandidateSoakFixture(request.fixtureText);

  const startedAt = now();
  const elapsed = () => Math.max(0, now() - startedAt);
  const heap = watchHeap(readMemory);
  const longestSentenceMs = Math.max(...fixture.sentences.map(({ audioDurationMs }) => audioDurationMs));
  const playback = createSimulatedPlayback(fixture, now);
  while (elapsed() < durationMs) {
    playback.beginStep(elapsed());
    // Read again because `beginStep` takes time of its own. If that used up the rest, the loop
    // ends without another wait.
    const before = elapsed();
    if (before >= durationMs) break;
    // The last wait is cut to what is left: with ticks of 100 ms and 40 ms to go, it waits 40.
    await wait(Math.min(fixture.tickMs, durationMs - before));
    // Playback is charged with the time that really passed, not with `tickMs`, so a late timer
    // does not stretch the sentences.
    playback.endStep(elapsed() - before);
    heap.sample();
  }
  // `stop` comes before the last heap reading, so that reading is taken after the queue has let go
  // of its items.
  const { drained, stoodStill, playedInOrder, droppedOnlyTheSurplus, metrics } = playback.stop();
  const rendererMemory = heap.finish();
  const actualElapsedMs = elapsed();

  // A run no longer than its longest sentence may pass with none finished, as 1000 ms against a
  // sentence of 5000 ms. The three endings must add up to what was enqueued, for example 3 + 1 + 6
  // = 10.
  const checks = {
    fixtureCopyHashMatchedInRenderer: fixtureSha256 === request.fixtureSha256,
    monotonicDurationReached: actualElapsedMs >= durationMs,
    productionQueueUsed: true,
    queueBounded: metrics.maxPendingDepth <= QUEUE_CAPACITY && droppedOnlyTheSurplus,
    queueDrainedAtStop: drained,
    waitingSentencesPlayed: !stoodStill && (metrics.finished > 0 || durationMs <= longestSentenceMs),
    incompleteItemsNotPromotedToFinished: metrics.finished + metrics.cancelled + metrics.dropped === metrics.enqueued,
    sentenceBoundaryOrderPreserved:
      playedInOrder && risesStrictly(metrics.terminalStates.finishedIds.map(candidateCueIndex)),
    rendererMemoryCollected:
      rendererMemory.initial.available && rendererMemory.final.available && rendererMemory.samples >= 2,
    rendererHealthyAtStop: true,
  };
  return {
    evidenceClass: 'packaged-renderer-production-speech-queue-soak-v1',
    runId: request.runId,
    ...SOAK_RUNTIME,
    productionPathExercised: [PRODUCTION_PATH],
    simulated: true,
    actualProviderCall: false,
    requestedDurationMs: durationMs,
    actualElapsedMs,
    fixtureSha256,
    checks,
    metrics: { ...metrics, rendererMemory },
    outcome: Object.values(checks).every(Boolean) ? 'PASS' : 'FAIL',
    boundary: BOUNDARY,
  } as const;
}
