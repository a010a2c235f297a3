// `npm run long -- million-comments`: a million comments over TLS, as many a second as the host takes. The heap must stay flat.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { memoryInUse } from '../../desktop/src/base/testing/memory-in-use.ts';
import { chatRig } from '../../desktop/src/public-chat/testing/chat-rig.ts';
import { floodFrame } from '../public-chat/flood.ts';

const COMMENTS_A_SECOND = 50;

await test('a million comments leave the heap flat', async (t) => {
  const { service, relay, model, clock, connect, forgetNotes } = await chatRig(t);
  await connect();
  const weights: number[] = [];
  for (let said = 0; said < 1_000_000;) {
    for (let count = 0; count < COMMENTS_A_SECOND; count++) relay.send(floodFrame(said++));
    while (service.snapshot().receivedCount < said) {
      assert.equal(service.snapshot().connectionState, 'connected');
      await nextTurn();
    }
    clock.tick(1000);
    // The notes of the rig and the stand-in must not count as the service's memory.
    forgetNotes();
    model.requests.length = 0;
    if (said % 100_000 !== 0) continue;
    weights.push(memoryInUse());
    console.log(`after ${said} comments: ${(weights.at(-1)! / 1e6).toFixed(2)} MB`);
  }
  assert.ok(weights.at(-1)! - weights[1]! < 2e6);
});
