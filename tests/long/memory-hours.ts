// Hours of sentences at high speed: the host's memory may grow by the open transcript and by nothing else.
// By hand: `npm run long -- memory-hours [hours]`.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { memoryInUse } from '../../desktop/src/base/testing/memory-in-use.ts';
import { beginSale } from '../memory/replayed-sale.ts';

const SENTENCES_PER_HOUR = 1200;
const MAX_MIB_PER_HOUR = 1.5;
const hours = Number(process.argv[2] ?? 10);

await test(`${hours} hours of sentences`, async (t) => {
  const speak = await beginSale(t);
  const mibs: number[] = [];
  while (mibs.length < hours) {
    const batches = await speak(SENTENCES_PER_HOUR);
    mibs.push(memoryInUse() / 2 ** 20);
    console.log(`hour ${mibs.length}: ${mibs.at(-1)!.toFixed(1)} MiB, ${batches} batches`);
  }
  assert.ok(mibs.at(-1)! - mibs[0]! <= MAX_MIB_PER_HOUR * (hours - 1));
});
