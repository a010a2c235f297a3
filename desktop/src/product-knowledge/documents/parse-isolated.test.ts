/*
 * Runs `parseIsolated` with real child processes and checks that a read settles with the right
 * result or error and leaves no process behind. A diagnostics channel collects the children as
 * they are created, and `assertNoneRuns` inspects that list once the reads have settled. Timers
 * come from a manual clock, so the time limit is reached only when a test ticks it.
 */
import assert from 'node:assert/strict';
import type { ChildProcess } from 'node:child_process';
import { subscribe } from 'node:diagnostics_channel';
import { test } from 'node:test';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { LIMITS } from './limits.ts';
import { parseIsolated } from './parse-isolated.ts';
import { pageWith, pdfBomb, pdfOf } from './testing/made-documents.ts';

/** Every process that this one has started. */
const children: ChildProcess[] = [];
subscribe('child_process', (message) => children.push((message as { process: ChildProcess }).process));

function assertNoneRuns(): void {
  // Without this, an empty list would pass the next check and prove nothing.
  assert.ok(children.length > 0);
  assert.ok(
    children.every(({ exitCode, signalCode }) => exitCode !== null || signalCode !== null),
    'a process still runs',
  );
}

interface Controls {
  readonly controller: AbortController;
  readonly clock: ManualClock;
}

/**
 * What ends the read, how to bring it about, and the error that must come out.
 */
const endings: readonly [string, (controls: Controls) => void, object][] = [
  ['a cancel', ({ controller }) => controller.abort(), { name: 'AbortError', message: '商品资料识别已取消' }],
  ['the time limit', ({ clock }) => clock.tick(LIMITS.parseMs), { message: '文件读取超时，请拆分文档后重试' }],
  ['a crash', () => children.at(-1)!.kill('SIGKILL'), { message: '文件读取进程提前结束' }],
];

for (const [what, end, failure] of endings)
  test(`after ${what} the read fails and its process is gone`, async () => {
    const controls = { controller: new AbortController(), clock: new ManualClock() };
    const parsing = parseIsolated(pdfOf([pageWith('x')]), 'pdf', controls.controller.signal, {
      timers: controls.clock,
    });
    // `parseIsolated` forks before its first await, so the child is already in `children` for the
    // crash case to kill.
    end(controls);
    await assert.rejects(parsing, failure);
    assertNoneRuns();
  });

test('a PDF bomb ends at a memory limit within which an ordinary PDF is read', async () => {
  // The clock stands still, so the time limit cannot come first on a slow machine.
  const options = { timers: new ManualClock(), maxProcessBytes: 300e6 };
  const parse = (pdf: Buffer) => parseIsolated(pdf, 'pdf', undefined, options);
  // Both reads run side by side under the same limit, and both must have settled before the
  // processes are checked.
  const [{ blocks }] = await Promise.all([
    parse(pdfOf([pageWith('enough text for a page that needs no picture')])),
    assert.rejects(parse(pdfBomb(300)), { message: '文件无法安全读取，请检查格式或拆分文档' }),
  ]);
  assert.equal(blocks.length, 1);
  assertNoneRuns();
});
