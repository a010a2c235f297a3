import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asRecord } from '../../src/shared/values.ts';
import { sourceOf, translationOf } from './testing/numbered-sentences.ts';
import { qwenFrames } from './testing/scripted-provider.ts';
import { ROADS, SessionRig } from './testing/session-rig.ts';

const QWEN = ROADS['Qwen with its own voice'];
const VOLCENGINE = ROADS['Volcengine with a separate voice'];

const rowsOf = (...sentences: number[]) => sentences.map((n) => [sourceOf(n), translationOf(n)]);
const column = (details: readonly Record<string, unknown>[], field: string) => details.map((detail) => detail[field]);
const sentPhrases = ({ provider }: SessionRig) =>
  asRecord(asRecord(provider.socket.session.translation).corpus).phrases;

for (const [road, settings] of Object.entries(ROADS))
  test(`${road}: each sentence is shown and saved with its source, and a stop finishes the last`, async () => {
    const rig = await new SessionRig(settings).start();
    assert.equal(rig.shown.microphone, '可以开始讲话');
    await rig.say(2);
    await rig.speak();
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3));
    assert.equal(rig.transcript.size, 6);
    assert.deepEqual(rig.spoken, settings.outputMode === 'voice' ? [1, 2, 3] : []);
    assert.ok(rig.overlays.some(({ translation }) => translation?.endsWith(translationOf(3))));
    assert.equal(rig.overlays.at(-1)?.active, false);
    assert.deepEqual(column(rig.recorded('provider.stop_drain_finished'), 'reason'), ['finished']);
    assert.equal(rig.recorded('media.first_speech_confirmed').length, 1);
    assert.equal(rig.recorded('runtime.ai_configuration_fingerprint')[0]?.endpointClass, 'official');
  });

test('the original sound goes into the live mix, and no socket is opened', async () => {
  const rig = await new SessionRig({
    outputMode: 'original',
    liveMixEnabled: true,
    outputDeviceId: 'cable',
    sourceVolume: 0.3,
  }).start();
  await rig.say();
  assert.equal(rig.shown.runtime, '仅原声');
  assert.equal(rig.graphs[0]?.sinkId, 'cable');
  assert.ok(rig.graphs[0].gains.some(({ gain, connectedTo }) => gain.value === 0.3 && connectedTo));
  await rig.stop();
  assert.equal(rig.provider.translationSockets.length, 0);
});

test('a platform session that returns only text speaks through its separate voice', async () => {
  const rig = new SessionRig({ ...QWEN, apiSource: 'platform' });
  const urls = { translation: 'ws://127.0.0.1/platform/qwen', tts: 'ws://127.0.0.1/tts/qwen' };
  rig.facts.hostedSession = { sessionId: 'p', urls, translationOutputMode: 'text', nativeAudioWithOpeningTts: false };
  await rig.start();
  await rig.say(2);
  await assert.rejects(rig.session.applySessionCorrection({ a: 'b' }), /不支持双连接纠错/);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 2));
});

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
    /未能生成/,
  ],
];
for (const [cause, rig, arrange, message] of refusedStarts)
  test(`a start fails with ${cause}, and its stop releases everything`, async () => {
    arrange(rig);
    await assert.rejects(rig.until(rig.begin()), message);
    await rig.stop('startup_failed');
  });

test('the opening is spoken once, and a resumed session keeps the sentences from before the pause', async () => {
  const rig = await new SessionRig(VOLCENGINE, { aiOpeningText: 'Notice 9.' }).start();
  await rig.say();
  await rig.until(rig.session.pause());
  await rig.start();
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [9, 1, 2]);
  assert.equal(rig.transcript.size, 4);
});

test('speech waits through an outage and is replayed, and a correction is still possible afterwards', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.speak();
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.wait(1000);
  await rig.say(5);
  rig.provider.down.translation = false;
  await rig.wait(10_000);
  assert.deepEqual(column(rig.recorded('provider.translation_reconnect_attempt'), 'delayMs'), [1000, 2000, 4000, 8000]);
  assert.ok(rig.messages.includes('翻译连接已恢复，暂存音频按顺序继续发送。'));
  await rig.say();
  await rig.until(rig.session.applySessionCorrection({ 特价: 'on offer' }));
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5, 6, 7]);
});

test('a provider that was never ready gets three more attempts, and the microphone stays on', async () => {
  const rig = new SessionRig(QWEN);
  rig.provider.down.translation = true;
  assert.equal(await rig.until(rig.begin()), 'recovering');
  await rig.wait(30_000);
  assert.deepEqual(column(rig.recorded('provider.translation_reconnect_attempt'), 'delayMs'), [1000, 3000, 8000]);
  assert.equal(rig.recorded('provider.translation_reconnect_exhausted').length, 1);
  assert.equal(rig.microphones[0]?.stopped, false);
  await rig.stop();
});

test('a correction is refused during speech; in a pause its terms reach every later connection', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.speak();
  await assert.rejects(rig.session.applySessionCorrection({ 特价: 'on offer' }), /请停顿片刻/);
  await rig.wait(1500);
  const corrected = rig.session.applySessionCorrection({ 特价: 'on offer' });
  await assert.rejects(rig.session.applySessionCorrection({}), /另一个会话交接/);
  await rig.until(corrected);
  rig.provider.socket.hangUp();
  await rig.say(2);
  assert.equal(rig.provider.translationSockets.length, 3);
  assert.deepEqual(sentPhrases(rig), { 汀帆: 'Tingfan', 特价: 'on offer' });
  assert.deepEqual(column(rig.recorded('provider.session_handoff_previous_closed'), 'sessionFinishedAcknowledged'), [
    true,
  ]);
  await rig.stop();
});

