import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import type { AudioClass } from './audio-queue.ts';
import { RealtimePcmIngress, type IngressState } from './pcm-ingress.ts';

const on = (generation: number): IngressState => ({
  inputPreflightAccepted: true,
  reconnecting: false,
  activeConnectionGeneration: generation,
});
const reconnecting = { ...on(0), reconnecting: true };

/** Chunks are numbered by their samples; `wire` lists what was sent, a replayed chunk with an "r". */
function upload(provider: ProviderId) {
  const socket = { backlogged: false, broken: false };
  const wire: string[] = [];
  const ingress = new RealtimePcmIngress(
    () => assert.ok(!socket.broken, 'socket closed'),
    () => !socket.backlogged,
    ({ pcm, replay }) => wire.push(`${pcm[0]}${replay ? 'r' : ''}`),
  );
  const chunk = new Int16Array(1600);
  const say = (number: number, state: IngressState, zeroFill = false, audioClass?: AudioClass) =>
    ingress.executeContinuous(provider, state, chunk.fill(number), zeroFill, audioClass);
  return { ingress, socket, wire, say };
}

test('after a reconnect all that was not confirmed arrives again, in order and before what was said meanwhile', () => {
  const { ingress, wire, say } = upload('volcengine');
  assert.equal(say(1, on(0)).decision.reason, 'missing-connection-generation');
  assert.equal(ingress.flush(on(1)), 3200);
  say(2, on(1));
  say(3, on(1));
  assert.equal(ingress.audioBuffer.acknowledge(2, 300), false);
  assert.equal(ingress.audioBuffer.acknowledge(1, 150), true);
  ingress.audioBuffer.disconnect();
  assert.equal(ingress.audioBuffer.acknowledge(0), false);
  assert.equal(say(4, reconnecting).decision.reason, 'reconnecting');
  assert.equal(ingress.audioBuffer.unsentMs, 100, 'the line is not slow for what it gets again');
  const { counters, frameCounters, bytesSent } = say(5, on(2));
  assert.equal(wire.join(' '), '1 2 3 3r 4 5');
  assert.deepEqual([counters.localPreflight, counters.captured, frameCounters.captured], [1, 3, 1]);
  assert.equal(bytesSent, 3200 * frameCounters.sent);
  // The new connection counts its own audio.
  ingress.audioBuffer.acknowledge(2, 200);
  ingress.audioBuffer.disconnect();
  ingress.flush(on(3));
  assert.equal(wire.slice(6).join(' '), '5r');
});

test('a full socket and a failing send lose nothing', () => {
  const { ingress, socket, wire, say } = upload('qwen');
  socket.backlogged = true;
  say(1, on(1));
  Object.assign(socket, { backlogged: false, broken: true });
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
  const { ingress, socket, wire, say } = upload('qwen');
  const sentence: AudioClass[] = [...Array<AudioClass>(30).fill('speech'), ...Array<AudioClass>(8).fill('hangover')];
  const round = [...sentence, ...Array<AudioClass>(silentChunks).fill('suppressed_silence')];
  const rounds = Math.floor(9000 / round.length);
  for (let chunk = 0; chunk < rounds * round.length; chunk++) {
    const audioClass = round[chunk % round.length]!;
    socket.backlogged = true;
    say(audioClass === 'speech' ? 1000 + Math.floor(chunk / round.length) : noise, on(1), false, audioClass);
    const sent = wire.length;
    ingress.audioBuffer.drain(
      () => chunk % 5 > 0 && wire.length === sent,
      ({ pcm }) => wire.push(String(pcm[0])),
    );
    ingress.audioBuffer.acknowledge(1);
  }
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
  const fluent = overSlowLine(2).arrived;
  assert.ok(fluent.every((chunks) => chunks === 0 || chunks === 30));
  assert.ok(fluent.filter((chunks) => chunks > 0).length > 0.75 * fluent.length);
});

test('held input goes as silence; a microphone not yet accepted, or after the stop, not at all', () => {
  const { ingress, wire, say } = upload('qwen');
  assert.equal(say(1, { ...on(1), inputPreflightAccepted: false }).counters.suppressed, 1);
  assert.equal(say(2, on(1), true).zeroFilled, true);
  ingress.stop();
  say(3, on(1));
  ingress.reset();
  say(4, on(1));
  assert.deepEqual(wire, ['0', '4']);
});

