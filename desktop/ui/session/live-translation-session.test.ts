/*
 * Plays whole sessions through a rig with a scripted provider and its own clock, then compares
 * what was shown, saved and spoken with what was said. A test sets the rig's provider or
 * surroundings, starts it, says sentences and stops it; the rig gathers rows, transcript,
 * overlays, voices and log records on the way. Sentences are numbered from 1 in the order they are
 * said, so one expected list such as `[1, 2, 3]` checks order, losses and repeats together.
 * Arrangements that must affect the start have to be made before it, because the session connects
 * while it starts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sourceOf, translationOf } from './testing/numbered-sentences.ts';
import type { FarSocket } from './testing/scripted-provider.ts';
import { platformTextRig, QWEN, ROADS, SessionRig, VOLCENGINE } from './testing/session-rig.ts';

/**
 * Pairs source and translation in the order given, so `rowsOf(1, 2)` also fixes the order of the
 * saved rows.
 */
const rowsOf = (...sentences: number[]) => sentences.map((n) => [sourceOf(n), translationOf(n)]);

// `as const` keeps each entry a tuple, so that the loop gets a settings object and a host of the
// exact type instead of a union of all three members.
for (const [road, settings, qwenHost] of [
  ...Object.entries(ROADS).map(([road, settings]) => [road, settings, 'workspace'] as const),
  ["Qwen's old host with its own voice", QWEN, 'old'],
  ["Qwen's old host with subtitles", ROADS['Qwen with subtitles'], 'old'],
] as const)
  test(`${road}: each sentence is shown and saved with its source, and a stop finishes the last`, async () => {
    const rig = new SessionRig(settings);
    rig.provider.qwenHost = qwenHost;
    await rig.start();
    assert.equal(rig.shown.microphone, '可以开始讲话');
    // The viewers already see the overlay, and must not see the frame by which the seller places an unused one.
    assert.partialDeepStrictEqual(rig.overlays, [{ active: false, sessionActive: true }]);
    // Sentences 1 and 2 are said here. The third is followed directly by the stop, which therefore
    // has to finish it.
    await rig.say(2);
    assert.equal(rig.shown.source, rowsOf(2)[0]![0]);
    await rig.speak();
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3));
    // Source and translation are separate entries: 3 sentences × 2 = 6.
    assert.equal(rig.transcript.size, 6);
    assert.deepEqual(rig.spoken, settings.outputMode === 'voice' ? [1, 2, 3] : []);
    // Only the end is compared, because an overlay may carry earlier text ahead of the latest
    // sentence.
    assert.ok(rig.overlays.some(({ translation }) => translation?.endsWith(translationOf(3))));
    assert.equal(rig.overlays.at(-1)?.active, false);
    // The whole column is compared, so a second drain would fail the test as much as another
    // reason.
    assert.deepEqual(rig.column('provider.stop_drain_finished', 'reason'), ['finished']);
    assert.equal(rig.recorded('media.first_speech_confirmed').length, 1);
    assert.equal(rig.recorded('runtime.ai_configuration_fingerprint')[0]?.endpointClass, 'official');
  });

test('the original sound goes into the live mix, and no socket is opened', async () => {
  // The device is named because a live mix on the default output is refused at the start.
  const rig = await new SessionRig({
    outputMode: 'original',
    liveMixEnabled: true,
    outputDeviceId: 'cable',
    sourceVolume: 0.3,
  }).start();
  await rig.say();
  assert.equal(rig.shown.runtime, '仅原声');
  assert.equal(rig.graphs[0]?.sinkId, 'cable');
  // Both conditions must hold for one and the same gain: the right volume on a stage that leads
  // nowhere would not be heard.
  assert.ok(rig.graphs[0].gains.some(({ gain, connectedTo }) => gain.value === 0.3 && connectedTo));
  await rig.stop();
  assert.equal(rig.provider.translationSockets.length, 0);
});

for (const qwenHost of ['workspace', 'old'] as const)
  test(`a platform session on Qwen's ${qwenHost} host that returns only text speaks through its separate voice`, async () => {
    const rig = platformTextRig();
    rig.provider.qwenHost = qwenHost;
    await rig.start();
    await rig.say(2);
    // The refusal must leave the session running: both sentences are still spoken and saved by the
    // stop below.
    await assert.rejects(rig.session.applySessionCorrection({ a: 'b' }), /不支持双连接纠错/);
    await rig.stop();
    assert.deepEqual(rig.spoken, [1, 2]);
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2));
  });

test('however many translations Qwen has cancelled, a separate voice begins before the next one is complete', async () => {
  const rig = await platformTextRig().start();
  const { socket } = rig.provider;
  const begin = (item_id: string, text: string) => socket.receive({ type: 'response.text.text', item_id, text });
  // Each round opens a translation under a new id and cancels it, so anything kept for each
  // cancelled one would have piled up sixty times.
  for (let cancelled = 1; cancelled <= 60; cancelled++) {
    const id = `cancelled-${cancelled}`;
    begin(id, 'This');
    socket.receive({ type: 'response.done', response: { status: 'cancelled', output: [{ id }] } });
  }
  // No completion follows this text. A voice within the next 500 ms can therefore only have begun
  // from the unfinished sentence.
  begin('next', 'Item 1 is on sale for everyone who is watching, ');
  await rig.wait(500);
  assert.deepEqual(rig.spoken, [1]);
  await rig.stop();
});