test('speech that begins during a handoff keeps the old connection', async () => {
  const rig = await new SessionRig(QWEN).start();
  const refused = assert.rejects(rig.session.applySessionCorrection({ 特价: 'on offer' }));
  await rig.say();
  await refused;
  assert.deepEqual(rig.provider.socket.closedWith, [4000, 'fresh_local_candidate_during_handoff']);
  assert.deepEqual(rig.spoken, [1]);
  await rig.stop();
});

test('no handoff cuts a sentence that is spoken while a reopened microphone calibrates', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.microphones[0]!.emit('ended');
  await rig.wait(100);
  await rig.speak();
  await assert.rejects(rig.until(rig.session.applySessionCorrection({ 特价: 'on offer' })), /请停顿片刻/);
  await rig.stop();
});

test('an aged Qwen connection rolls over in a pause, also after a blank partial', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.socket.receive({ type: 'response.text.text', item_id: 'translation-1', text: '', stash: '' });
  await rig.clock.advance(238_000);
  await rig.say();
  assert.equal(rig.provider.translationSockets.length, 1, 'the pause is too short so far');
  await rig.wait(2000);
  assert.equal(rig.recorded('provider.translation_rollover_completed').length, 1);
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

test('sentences that faults cut off do not use up the parser', async () => {
  const rig = await new SessionRig(QWEN).start();
  for (let unit = 0; unit < 64; unit++)
    rig.provider.socket.receive({ type: 'response.text.delta', item_id: `cut-${unit}`, delta: 'It' });
  rig.provider.socket.hangUp();
  await rig.say(2);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

test('a provider that stays silent under long speech is replaced', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.silent = true;
  await rig.speak(11_000);
  rig.provider.silent = false;
  assert.equal(rig.recorded('provider.upstream_stalled').length, 1);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
});

test('while the input is held the provider hears only silence', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.facts.inputHeld = true;
  await rig.say();
  rig.facts.inputHeld = false;
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [2]);
  assert.equal(rig.recorded('session.renderer_stopped')[0]?.zeroFilledProviderPcmChunks, 21);
});

test('a lost microphone is opened again, and one that stays away ends nothing', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.microphones[0]!.emit('ended');
  await rig.wait(500);
  await rig.say();
  assert.deepEqual(rig.spoken, [1]);
  rig.microphoneMissing = true;
  rig.microphones[1]!.emit('mute');
  await rig.wait(5000);
  assert.deepEqual(column(rig.recorded('audio.input_recovery_failed'), 'nextRetryDelayMs'), [1000, 3000, null]);
  assert.equal(rig.shown.microphone, '麦克风暂不可用，直播继续');
  await rig.stop();
});

test('without its separate voice a session goes on with subtitles, and the voice returns by itself', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.down.voice = true;
  rig.provider.voiceSockets[0]!.hangUp();
  await rig.say(2);
  assert.equal(rig.overlays.at(-1)?.translation, translationOf(2));
  rig.provider.down.voice = false;
  await rig.wait(12_000);
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [3]);
  assert.equal(rig.recorded('volcengine.tts.output_temporarily_unavailable').length, 1);
});

test('a translation whose source never comes is spoken after two seconds, once, without a source', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const final = { type: 'translation.done', text: translationOf(7), start_time: 1, end_time: 2 };
  rig.provider.socket.receive(final, final);
  await rig.wait(1900);
  assert.equal(rig.rows.size, 0);
  await rig.wait(1000);
  rig.provider.socket.receive(final);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], [['', translationOf(7)]]);
  assert.deepEqual(rig.spoken, [7]);
});

test('a Qwen voice that never ends its sentence gives way to subtitles', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.socket.receive(
    ...qwenFrames({ sentence: 9, start: 0, end: 1 }, true).filter(({ type }) => type !== 'response.audio.done'),
  );
  await rig.wait(16_000);
  await rig.say();
  assert.equal(rig.shown.session, '已安全降级为仅字幕');
  assert.deepEqual(rig.spoken, [9]);
  assert.match(rig.overlays.at(-1)?.translation ?? '', /Item 1/);
  await rig.stop();
});

const drainEnds: [string, string, (rig: SessionRig) => unknown][] = [
  ['nothing', 'timeout', () => {}],
  ['a second stop', 'user_immediate', (rig) => rig.session.stop('window_closed')],
  ['a close', 'socket_closed', (rig) => rig.provider.socket.hangUp()],
  ['an error event', 'socket_closed', (rig) => rig.provider.socket.receive({ type: 'error' })],
];
for (const [what, reason, happen] of drainEnds)
  test(`a finish that is answered by ${what} ends the drain with "${reason}"`, async () => {
    const rig = await new SessionRig(QWEN).start();
    rig.provider.silent = true;
    const stopped = rig.session.stop();
    await rig.wait(200);
    assert.equal(rig.session.draining, true);
    happen(rig);
    await rig.until(stopped);
    await rig.assertReleased();
    assert.deepEqual(column(rig.recorded('provider.stop_drain_finished'), 'reason'), [reason]);
    assert.deepEqual(column(rig.recorded('session.renderer_stopped'), 'reason'), ['user']);
  });

test('an empty wallet sends no finish, and the sentence being heard plays to its end', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.speak();
  await rig.wait(400);
  await rig.stop('hosted_wallet_insufficient');
  assert.deepEqual(column(rig.provider.socket.sent, 'type'), ['session.update']);
  assert.ok(rig.graphs[0]!.sources.every(({ stopped }) => !stopped));
  assert.deepEqual(rig.spoken, [1]);
});