test('after a reconnect, music that the provider has heard in silence is not sent again, but unanswered speech is', () => {
  const { ingress, wire, say } = upload('qwen');
  const { audioBuffer } = ingress;
  const hear = (level: number, chunks: number) => {
    for (let chunk = 0; chunk < chunks; chunk++) say(level, on(1), false, 'speech');
  };
  hear(4000, 10);
  audioBuffer.acknowledge(1, 1000);
  hear(500, 20);
  audioBuffer.forgetSilence(2000, true);
  hear(4000, 10);
  hear(500, 10);
  audioBuffer.forgetSilence(5000, true);
  wire.length = 0;
  audioBuffer.disconnect();
  ingress.flush(on(2));
  assert.equal(wire.length, 25);
  assert.deepEqual([wire[4], wire[5], wire[15]], ['500r', '4000r', '500r']);
});

test('a short word that follows a sentence over music is not taken for its last syllable', () => {
  const { ingress, wire, say } = upload('qwen');
  const hear = (level: number, chunks: number) => {
    for (let chunk = 0; chunk < chunks; chunk++) say(level, on(1), false, 'speech');
  };
  hear(4000, 10);
  ingress.audioBuffer.acknowledge(1, 1000);
  hear(4000, 5);
  hear(500, 5);
  hear(4000, 2);
  hear(500, 5);
  ingress.audioBuffer.acknowledge(1, 2000);
  wire.length = 0;
  ingress.audioBuffer.disconnect();
  ingress.flush(on(2));
  assert.deepEqual(wire.slice(0, 3), ['4000r', '4000r', '500r']);
});

test('a new connection gets all that was said, and only the beginning and the end of a long pause', () => {
  const { ingress, wire, say } = upload('qwen');
  const hear = (level: number, chunks: number, audioClass: AudioClass, state = on(1)) => {
    for (let chunk = 0; chunk < chunks; chunk++) say(level, state, false, audioClass);
  };
  hear(4000, 10, 'speech');
  ingress.audioBuffer.acknowledge(1, 1000);
  hear(4000, 10, 'speech');
  hear(10, 200, 'suppressed_silence');
  // The detector may miss a soft voice.
  hear(500, 30, 'suppressed_silence');
  ingress.audioBuffer.disconnect();
  hear(10, 100, 'suppressed_silence', reconnecting);
  hear(4000, 10, 'speech', reconnecting);
  wire.length = 0;
  ingress.flush(on(2));
  const times = (chunks: number, sample: string) => Array<string>(chunks).fill(sample);
  const expected = [times(10, '4000r'), times(40, '10r'), times(30, '500r'), times(40, '10'), times(10, '4000')];
  assert.deepEqual(wire, expected.flat());
});

test('music that is nearly as loud as the seller hides no usual sentence, and is sent to only two connections', () => {
  const { ingress, wire, say } = upload('qwen');
  const { audioBuffer } = ingress;
  const hear = (level: number, chunks: number, generation: number) => {
    for (let chunk = 0; chunk < chunks; chunk++) say(level, on(generation), false, 'speech');
  };
  hear(4000, 10, 1);
  audioBuffer.acknowledge(1, 1000);
  for (const generation of [1, 2, 3]) {
    hear(2700, 50, generation);
    audioBuffer.forgetUnanswered(Infinity);
    wire.length = 0;
    audioBuffer.disconnect();
    ingress.flush(on(generation + 1));
  }
  assert.ok(wire.length < 90, `${wire.length} chunks`);
  assert.equal(audioBuffer.holdsUnheard(Infinity), false);
  hear(4000, 10, 4);
  hear(2700, 30, 4);
  assert.equal(audioBuffer.holdsUnheard(Infinity), true);
});

test('coughs that two connections have passed over hide no sentence, and are sent to no third one', () => {
  const { ingress, wire, say } = upload('qwen');
  const { audioBuffer } = ingress;
  const hear = (level: number, chunks: number, generation: number) => {
    for (let chunk = 0; chunk < chunks; chunk++) say(level, on(generation), false, level > 0 ? 'speech' : undefined);
  };
  hear(4000, 10, 1);
  audioBuffer.acknowledge(1, 1000);
  const sentAgain = [1, 2, 3].map((generation) => {
    for (let cough = 0; cough < 3; cough++) {
      hear(5000, 4, generation);
      hear(0, 40, generation);
    }
    audioBuffer.forgetUnanswered(Infinity);
    wire.length = 0;
    audioBuffer.disconnect();
    ingress.flush(on(generation + 1));
    return wire.includes('5000r');
  });
  assert.deepEqual(sentAgain, [true, false, false]);
  hear(4000, 20, 4);
  hear(0, 40, 4);
  assert.equal(audioBuffer.holdsUnheard(Infinity), true);
});
