/*
 * Gives readLaunchOptions complete argument lists and compares the parsed result with literal
 * values. One table covers the limits of the two millisecond options, and a single test covers
 * quotes, paths and absent values.
 */
import assert from 'node:assert/strict';
import { resolve } from 'node:path';
import { test } from 'node:test';
import { readLaunchOptions } from './launch-options.ts';

/**
 * The hold is expected to stay within 0 to 15000 and the recording within 5000 to 90000. Zero and
 * text that is no number give the recording its default of 20000, while -5 is raised to 5000.
 */
const times = [
  // given, hold, duration
  ['20000', 15_000, 20_000],
  ['1000', 1000, 5000],
  ['100000', 15_000, 90_000],
  ['-5', 0, 5000],
  ['0', 0, 20_000],
  ['abc', 0, 20_000],
] as const;
for (const [given, holdMs, durationMs] of times)
  test(`${given} ms gives a hold of ${holdMs} and a recording of ${durationMs}`, () => {
    const runs = ['--smoke-test=a.json', '--real-api-smoke=b.json'];
    const options = readLaunchOptions([...runs, `--smoke-hold-ms=${given}`, `--real-api-duration-ms=${given}`]);
    assert.partialDeepStrictEqual(options, { smokeTest: { holdMs }, realApiSmoke: { durationMs } });
  });

test('values lose their quotes, paths become absolute, and a run without an evidence path is none', () => {
  const { smokeTest, realApiSmoke } = readLaunchOptions([
    '--smoke-test=',
    '--real-api-smoke="out/my run.json"',
    '--real-api-source=speech.wav',
    '--proxy-base-url=https://proxy.test/?a=b',
    '--real-api-memory-source="连衣裙"',
  ]);
  assert.equal(smokeTest, null);
  assert.deepEqual(realApiSmoke, {
    evidencePath: resolve('out/my run.json'),
    sourcePath: resolve('speech.wav'),
    proxyBaseUrl: 'https://proxy.test/?a=b',
    durationMs: 20_000,
    memorySource: '连衣裙',
    memoryTarget: '',
  });
});
