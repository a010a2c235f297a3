/*
 * Drives `playAiOpening` with a scripted socket, a fake audio graph and a clock that moves only
 * when told, so that timing can be checked exactly. One test plays an opening to its end; a table
 * of faults then strikes one that is already speaking, and each must give the same error, close
 * the socket as aborted and leave no chunk sounding. The last test covers the check made before
 * anything is opened.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { FakeAudioGraph } from '../testing/fake-audio-graph.ts';
import { ScriptedSocket } from '../testing/scripted-socket.ts';
import { audio, audioDone, created, done, serviceError } from '../testing/tts-frames.ts';
import { playAiOpening } from './opening-prompt.ts';

/**
 * `played` is handed back without being awaited, because the test still has to feed the frames
 * that settle it.
 */
function startOpening(state: AudioContextState = 'running') {
  const clock = new ManualClock();
  const context = Object.assign(new FakeAudioGraph(clock), { state });
  const socket = new ScriptedSocket();
  const stop = new AbortController();
  const options = { context, destination: context.destination, signal: stop.signal, timers: clock };
  const played = playAiOpening({ ...options, url: 'ws://127.0.0.1', socketFactory: () => socket });
  return { clock, context, socket, stop, played };
}

test('ends when the last sample is heard, also when the server has hung up before', async () => {
  const { clock, context, socket, played } = startOpening();
  socket.receive(
    { type: 'session.created' },
    created('r'),
    audio('r', 1000),
    audio('r', 1000),
    audioDone('r'),
    done('r'),
  );
  socket.receive({ type: 'session.finished' });
  socket.hangUp(1000);
  const endedAt = played.then(clock.now);
  await clock.advance(5000);
  // 30 ms of lead plus two chunks of 1000 ms.
  assert.equal(await endedAt, 2030);
  assert.deepEqual(
    context.sources.map(({ startAt }) => startAt),
    [0.03, 1.03],
  );
  // The 45-second limit must not outlive a successful opening.
  assert.equal(clock.pendingTimers, 0);
});

/**
 * Each fault strikes after 1000 ms of accepted audio. 'more than a minute' therefore reaches 1000
 * + 30,000 + 29,001 = 60,001 ms, just past the limit.
 */
const faults: Record<string, (opening: ReturnType<typeof startOpening>) => void> = {
  'audio of another response': ({ socket }) => socket.receive(audio('other')),
  'half a sample': ({ socket }) => socket.receive({ ...audio('r'), delta: 'AAAA' }),
  'more than a minute': ({ socket }) => socket.receive(audio('r', 30_000), audio('r', 29_001)),
  'no end of the audio': ({ socket }) => socket.receive(done('r')),
  'a failed response': ({ socket }) =>
    socket.receive(audioDone('r'), { ...done('r'), response: { id: 'r', status: 'failed' } }),
  'an early finish': ({ socket }) => socket.receive({ type: 'session.finished' }),
  'a provider error': ({ socket }) => socket.receive(serviceError),
  'a broken frame': ({ socket }) => socket.receive('{'),
  'audio that the graph refuses': ({ context, socket }) => {
    // `schedulePcm` then returns null instead of throwing, a separate path to the same failure.
    context.refusesToStart = true;
    socket.receive(audio('r'));
  },
  'a socket error': ({ socket }) => socket.fail(),
  'a stop': ({ stop }) => stop.abort(),
  'a silent server': ({ clock }) => clock.tick(45_000),
};
for (const [fault, strike] of Object.entries(faults)) {
  test(`fails and falls silent after ${fault}`, async () => {
    const opening = startOpening();
    opening.socket.receive(created('r'), audio('r', 1000));
    strike(opening);
    await assert.rejects(opening.played, { message: '开场语音提示未完整播完，本次同传尚未开始。' });
    assert.deepEqual(opening.socket.closedWith, [1000, 'AI_OPENING_ABORTED']);
    // The chunk scheduled before the fault would otherwise play on after the rejection.
    assert.ok(opening.context.sources.every(({ stopped, ended }) => stopped || ended));
  });
}

test('does not start on a graph that is not running', async () => {
  await assert.rejects(startOpening('suspended').played, { message: '开场语音提示的声音输出尚未准备好。' });
});
