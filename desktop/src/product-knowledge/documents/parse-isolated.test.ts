import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { LIMITS } from './limits.ts';
import { parseIsolated } from './parse-isolated.ts';
import { pageWith, pdfOf } from './testing/made-documents.ts';

const children = () => readFileSync(`/proc/self/task/${process.pid}/children`, 'utf8').trim();

interface Controls {
  readonly controller: AbortController;
  readonly clock: ManualClock;
}

const endings: readonly [string, (controls: Controls) => void, object][] = [
  ['a cancel', ({ controller }) => controller.abort(), { name: 'AbortError', message: '商品资料识别已取消' }],
  ['the time limit', ({ clock }) => clock.tick(LIMITS.parseMs), { message: '文件读取超时，请拆分文档后重试' }],
  ['a crash', () => process.kill(Number.parseInt(children(), 10), 'SIGKILL'), { message: '文件读取进程提前结束' }],
];

for (const [what, end, failure] of endings)
  test(`after ${what} the read fails and its process is gone`, async () => {
    const controls = { controller: new AbortController(), clock: new ManualClock() };
    const parsing = parseIsolated(pdfOf([pageWith('x')]), 'pdf', controls.controller.signal, controls.clock);
    end(controls);
    await assert.rejects(parsing, failure);
    assert.equal(children(), '');
  });
