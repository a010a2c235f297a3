/*
 * Starts sessions against a test rig and checks that a start either comes up whole or leaves
 * nothing behind. Many tests hold one step of the start, let a stop, a second start or a failure
 * happen meanwhile, and then release it. The lists of steps and failures are turned into one test
 * per entry, so a new case is a new entry. The calls the rig records show which steps ran, in
 * which order, and how often the host was told to stop.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ERROR_MESSAGES } from '../../../src/shared/membership/membership-errors.ts';
import { ControlRig } from '../testing/control-rig.ts';

const PLATFORM = { apiSource: 'platform' } as const;
/**
 * Must stand in the order in which a start takes these steps, because a test below expects that
 * whatever follows the held step was never called.
 */
const START_WAITS = [
  'runLivePreflight',
  'confirmHostedQuote',
  'startRuntime',
  'getMemorySessionContext',
  'freezeBlindTestSegment',
  'getUserMedia',
];

for (const wait of START_WAITS) {
  // The held step may end well or badly after the stop. Neither may change the result, which is a
  // cancelled start and not a failure.
  for (const error of [undefined, new Error('本场已停止')])
    test(`a stop during ${wait}, which then ${error ? 'fails' : 'succeeds'}, cancels the start`, async () => {
      const rig = new ControlRig(PLATFORM);
      const release = rig.hold(wait);
      const starting = rig.control.startLiveTranslation();
      await rig.wait(100);
      // The stop has to finish while the step is still held, so it may not wait for the start.
      await rig.until(rig.requestStop());
      release(error);
      await rig.until(starting);

      await rig.assertAtRest();
      assert.equal(rig.shown.session, '已取消启动');
      // The first stop is the seller's. The second comes from the undoing of the start, in case
      // the host has opened a session in the meantime.
      assert.deepEqual(rig.sent('stopRuntime'), ['user', 'startup_failed']);
      assert.deepEqual(rig.recorded('runtime.start_failed'), []);
      // For startRuntime, at index 2, the slice begins at 3: the memory, the blind test segment
      // and the microphone must not have been asked for.
      for (const later of START_WAITS.slice(START_WAITS.indexOf(wait) + 1)) assert.deepEqual(rig.sent(later), []);
    });

  test(`a second start and a pause during ${wait} change nothing`, async () => {
    // The quote is asked for just with the platform's interface. The other steps are tested with
    // the rig's usual settings.
    const rig = new ControlRig(wait === 'confirmHostedQuote' ? PLATFORM : {});
    const release = rig.hold(wait);
    // The first call marks the state as starting before it first waits, so the second call finds
    // that mark and returns. Without this order two preflights would be sent.
    const starting = Promise.all([rig.control.startLiveTranslation(), rig.control.startLiveTranslation()]);
    await rig.wait(100);
    await rig.until(Promise.all([rig.control.startLiveTranslation(), rig.control.toggleTranslationPause()]));
    release();
    await rig.until(starting);
    assert.equal(rig.sent('runLivePreflight').length, 1);
    assert.equal(rig.shown.runtime, '真实同传中');
    await rig.stop();
  });
}

test("a session that the host begins during the window's stop is ended by a stop of its own", async () => {
  const rig = new ControlRig();
  const [releaseStart, releaseStop] = [rig.hold('startRuntime'), rig.hold('stopRuntime')];
  const starting = rig.control.startLiveTranslation();
  await rig.wait(100);
  const stopping = rig.requestStop();
  releaseStart();
  await rig.wait(100);
  // The host has now begun a session while the seller's stop is still held. The undoing must wait
  // here, because a stop sent now would be joined to the running one and miss the new session.
  assert.deepEqual(rig.sent('stopRuntime'), ['user']);
  releaseStop();
  await rig.until(Promise.all([starting, stopping]));
  assert.deepEqual(rig.sent('stopRuntime'), ['user', 'startup_failed']);
  await rig.assertAtRest();
});

for (const [outputDeviceId, leavesEcho] of [
  ['', true],
  ['default', true],
  ['speakers', false],
  ['unplugged speakers', false],
] as const)
  test(`with headphones as the system's default output, the echo canceller is ${leavesEcho ? 'left out' : 'used'} for "${outputDeviceId}"`, async () => {
    const rig = new ControlRig({ outputDeviceId });
    rig.outputs.push(
      { value: '', textContent: '系统默认输出' },
      { value: 'default', textContent: '默认 - 耳机 (USB Audio)' },
      { value: 'speakers', textContent: '扬声器 (USB Audio)' },
    );
    await rig.start();
    assert.equal(rig.microphones.length, leavesEcho ? 2 : 1);
    await rig.stop();
  });

