/*
 * Runs the soak on a made-up clock that moves only when the soak waits, so ten seconds of playing
 * take no real time and the counts come out exact. The first tests fix how many sentences finish,
 * are cancelled or are dropped. The next ones break one method of the real queue at a time and
 * expect the matching check to fail. The last ones go through `createReleaseModes` with a host
 * that gives a fixed answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { soakFixture } from '../../src/qa/testing/soak-fixture.ts';
import type { CandidateSoakRendererRequest } from '../../src/shared/qa/candidate-soak.ts';
import { sha256Hex } from '../../src/shared/sha256.ts';
import { SynchronizedSpeechQueue } from '../audio/speech-core/speech-queue.ts';
import { createReleaseModes } from './release-modes.ts';
import { runCandidateSpeechQueueSoak } from './speech-queue-soak.ts';

/**
 * One sentence falls due per tick. The digest is taken from the very text that is sent, so the run
 * gets past its hash check.
 */
function requestFor(durationMs: number, tickMs = 100, audioDurationMs = 250) {
  const sentences = ['a', 'b'].map((id) => ({ id, audioDurationMs }));
  const fixtureText = JSON.stringify({ ...soakFixture, tickMs, interSentenceMs: tickMs, sentences });
  return {
    runId: 'run',
    durationMs,
    fixtureText,
    fixtureSha256: sha256Hex(fixtureText),
  } as CandidateSoakRendererRequest;
}

/** Each wait takes `slowness` times as long as it should, and the heap is as large as the time. */
function soak(request: CandidateSoakRendererRequest, slowness = 1) {
  let time = 0;
  return runCandidateSpeechQueueSoak(request, {
    now: () => time,
    wait: async (delayMs) => void (time += delayMs * slowness),
    readMemory: () => ({ available: true, usedJSHeapSize: time, totalJSHeapSize: null, jsHeapSizeLimit: null }),
  });
}

/**
 * In the first row a sentence of 250 ms takes three ticks of 100 ms, so three finish by 900 ms.
 * The tenth step then enqueues the tenth sentence and starts the fourth, which is cancelled at
 * 1000 ms; the six still waiting are dropped. In the last row each wait lasts 500 ms, so the
 * second step enqueues five sentences at once.
 */
const runs = [
  // request, slowness, enqueued, finished, cancelled, dropped, most pending
  [requestFor(1000), 1, 10, 3, 1, 6, 6],
  [requestFor(10_000, 10), 1, 1000, 40, 0, 960, 16],
  [requestFor(1000, 100, 5000), 1, 10, 0, 1, 9, 9],
  [requestFor(1000), 5, 6, 2, 0, 4, 4],
] as const;
for (const [request, slowness, enqueued, finished, cancelled, dropped, maxPendingDepth] of runs)
  test(`of ${enqueued} sentences ${finished} finish, ${cancelled} are cancelled and ${dropped} dropped`, async () => {
    assert.partialDeepStrictEqual(await soak(request, slowness), {
      actualElapsedMs: request.durationMs,
      metrics: {
        enqueued,
        finished,
        cancelled,
        dropped,
        maxPendingDepth,
        maxOutstandingItems: maxPendingDepth + 1,
        rendererMemory: { peakUsedJSHeapSize: request.durationMs },
      },
      outcome: 'PASS',
    });
  });

/**
 * Taken before any test replaces them. Calling `this.enqueue` inside a broken version would call
 * that broken version again without end.
 */
const { dequeueForSynthesis, enqueue } = SynchronizedSpeechQueue.prototype;

function passOverTheOldest(this: SynchronizedSpeechQueue) {
  const oldest = dequeueForSynthesis.call(this);
  return dequeueForSynthesis.call(this) ?? oldest;
}

/**
 * Drops the newest item while far fewer than 16 wait. The depth stays within its limit, so
 * `queueBounded` can fail only through `droppedOnlyTheSurplus`.
 */
function dropAboveThree(this: SynchronizedSpeechQueue, text: string) {
  const item = enqueue.call(this, text);
  return this.getSnapshot().pendingItems > 3 ? this.drop(item.id) : item;
}

const faults = [
  ['plays a later sentence first', 'dequeueForSynthesis', passOverTheOldest, 'sentenceBoundaryOrderPreserved'],
  ['drops sentences although it has room', 'enqueue', dropAboveThree, 'queueBounded'],
  ['keeps its waiting items', 'dropPending', () => [], 'queueDrainedAtStop'],
  ['never plays', 'dequeueForSynthesis', () => null, 'waitingSentencesPlayed'],
  ['holds on to what has ended', 'forget', () => {}, 'queueDrainedAtStop'],
] as const;
for (const [what, method, broken, check] of faults)
  test(`a queue that ${what} fails the run`, async (t) => {
    // The mock belongs to this test's context and is undone when the test ends, so the next fault
    // starts from the real queue.
    t.mock.method(SynchronizedSpeechQueue.prototype, method, broken);
    const { checks, outcome } = await soak(requestFor(1000));
    assert.equal(checks[check], false);
    assert.equal(outcome, 'FAIL');
  });

function modesOf(answer: object) {
  const submitted: object[] = [];
  const submit = async (evidence: object) => (submitted.push(evidence), answer as never);
  return {
    submitted,
    ...createReleaseModes({ submitPackagedCandidateSoak: submit, submitPackagedCuePlannerSmoke: submit }),
  };
}

test('a page whose run throws tells the host with an empty record', async () => {
  const faults = [
    [{ fixtureSha256: sha256Hex('other') }, /夹具哈希不匹配/],
    [{ fixtureText: '{}', fixtureSha256: sha256Hex('{}') }, /夹具非法/],
  ] as const;
  // The first fault stops at the hash. The second carries the right digest of `{}`, so it gets as
  // far as the fixture's own validation.
  for (const [fault, refusal] of faults) {
    const { submitted, runCandidateSoak } = modesOf({});
    await assert.rejects(runCandidateSoak({ controlledCandidateSoak: { ...requestFor(0), ...fault } }), refusal);
    assert.deepEqual(submitted, [{}]);
  }
});

test('without heap figures the run fails, and the host must answer with that outcome', async () => {
  const reply = { controlledCandidateSoak: requestFor(0) };
  // Node has no `performance.memory`, so the outcome is `FAIL`. It still returns true, because the
  // host agreed with it.
  assert.equal(await modesOf({ runId: 'run', outcome: 'FAIL' }).runCandidateSoak(reply), true);
  await assert.rejects(modesOf({ runId: 'run', outcome: 'PASS' }).runCandidateSoak(reply), /没有被候选主进程接受/);
});
