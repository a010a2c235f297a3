/*
 * Drives the upload from captured chunk to socket and reads the outcome off `wire`, which lists
 * the sample value of each chunk that went out, with an `r` when it was sent again. A chunk lasts
 * 100 ms, or 3200 bytes, so order, loss and repetition show directly. A reconnect is `disconnect`
 * followed by a flush under another generation.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { on, reconnecting, upload } from '../../session/hearing/testing/upload.ts';
import type { AudioClass } from './audio-queue.ts';

test('after a reconnect all that was not confirmed arrives again, in order and before what was said meanwhile', () => {
  const { ingress, kept, wire, say } = upload('volcengine');
  assert.equal(say(1, on(0)).decision.reason, 'missing-connection-generation');
  assert.equal(ingress.flush(on(1)), 3200);
  say(2, on(1));
  say(3, on(1));
  assert.equal(kept.acknowledge(2, 300), false);
  // Chunks 1 to 3 began at 0, 100 and 200 ms on this connection, so 150 lets go of the first two
  // and only 3 is repeated.
  assert.equal(kept.acknowledge(1, 150), true);
  ingress.audioBuffer.disconnect();
  assert.equal(kept.acknowledge(0), false);
  assert.equal(say(4, reconnecting).decision.reason, 'reconnecting');
  assert.equal(ingress.audioBuffer.unsentMs, 100, 'the line is not slow for what it gets again');
  const { counters, frameCounters, bytesSent } = say(5, on(2));
  assert.equal(wire.join(' '), '1 2 3 3r 4 5');
  // Chunk 1 came before any connection, and 2, 3 and 5 on one. Chunk 4, said while reconnecting,
  // counts in neither.
  assert.deepEqual([counters.localPreflight, counters.captured, frameCounters.captured], [1, 3, 1]);
  assert.equal(bytesSent, 3200 * frameCounters.sent);
  // The new connection counts its own audio.
  kept.acknowledge(2, 200);
  // On connection 2, chunks 3, 4 and 5 began at 0, 100 and 200 ms, so only 5 is still unconfirmed.
  ingress.audioBuffer.disconnect();
  ingress.flush(on(3));
  assert.equal(wire.slice(6).join(' '), '5r');
});

test('a full socket and a failing send lose nothing', () => {
  const { ingress, socket, wire, say } = upload('qwen');
  socket.backlogged = true;
  say(1, on(1));
  Object.assign(socket, { backlogged: false, broken: true });
  // Chunk 2 is queued before the flush fails on chunk 1, and `drain` removes an entry only after
  // its send, so both remain in order.
  assert.throws(() => say(2, on(1)), /socket closed/);
  socket.broken = false;
  ingress.flush(on(1));
  assert.deepEqual([wire, ingress.snapshot().sendFailed], [['1', '2'], 1]);
});

test('beyond two minutes the oldest audio goes, and is counted', () => {
  const { ingress, wire, say } = upload('qwen');
  for (let number = 1; number <= 1201; number++) say(number, on(1));
  ingress.audioBuffer.disconnect();
  say(1202, reconnecting);
  // The queue holds 1200 chunks. Chunk 1201 pushes 1 out of the unconfirmed audio; after the
  // disconnect, 1202 pushes 2 out of the pending audio.
  const expected = { pendingBytes: 3_840_000, unconfirmedBytes: 0, droppedPendingMs: 100, droppedUnconfirmedMs: 100 };
  assert.deepEqual(ingress.audioBuffer.snapshot(), expected);
  ingress.flush(on(2));
  assert.deepEqual([wire[1201], wire.at(-1)], ['3r', '1202']);
});

/**
 * The seller says the same for 15 minutes, and four of five chunks go out. Returns how many chunks of each sentence arrive,
 * and how far the line is behind in the end.
 */
function overSlowLine(silentChunks: number, noise = 0) {
  const { kept, ingress, socket, wire, say } = upload('qwen');
  const sentence: AudioClass[] = [...Array<AudioClass>(30).fill('speech'), ...Array<AudioClass>(8).fill('hangover')];
  const round = [...sentence, ...Array<AudioClass>(silentChunks).fill('suppressed_silence')];
  const rounds = Math.floor(9000 / round.length);
  for (let chunk = 0; chunk < rounds * round.length; chunk++) {
    const audioClass = round[chunk % round.length]!;
    // Keeps `say` from sending, so that the `drain` below alone sets the pace.
    socket.backlogged = true;
    say(audioClass === 'speech' ? 1000 + Math.floor(chunk / round.length) : noise, on(1), false, audioClass);
    const sent = wire.length;
    ingress.audioBuffer.drain(
      () => chunk % 5 > 0 && wire.length === sent,
      ({ pcm }) => wire.push(String(pcm[0])),
    );
    kept.acknowledge(1);
  }
  // Must be read before the last flush, which empties the queue.
  const behindMs = ingress.audioBuffer.unsentMs;
  socket.backlogged = false;
  ingress.flush(on(1));
  const chunksOf = (at: number) => wire.filter((sample) => sample === String(1000 + at)).length;
  return { arrived: Array.from({ length: rounds }, (_, at) => chunksOf(at)), behindMs };
}

test('a line that is always a little too slow loses pauses, or else whole sentences, and no syllables', () => {
  const paused = overSlowLine(30);
  assert.ok(paused.arrived.every((chunks) => chunks === 30));
  assert.ok(paused.behindMs < 5000, `the viewers hear each sentence ${paused.behindMs} ms later`);
  assert.ok(
    overSlowLine(30, 100).arrived.every((chunks) => chunks === 30),
    'in a room with a fan',
  );
  // Of the 40 chunks in a round 32 can go out, but speech and hangover alone take 38, so dropping
  // pauses is not enough.
  const fluent = overSlowLine(2).arrived;
  assert.ok(fluent.every((chunks) => chunks === 0 || chunks === 30));
  assert.ok(fluent.filter((chunks) => chunks > 0).length > 0.75 * fluent.length);
});

test('held input goes as silence; a microphone not yet accepted, or after the stop, not at all', () => {
  const { ingress, wire, say } = upload('qwen');
  assert.equal(say(1, { ...on(1), inputPreflightAccepted: false }).counters.suppressed, 1);
  assert.equal(say(2, on(1), true).zeroFilled, true);
  // Stopping also empties the buffer, and chunk 3 is not queued, so nothing old goes out after the
  // reset.
  ingress.stop();
  say(3, on(1));
  ingress.reset();
  say(4, on(1));
  assert.deepEqual(wire, ['0', '4']);
});