test('a stop during the handshake cancels the start', async () => {
  const rig = new ControlRig();
  const starting = rig.control.startLiveTranslation();
  // Waits for the first provider connection, so that the stop falls into the handshake and not
  // into an earlier step.
  while (rig.provider.translationSockets.length === 0) await rig.wait(100);
  await rig.until(Promise.all([rig.requestStop(), starting]));
  assert.equal(rig.shown.session, '已取消启动');
  await rig.assertAtRest();
});

/**
 * Pairs the text that the seller must read with the change that spoils the start. The empty error
 * of startRuntime is there for the fallback text, which takes the place of a failure without
 * words.
 */
const failures: [text: string, spoil: (rig: ControlRig) => unknown][] = [
  ['没有麦克风', (rig) => rig.failNext('runLivePreflight', '没有麦克风')],
  ['无法启动真实同传', (rig) => rig.failNext('startRuntime', '')],
  ['PUBLIC_BETA_NOT_READY', (rig) => rig.state.service.keepHostedCatalog(null)],
  ['已取消，翻译没有开始。', (rig) => Object.assign(rig, { quote: null })],
  ['平台报价与本场配置不一致', (rig) => (rig.quote.configuration.target_language = 'ja')],
  ['平台模型连接未准备完成', (rig) => (rig.hosted.translationOutputMode = 'text')],
  ['平台模型连接未准备完成', (rig) => Object.assign(rig.hosted.urls, { tts: 'ws://127.0.0.1:9/tts/' })],
  [
    '随机盲测运行体未能在开麦前完成冻结，已阻止启动',
    (rig) => Object.assign(rig.state.startup.bootstrapReply!, { blindTestRequired: true }),
  ],
  ['Requested device not found', (rig) => (rig.microphoneMissing = true)],
];
for (const [text, spoil] of failures)
  test(`a start that fails with "${text}" says so, and leaves nothing open`, async () => {
    const rig = new ControlRig(PLATFORM);
    spoil(rig);
    // Holds the host's stop, so that the next check can show that the failure is displayed before
    // the host has answered.
    const release = rig.hold('stopRuntime');
    const starting = rig.control.startLiveTranslation();
    while (rig.sent('stopRuntime').length === 0) await rig.wait(100);
    assert.equal(rig.shown.runtime, '启动失败', 'it does not wait for the host');
    release();
    await rig.until(starting);
    // Told only once: the seller may have mended it meanwhile.
    assert.deepEqual(rig.messages, ['', text]);
    const isTrouble = rig.quote !== null;
    // A declined quote is the seller's own choice and leaves no report, so 0 is expected there and
    // 1 for the other failures.
    assert.equal(rig.recorded('runtime.start_failed').length, Number(isTrouble), 'a problem report tells of troubles');
    // The error state stays for 1800 ms before the window goes back to idle, which the check for
    // rest needs.
    await rig.wait(1800);
    await rig.assertAtRest();
  });

test('a session that runs is not told to start again after a crash', async () => {
  const rig = new ControlRig();
  rig.state.alerts.raise('unclean-run');
  await rig.until(rig.control.startLiveTranslation());
  assert.equal(rig.state.alerts.mostUrgent(), undefined);
  await rig.stop();
});

test('a start that is refused because of a renewed agreement opens the agreements', async () => {
  // With the seller's own interface the refusal comes from startRuntime. With the platform's it
  // already comes from the quote, before the host is asked to start.
  for (const [settings, step] of [
    [{}, 'startRuntime'],
    [PLATFORM, 'confirmHostedQuote'],
  ] as const) {
    const rig = new ControlRig(settings);
    rig.failNext(step, ERROR_MESSAGES.AGREEMENT_REQUIRED);
    await rig.until(rig.control.startLiveTranslation());
    assert.equal(rig.sent('askForAgreements').length, 1, step);
    await rig.start();
    await rig.stop();
    // The second start went through, so the count is still the one request from the refused start.
    assert.equal(rig.sent('askForAgreements').length, 1, step);
  }
});

