/*
 * Tests the way from the soak's switches to the request for the page, and the sampler of
 * main-process memory. Each case begins with a valid isolated folder and changes one thing, so the
 * expected message tells which rule refused it. The limits are tried on both sides, with the last
 * accepted value and the first refused one. The sampler runs on a manual clock with prepared
 * readings.
 */
import assert from 'node:assert/strict';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { noFileLinks } from '../../base/testing/file-links.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { parseControlledPackagedSmokeUserData } from '../modes/packaged-smoke-user-data.ts';
import { isolatedFolder } from '../testing/mode-hosts.ts';
import { prepareSoak, soakFixture } from '../testing/soak-fixture.ts';
import {
  CONTROLLED_SOAK_FLAG,
  parseControlledCandidateSoak,
  prepareCandidateSoakRendererRequest,
} from './candidate-soak-runtime.ts';
import { createCandidateSoakMainMemoryCollector } from './memory-sampler.ts';

/**
 * Gives a valid command line for a fresh folder, together with parsers that take it whole or with
 * one switch's value replaced.
 */
function soakFolder(t: TestContext, fixture?: string) {
  const { path, switches } = isolatedFolder(t, 'candidate-soak-1/profile');
  const argv = prepareSoak(path, 100, fixture);
  const parse = (given = argv) => parseControlledCandidateSoak(given, parseControlledPackagedSmokeUserData(switches))!;
  function parseWith(name: string, value: string) {
    // Must match the switch exactly. A wrong name would replace nothing, and the valid line would
    // be parsed instead.
    const prefix = `--candidate-soak-${name}=`;
    return parse(argv.map((given) => (given.startsWith(prefix) ? prefix + value : given)));
  }
  return { path, argv, parse, parseWith };
}

test('takes the switches up to their limits', (t) => {
  const { parse, parseWith } = soakFolder(t);
  assert.equal(parse().durationMs, 100);
  // Quotes around the number are accepted here, and 7,200,000 is the longest duration allowed.
  assert.equal(parseWith('duration-ms', '"7200000"').durationMs, 7_200_000);
  for (const length of [8, 100]) parseWith('run-id', `candidate-soak-${'a'.repeat(length)}`);
});

test('refuses switches that are doubled, missing, out of range or outside the folder', (t) => {
  const { path, argv, parse, parseWith } = soakFolder(t);
  assert.throws(() => parse([...argv, CONTROLLED_SOAK_FLAG]), /仅允许在受控隔离/);
  // `argv[1]` is the duration switch, so this line holds it twice. The next case drops the last
  // switch, which is the run id.
  assert.throws(() => parse([...argv, argv[1]!]), /--candidate-soak-duration-ms= 必须且只能出现一次/);
  assert.throws(() => parse(argv.slice(0, -1)), /--candidate-soak-run-id= 必须且只能出现一次/);
  // An empty duration becomes 0 and falls below 100. The evidence path may not be the folder
  // itself, a sibling whose name merely begins alike, or a path that `..` leads outside. The
  // missing fixture lies inside, so it gets as far as the file check.
  const cases = [
    ['duration-ms', ['99', '7200001', '100.5', ''], /时长非法/],
    ['run-id', ['candidate-soak-abc', 'candidate-soak-Abcdefgh', `candidate-soak-${'a'.repeat(101)}`], /runId 非法/],
    ['evidence', [path, `${path}-beside.json`, `${path}/../e.json`], /必须位于隔离 userData 内/],
    ['fixture', [import.meta.filename], /必须位于隔离 userData 内/],
    ['fixture', [join(path, 'missing.json')], /ENOENT/],
  ] as const;
  for (const [name, values, refusal] of cases)
    for (const value of values) assert.throws(() => parseWith(name, value), refusal, value);
});

test('refuses a fixture behind a link', { skip: noFileLinks }, (t) => {
  const { path, parse, parseWith } = soakFolder(t);
  const link = join(path, 'link.json');
  symlinkSync(parse().fixturePath, link);
  // The link and its target both lie inside the folder, so the place is fine. It is refused
  // because the link itself is not a regular file.
  assert.throws(() => parseWith('fixture', link), /受控普通文件/);
});

const [sentence] = soakFixture.sentences;
/**
 * Strings are written as they stand, and objects are laid over the valid fixture. The first two,
 * empty and one byte over 1,048,576, already fail in the parser. The rest get through it and fail
 * when the request is prepared.
 */
const fixtures: [object | string, RegExp][] = [
  ['', /受控普通文件/],
  [' '.repeat(1_048_577), /受控普通文件/],
  ['{"cut', /JSON/],
  [{ simulated: 'true' }, /只接受显式/],
  [{ sentences: [sentence] }, /只接受显式/],
  [{ tickMs: 5 }, /节拍非法/],
  [{ interSentenceMs: 19 }, /节拍非法/],
  [{ sentences: [sentence, { id: 'b', audioDurationMs: 0 }] }, /句子非法/],
  [{ sentences: [sentence, { id: 0, audioDurationMs: 1 }] }, /句子非法/],
];
test('refuses a bad fixture', (t) => {
  for (const [fault, refusal] of fixtures) {
    const { parse } = soakFolder(t, typeof fault === 'string' ? fault : JSON.stringify({ ...soakFixture, ...fault }));
    assert.throws(() => prepareCandidateSoakRendererRequest(parse()), refusal);
  }
});

test('the sampler keeps the peak of its samples, which the final reading is not', () => {
  const timers = new ManualClock();
  // The NaN must not disturb the peak, which stays 50. The last reading, 90, is the final value
  // but no sample, so it does not raise the peak. The growth is 90 - 10 = 80.
  const heaps = [10, 50, Number.NaN, 20, 90];
  const sampler = createCandidateSoakMainMemoryCollector({
    timers,
    readMemory: () => ({ heapUsed: heaps.shift()!, rss: -1 }),
  });
  sampler.start();
  // The second start must change nothing. A further reading would use up a value too early and
  // shift the results.
  sampler.start();
  timers.tick(2999);
  assert.deepEqual(sampler.stop(), {
    process: 'electron-main',
    initial: { heapUsed: 10, rss: null },
    peak: { heapUsed: 50, rss: null },
    final: { heapUsed: 90, rss: null },
    samples: 4,
    heapGrowthBytes: 80,
    rssGrowthBytes: null,
  });
  // `stop` must also cancel the repeating timer, which would otherwise go on reading memory.
  assert.equal(timers.pendingTimers, 0);
});