/** Calls `run` this long after the separate voice has begun to connect. */
function withVoiceSocket({ provider, clock }: SessionRig, afterMs: number, run: (socket: FarSocket) => void): void {
  // The socket exists only once the session opens it, so the rig's clock looks for it every
  // millisecond. This allows the call before the start.
  const watch = clock.setRepeatingTimer(() => {
    const [socket] = provider.voiceSockets;
    if (!socket) return;
    // Cleared before the delay begins; otherwise each later tick would schedule `run` again.
    clock.clearTimer(watch);
    clock.setTimer(() => run(socket), afterMs);
  }, 1);
}

/**
 * The status stands only in the error's text, and the seller's message has to follow from it: 401
 * leads to the one about the key, 429 to the one about the quota.
 */
function refuseVoice(rig: SessionRig, status: number): void {
  const refusal = { type: 'error', error: { message: `Seed TTS WebSocket rejected (HTTP ${status})` } };
  rig.provider.down.voice = true;
  withVoiceSocket(rig, 0, (socket) => socket.receive(refusal));
}

/**
 * Cause, rig, arrangement and the text the seller must get. The rigs are built when the table is,
 * one for each case, so no case sees the state of another.
 */
const refusedStarts: [string, SessionRig, (rig: SessionRig) => unknown, RegExp][] = [
  [
    'no separate voice',
    new SessionRig(VOLCENGINE),
    (rig) => (rig.facts.directStatuses.volcengine.splitTtsConfigured = false),
    /缺少已通过真实检查/,
  ],
  ['a live mix on the default output', new SessionRig({ liveMixEnabled: true }), () => {}, /必须明确选择虚拟音频/],
  ['no microphone', new SessionRig(QWEN), (rig) => (rig.microphoneMissing = true), /device not found/],
  [
    'an opening without a voice',
    new SessionRig(VOLCENGINE, { aiOpeningText: 'Notice 9.' }),
    (rig) => (rig.provider.down.voice = true),
    /连不上译音服务/,
  ],
  [
    'an opening whose voice refuses the key',
    new SessionRig(VOLCENGINE, { aiOpeningText: 'Notice 9.' }),
    (rig) => refuseVoice(rig, 401),
    /密钥被翻译服务拒绝.*没有开通语音合成/,
  ],
  [
    'an opening whose voice has spent its quota',
    new SessionRig(VOLCENGINE, { aiOpeningText: 'Notice 9.' }),
    (rig) => refuseVoice(rig, 429),
    /额度用完/,
  ],
  [
    'an opening whose voice connects, and finds the quota spent when it is to speak',
    new SessionRig(VOLCENGINE, { aiOpeningText: 'Notice 9.' }),
    (rig) => (rig.provider.voiceRefusal = 'Seed TTS provider rejected the synthesis session (quota)'),
    /额度用完/,
  ],
  [
    'an opening whose voice is lost before it has spoken',
    new SessionRig(VOLCENGINE, { aiOpeningText: 'Notice 9.' }),
    (rig) => withVoiceSocket(rig, 50, (socket) => socket.hangUp()),
    /开场语音提示未播完/,
  ],
];
for (const [cause, rig, arrange, message] of refusedStarts)
  test(`a start fails with ${cause}, and its stop releases everything`, async () => {
    arrange(rig);
    await assert.rejects(rig.until(rig.begin()), message);
    // A failed start leaves the releasing to its owner, so the stop belongs to the case.
    await rig.stop('startup_failed');
  });

test('the log says why the separate voice failed', async () => {
  const rig = new SessionRig(VOLCENGINE);
  // The same refusal fails a start that has an opening to speak. Without one the start succeeds,
  // and the log is where the cause is found.
  refuseVoice(rig, 429);
  await rig.start();
  await rig.stop();
  assert.partialDeepStrictEqual(rig.recorded('volcengine.tts.observable_error'), [{ providerErrorCategory: 'quota' }]);
});

for (const outputMode of ['voice', 'original'] as const)
  test(`a stop before any connection is no fault (${outputMode})`, async () => {
    const rig = new SessionRig({ ...QWEN, outputMode });
    // The stop may make this start reject while nobody awaits it, and an unhandled rejection would
    // fail the test.
    const started = rig.begin().catch(() => {});
    await rig.clock.advance(100);
    const stopped = rig.session.stop();
    // Read before anything is awaited, while the stop is still under way.
    assert.equal(rig.session.standingFault, null);
    await rig.until(Promise.all([stopped, started]));
    await rig.assertReleased();
  });

test('the opening is spoken once, and a resumed session keeps the sentences from before the pause', async () => {
  const rig = await new SessionRig(VOLCENGINE, { aiOpeningText: 'Notice 9.' }).start();
  await rig.say();
  await rig.until(rig.session.pause());
  // A session is started only once, so this begins another stretch, whose results add to those
  // from before the pause.
  await rig.start();
  await rig.say();
  await rig.stop();
  // The 9 comes from the opening and stands once despite two starts. It adds nothing to the
  // transcript, which holds 2 × 2 = 4 entries.
  assert.deepEqual(rig.spoken, [9, 1, 2]);
  assert.equal(rig.transcript.size, 4);
});