for (const wait of ['stopRuntime', 'getProductKnowledge', 'completeSourceWitnessStop'])
  for (const before of ['failed start', 'stop'])
    test(`a start waits for the ${wait} of the last ${before}, which then cannot reach into it`, async () => {
      const rig = new ControlRig();
      if (before === 'stop') await rig.start();
      else rig.failNext('getUserMedia', '没有麦克风');
      const release = rig.hold(wait);
      // Not awaited, because it cannot finish before the held call is released.
      void (before === 'stop' ? rig.requestStop() : rig.control.startLiveTranslation());
      while (rig.sent(wait).length === 0) await rig.wait(100);
      const second = rig.control.startLiveTranslation();
      await rig.wait(100);
      // This one preflight belongs to the first start. The second start is still waiting for the
      // clean-up and has not sent its own.
      assert.equal(rig.sent('runLivePreflight').length, 1);
      release();
      await rig.until(second);
      // Longer than the 1800 ms after which a failed start resets the window to idle. A timer that
      // the new start had not cleared would now overwrite its running state.
      await rig.wait(2000);

      assert.equal(rig.hostSession, 'runtime-2');
      assert.equal(rig.state.live.runtimeSessionId, 'runtime-2');
      assert.equal(rig.shown.runtime, '真实同传中');
      await rig.stop();
    });

test("the host is told of a failed start also when the session's own stop fails", async () => {
  const rig = new ControlRig();
  rig.microphoneMissing = true;
  const release = rig.hold('getUserMedia');
  const starting = rig.control.startLiveTranslation();
  await rig.wait(100);
  // Replaces the stop of the session while the microphone is still held. Its error is swallowed
  // during the undoing, so the host is still told and the seller reads the cause of the failed
  // start.
  Object.assign(rig.state.live.currentSession!, { stop: () => Promise.reject(new Error('broken')) });
  release();
  await rig.until(starting);
  assert.equal(rig.hostSession, null);
  assert.equal(rig.messages.at(-1), 'Requested device not found');
});

test('a session runs without its terms when the memory fails', async () => {
  const rig = new ControlRig();
  rig.failNext('getMemorySessionContext', '词库不可用');
  await rig.start();
  // The failure is recorded with its reason but does not end the start. The closing message then
  // speaks of 0 loaded terms, and sentences are translated all the same.
  assert.deepEqual(rig.recorded('memory.session_fallback'), [{ reason: '词库不可用' }]);
  assert.match(rig.messages.at(-1)!, /^本场由会员手动选择千问兼容接口.*“模型原生声音”.*已载入 0 条/);
  // The seller may have to read a warning that came during the start.
  assert.equal(rig.notices.join(''), '');
  await rig.say();
  assert.deepEqual(rig.spoken, [1]);
  await rig.stop();
});

test('a platform session runs on its quote, and can be neither paused nor corrected', async () => {
  const rig = await new ControlRig(PLATFORM).start();
  assert.partialDeepStrictEqual(rig.sent('startRuntime'), [{ apiSource: 'platform', hostedQuoteId: 'quote-1' }]);
  // The model comes from the quote and not from the seller's own settings, so the session runs on
  // what was agreed.
  assert.equal(rig.state.live.activeSessionSettings?.providerConfigs.qwen.realtimeModel, 'quoted-model');
  await rig.control.toggleTranslationPause();
  assert.match(rig.messages.at(-1)!, /^平台接口暂不支持暂停恢复/);
  await rig.correct('杯子', 'flask');
  assert.deepEqual(rig.sent('addSessionCorrection'), []);
  await rig.stop();
  assert.equal(rig.state.lastSession.lastSessionRecord.id, 'platform-1');
});

test('the original voice alone needs no price, no terms and no provider', async () => {
  const rig = await new ControlRig({ ...PLATFORM, outputMode: 'original' }).start();
  // With no translation there is nothing to price, look up or connect, so even the platform's
  // interface skips these calls.
  for (const call of ['confirmHostedQuote', 'getMemorySessionContext', 'freezeBlindTestSegment', 'openSocket'])
    assert.deepEqual(rig.sent(call), []);
  assert.match(rig.messages.at(-1)!, /^本场不调用语音翻译厂商。已进入仅原声安全状态/);
  await rig.stop();
});

test('no start begins while a connection is being saved', async () => {
  const rig = new ControlRig();
  rig.state.service.setConnectionSaveBusy(true);
  await rig.control.startLiveTranslation();
  // The refusal comes before the start begins, so the message area is not emptied first, as it is
  // in the failures above, and the host hears nothing.
  assert.deepEqual(rig.messages, ['正在保存或检查服务，请稍候再开始。']);
  assert.deepEqual(rig.calls, []);
});
