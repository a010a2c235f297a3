/*
 * Checks how the two parsers turn a command line into a request: which value wins, how numbers are
 * kept within limits, and when the result is null.
 */
import assert from 'node:assert/strict';
import { resolve } from 'node:path';
import { test } from 'node:test';
import { parseRealApiSmoke, parseStartupSmoke } from './smoke-switches.ts';

/**
 * The value -5 counts as given and is clamped, to 0 or to 5000. Both 0 and a quoted number fall
 * back to the default, so the recording becomes 20,000.
 */
const times = [
  // given, hold, duration
  ['20000', 15_000, 20_000],
  ['1000', 1000, 5000],
  ['100000', 15_000, 90_000],
  ['-5', 0, 5000],
  ['0', 0, 20_000],
  ['"6000"', 0, 20_000],
] as const;
for (const [given, holdMs, durationMs] of times)
  test(`${given} ms gives a hold of ${holdMs} and a recording of ${durationMs}`, () => {
    assert.equal(parseStartupSmoke(['--smoke-test=a.json', `--smoke-hold-ms=${given}`])?.holdMs, holdMs);
    assert.equal(
      parseRealApiSmoke(['--real-api-smoke=b.json', `--real-api-duration-ms=${given}`])?.durationMs,
      durationMs,
    );
  });

test('the first value counts, without its quotes', () => {
  const argv = [
    '--real-api-smoke="out/my run.json"',
    '--real-api-smoke=second.json',
    '--real-api-source=speech.pcm',
    '--proxy-base-url=https://proxy.test/?a=b',
    '--real-api-memory-source="连衣裙"',
  ];
  // Without `--smoke-test=` there is no start-up smoke, whatever other switches are present.
  assert.equal(parseStartupSmoke(argv), null);
  assert.deepEqual(parseRealApiSmoke(argv), {
    evidencePath: resolve('out/my run.json'),
    sourcePath: resolve('speech.pcm'),
    proxyBaseUrl: 'https://proxy.test/?a=b',
    durationMs: 20_000,
    memorySource: '连衣裙',
    memoryTarget: '',
  });
});
