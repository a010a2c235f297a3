/*
 * Checks which run ids earn a tag, how lifecycle records are stamped with it, and which metrics
 * path a tagged run accepts. One tag, made when the module loads, serves all the tests. The path
 * tests build real folders, files and links in a temporary folder and hand over their own
 * environment object, so the variables of the process play no part.
 */
import assert from 'node:assert/strict';
import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { resolveSourceWitnessMetricsPath } from './source-witness-metrics-path.ts';
import { resolveSourceWitnessRuntimeTag, sourceWitnessLifecycleDetail } from './source-witness.ts';

const runId = 'source-witness-20261220T165800Z-0123456789abcdef';
const tag = resolveSourceWitnessRuntimeTag({ runId, appIsPackaged: false })!;

test('only an unpackaged build with the id of a real instant has a tag', () => {
  assert.deepEqual(tag, { runId, runtimeMode: 'electron-development', appIsPackaged: false });
  assert.equal(resolveSourceWitnessRuntimeTag({ runId, appIsPackaged: true }), null);
  // Each has the right number of digits, so only the calendar check can refuse it: month 13, 29
  // February in a common year, hour 24, second 60, and year 0026. The second one rolls over to
  // 20260301, which no longer matches the digits of the id.
  const instants = ['20261301T000000', '20260229T000000', '20261220T240000', '20261220T165860', '00261220T165800'];
  // The last two fail the pattern itself, one by a trailing space and one by an upper-case hex
  // digit.
  const ids = [
    ...instants.map((instant) => runId.replace('20261220T165800', instant)),
    `${runId} `,
    runId.replace(/f$/, 'F'),
  ];
  for (const id of ids) assert.equal(resolveSourceWitnessRuntimeTag({ runId: id, appIsPackaged: false }), null, id);
});

test("a lifecycle record carries the host's tag or none, never the one that came with it", () => {
  const forged = { id: 'one', sourceWitness: 'forged' };
  assert.deepEqual(sourceWitnessLifecycleDetail('runtime.started', forged, tag), { id: 'one', sourceWitness: tag });
  // Without a host tag the forged one is still removed.
  assert.deepEqual(sourceWitnessLifecycleDetail('runtime.started', forged, null), { id: 'one' });
  // This type is not in the list of lifecycle events, so its detail comes back untouched even
  // though a tag is given.
  assert.deepEqual(sourceWitnessLifecycleDetail('renderer.runtime.stopped', {}, tag), {});
});

const name = `${runId}.session-metrics.json`;
const resolve = (path: string | undefined, sourceWitnessRuntimeTag: typeof tag | null = tag) =>
  resolveSourceWitnessMetricsPath({
    defaultPath: 'default.json',
    sourceWitnessRuntimeTag,
    environment: { METRICS: path },
    environmentVariable: 'METRICS',
  });

test('a tagged run takes only its own file', (t) => {
  // The system's temporary folder may itself lie behind a link, which would make each path here
  // fail the link check.
  const root = realpathSync(temporaryFolder(t));
  // A folder takes the place of the metrics file, so the path exists but is not a file.
  mkdirSync(join(root, 'taken', name), { recursive: true });
  writeFileSync(join(root, 'file'), '');

  assert.equal(resolve(join(root, name)), join(root, name));
  assert.equal(resolve(join(root, name), null), 'default.json');
  // The cases follow the order of the checks. A missing parent gets the link code and not
  // PARENT_INVALID, because a step that cannot be examined counts as not direct.
  const refusals: [path: string | undefined, code: string][] = [
    [undefined, 'PATH_REQUIRED'],
    [name, 'PATH_REQUIRED'],
    [join(root, name.replace('0123', '3210')), 'RUN_BINDING_MISMATCH'],
    [join(root, 'missing', name), 'PATH_LINK_BOUNDARY_REJECTED'],
    [join(root, 'file', name), 'PARENT_INVALID'],
    [join(root, 'taken', name), 'FILE_INVALID'],
  ];
  for (const [path, code] of refusals)
    assert.throws(() => resolve(path), { message: `SOURCE_WITNESS_METRICS_${code}` }, path);
});

test('a tagged run follows no link', (t) => {
  const root = realpathSync(temporaryFolder(t));
  for (const folder of ['real', 'dangling']) mkdirSync(join(root, folder));
  // On Windows a junction needs no special privilege, unlike a symbolic link; other systems ignore
  // the type.
  symlinkSync(join(root, 'real'), join(root, 'link'), 'junction');
  // The link points to nothing, yet lstat still finds the link itself, so the path is refused and
  // not taken for a file yet to be written.
  symlinkSync(join(root, 'nowhere'), join(root, 'dangling', name), 'junction');
  for (const folder of ['link', 'dangling'])
    assert.throws(() => resolve(join(root, folder, name)), {
      message: 'SOURCE_WITNESS_METRICS_PATH_LINK_BOUNDARY_REJECTED',
    });
});
