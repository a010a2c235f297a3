// Stops, pauses, corrections and faults of a session that has started, and their races.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ControlRig } from '../testing/control-rig.ts';
import { stopTexts } from './stop-texts.ts';

/**
 * Goes through rig.until, so the test moves on when the press has been dealt with. Tests that race
 * a press against something else call the control directly and keep its promise.
 */
const toggle = (rig: ControlRig) => rig.until(rig.control.toggleTranslationPause());
/**
 * Turns the session settings that the provider's present socket received into text, so that one
 * pattern can check the terms as well as their order.
 */
const termsSent = (rig: ControlRig) => JSON.stringify(rig.provider.socket.session);

test("a stop finishes the sentence, and saves and counts it before the host's session ends", async () => {
  const rig = await new ControlRig().start();
  await rig.speak();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
  assert.deepEqual(rig.sent('showSessionEnd'), [{ translationCount: 1 }]);
  const names = rig.calls.map(({ name }) => name);
  assert.equal(rig.transcript.size, 2);
  // Compares the last save with the first stop, so a single save after the host's end would fail
  // the test. The one sentence has left two transcript entries.
  assert.ok(names.lastIndexOf('appendTranslationHistory') < names.indexOf('stopRuntime'));
});

test('a stop that finds nothing to stop leaves the summary alone', async () => {
  const rig = await new ControlRig().start();
  await rig.stop();
  const { lastSessionRecord } = rig.state.lastSession;
  assert.equal(lastSessionRecord.id, 'runtime-1');
  await rig.stop();
  // Compares identity, not content: the second stop must not even replace the record by an equal
  // one. The host also hears of just one stop.
  assert.equal(rig.state.lastSession.lastSessionRecord, lastSessionRecord);
  assert.deepEqual(rig.sent('stopRuntime'), ['user']);
});

// The reason has to be the last message. A stop for this reason skips both the stopping display
// and the closing summary that a seller's own stop would bring.
test('an empty wallet is told as the reason, keeps the stop button, and shows no summary', async () => {
  const rig = await new ControlRig().start();
  await rig.stop('hosted_wallet_insufficient');
  assert.equal(rig.messages.at(-1), '余额已用完，本场同传已停止。请充值后重新开始。');
  assert.deepEqual(rig.sent('showStopping'), []);
  assert.deepEqual(rig.sent('showSessionEnd'), []);
});

test('the window comes to rest when both the session and the host fail to stop', async () => {
  const rig = await new ControlRig().start();
  // Breaks the session's own stop, and the next line breaks the host's. The caller gets the
  // session's error, "broken", and not the host's "gone", yet the window must still reach its idle
  // state.
  Object.assign(rig.state.live.currentSession!, { stop: () => Promise.reject(new Error('broken')) });
  rig.failNext('stopRuntime', 'gone');
  await assert.rejects(rig.until(rig.requestStop()), /broken/);
  assert.equal(rig.shown.runtime, '未运行');
  assert.equal(rig.state.live.stoppable, false);
  // The host has not confirmed its stop, so the source witness must not be told that the stop is
  // complete.
  assert.deepEqual(rig.sent('completeSourceWitnessStop'), []);
});

test('a stop that the host refuses is told as it is, with its own reason first', async () => {
  for (const [reason, said] of [
    ['user', /^译音与字幕已停止，但软件没有确认本场已结束。/],
    ['hosted_wallet_insufficient', /^余额已用完.* 译音与字幕已停止，但软件没有确认本场已结束。/],
  ] as const) {
    const rig = await new ControlRig().start();
    rig.failNext('stopRuntime', 'refused');
    await rig.until(rig.requestStop(reason));
    assert.match(rig.messages.at(-1)!, said);
    // Searches all recorded calls and not just the last message, because a claim of a safe stop
    // could also reach the seller through a status display.
    assert.doesNotMatch(JSON.stringify(rig.calls), /安全停止/);
    // The next start ends it first.
    await rig.start();
    // The unconfirmed stop is remembered in the last session's state. The next start repeats it
    // under a reason of its own before its first step, as the host refuses a preflight while a
    // session is open.
    assert.deepEqual(rig.sent('stopRuntime'), [reason, 'unconfirmed_stop_repeated']);
    await rig.stop();
  }
});

test('a pause translates nothing, and the resume goes on with the same session, terms and transcript', async () => {
  const rig = await new ControlRig().start();
  await rig.say();
  await rig.correct('杯子', 'flask');
  // The second press arrives while the first is still being carried out. It must not count as a
  // resume, so the translation is paused afterwards.
  await Promise.all([rig.control.toggleTranslationPause(), toggle(rig)]);
  assert.equal(rig.shown.runtime, '翻译已暂停');
  await rig.assertReleased();
  await rig.say();
  await toggle(rig);
  await rig.wait(2000);
  await rig.say();

  // Sentence 2 was said during the pause and is missing. The two translated sentences give two
  // rows here and, at two entries each, a transcript of four after the stop.
  assert.deepEqual(rig.spoken, [1, 3]);
  // The resume opens a new connection, which must get the term known from the start followed by
  // the correction made before the pause.
  assert.match(termsSent(rig), /"汀帆":"Tingfan","杯子":"flask"/);
  // A pause does not end the host's session, so the resume must not start a second one.
  assert.equal(rig.sent('startRuntime').length, 1);
  assert.equal(rig.rows.size, 2);
  await rig.stop();
  assert.equal(rig.transcript.size, 4);
});

test('a pause leaves the seller’s own voice in the live mix', async () => {
  const mix = { liveMixEnabled: true, outputDeviceId: 'cable', sourceVolume: 0.3 };
  const rig = await new ControlRig(mix).start();
  await toggle(rig);
  await rig.say();
  // Looks in the newest audio graph for a gain of 0.3, the source volume set above, that is still
  // connected. A pause that tore down the whole graph would silence the seller as well.
  assert.ok(rig.graphs.at(-1)!.gains.some(({ gain, connectedTo }) => gain.value === 0.3 && connectedTo));
  await toggle(rig);
  await rig.say();
  assert.deepEqual(rig.spoken, [2]);
  await rig.stop();
});

test('a busy page, which hears of a press before the sound that came first, still keeps a pause to its limits', async () => {
  const rig = await new ControlRig().start();
  const { live } = rig.state;
  /** A sentence, the press, and a second sentence, all of which the page gets at once. */
  async function pressWhileBusy(held: boolean): Promise<void> {
    const capture = rig.captures.at(-1)!;
    // Holds back the captured sound while the clock runs on. Both sentences and the press then
    // reach the page together.
    capture.pageBusy = true;
    await rig.speak();
    await rig.wait(600);
    const pressedAtMs = rig.clock.now();
    await rig.speak();
    await rig.wait(600);
    // The press is handed over after both sentences were spoken, but with the time at which it was
    // made. The sound is let through after it, so a check of the present hold state would also
    // swallow the first sentence.
    live.setInputHeld(held, pressedAtMs);
    capture.pageBusy = false;
    await rig.wait(2000);
  }
  await pressWhileBusy(true);
  await pressWhileBusy(false);
  await rig.stop();
  // The first round speaks 1, presses hold and speaks 2. The second speaks 3, lets go and speaks
  // 4. Sentences 2 and 3 fall between the two presses and stay private.
  assert.deepEqual(rig.spoken, [1, 4]);
});

test('a stop keeps a pause to its limits, too, when the page was busy since before that', async () => {
  const rig = await new ControlRig().start();
  const { live } = rig.state;
  // This is not reset before the stop, so the stop itself has to bring in the waiting sound and
  // judge it by the times of the presses.
  rig.captures.at(-1)!.pageBusy = true;
  const presses: [held: boolean, atMs: number][] = [];
  for (const held of [true, false, true]) {
    await rig.speak();
    await rig.wait(200);
    presses.push([held, rig.clock.now()]);
  }
  // The presses are applied late but in their order: hold after sentence 1, release after 2, hold
  // again after 3. That leaves 1 and 3 to be heard.
  for (const [held, atMs] of presses) live.setInputHeld(held, atMs);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 3], 'the second sentence was private');
});

test('the same button lets go of an input that the shell holds', async () => {
  const rig = await new ControlRig().start();
  rig.state.live.setInputHeld(true);
  await rig.say();
  // With the input held by the shell, this press lets go of the hold and does not add a pause on
  // top. Sentence 1 stays private and sentence 2 is translated.
  await toggle(rig);
  await rig.say();
  assert.equal(rig.state.live.paused, false);
  assert.deepEqual(rig.spoken, [2]);
  await rig.stop();
});

test('a resume that fails stays paused, and can be tried again', async () => {
  const rig = await new ControlRig().start();
  await toggle(rig);
  // Makes one request for the microphone fail, so the following press can succeed. After the
  // failure the state must still say paused and nothing may be left open.
  rig.failNext('getUserMedia', '麦克风被占用');
  await toggle(rig);
  assert.equal(rig.messages.at(-1), '继续翻译失败：麦克风被占用');
  assert.equal(rig.state.live.translationPaused, true);
  await rig.assertReleased();
  await toggle(rig);
  assert.equal(rig.state.live.translationPaused, false);
  await rig.stop();
});

/**
 * Each entry brings a running session to a certain moment and hands back the work still under way.
 * The promise is wrapped in an object because an async function that returned it bare would wait
 * for it, and the moment would be over.
 */
const moments: Record<string, (rig: ControlRig) => Promise<{ pending?: Promise<unknown> }>> = {
  'a pause': async (rig) => ({ pending: rig.control.toggleTranslationPause() }),
  'the time after a pause': (rig) => toggle(rig).then(() => ({})),
  'a resume': (rig) => toggle(rig).then(() => ({ pending: rig.control.toggleTranslationPause() })),
  'a resume whose connection gets no answer': async (rig) => {
    await toggle(rig);
    // Leaves the handshake without an answer, so the resume is still hanging when the stop
    // arrives.
    rig.provider.answerHandshake = () => {};
    const pending = rig.control.toggleTranslationPause();
    await rig.wait(1000);
    return { pending };
  },
  'a resume that fails': async (rig) => {
    await toggle(rig);
    rig.microphoneMissing = true;
    return { pending: rig.control.toggleTranslationPause() };
  },
  "a correction's handshake": async (rig) => {
    Object.assign(rig.correctionForm, { sourceText: '杯子', targetText: 'flask' });
    const pending = rig.control.submitLiveCorrection();
    await rig.wait(100);
    return { pending };
  },
  'a reconnect': async (rig) => {
    rig.provider.socket.hangUp();
    await rig.wait(100);
    return {};
  },
};
for (const [moment, reach] of Object.entries(moments))
  test(`a stop during ${moment} ends everything, and has the last word`, async () => {
    const rig = await new ControlRig().start();
    const { pending } = await reach(rig);
    const requestedAtMs = rig.clock.now();
    // The stop has to win against a press of the pause button at the same time and against the
    // pending work. Moments without such work leave pending undefined, which Promise.all accepts.
    await rig.until(Promise.all([rig.requestStop(), rig.control.toggleTranslationPause(), pending]));
    // Measured on the rig's clock. A stop that waited for an unanswered handshake to run out could
    // exceed this limit.
    assert.ok(rig.clock.now() - requestedAtMs < 5000, 'the stop was held up');
    await rig.assertAtRest();
    assert.equal(rig.messages.at(-1), '本场已安全停止，译音与字幕已清空。');
  });

const unheard: Record<string, (rig: ControlRig) => unknown> = {
  'a provider that hangs': ({ provider }) => (provider.silent = true),
  'a voice that is far behind': ({ provider }) => (provider.separateVoiceMs = 150_000),
  'a voice service that is away': ({ provider }) => {
    // Hanging up cuts the present voice connection, and the flag keeps a new one from coming
    // about.
    provider.down.voice = true;
    provider.voiceSockets.at(-1)!.hangUp();
  },
  'an output that is gone for five seconds': (rig) => {
    rig.provider.separateVoiceMs = 4000;
    rig.outputMissing = true;
    rig.graphs[0]!.loseDevice();
    // Runs on the rig's clock, so the five seconds pass along with the test's own waiting.
    rig.clock.setTimer(() => (rig.outputMissing = false), 5000);
  },
};
for (const [cause, happen] of Object.entries(unheard))
  test(`a stop that keeps the last words from the audience says so: ${cause}`, async () => {
    const rig = await new ControlRig({ provider: 'volcengine', outputDeviceId: 'cable' }).start();
    happen(rig);
    await rig.speak();
    await rig.stop();
    // Both parts are required: the stop still counts as confirmed, and the loss of the last words
    // is added at its end.
    assert.match(rig.messages.at(-1)!, /^本场已安全停止.*最后说的话没能全部传给观众。$/);
  });

test('a correction that the host answers after the stop says nothing in the next session', async () => {
  const rig = await new ControlRig().start();
  // Keeps back the host's answer until release is called. A whole stop and a new start fit in
  // between, so the answer meets a session that it does not belong to.
  const release = rig.hold('addSessionCorrection');
  Object.assign(rig.correctionForm, { sourceText: '杯子', targetText: 'flask' });
  const correcting = rig.control.submitLiveCorrection();
  await rig.stop();
  await rig.start();
  const told = rig.messages.length;
  release();
  await rig.until(correcting);
  assert.equal(rig.messages.length, told);
  await rig.stop();
});

test('a stop tells what became of the corrections, and shows those that wait for confirmation', async () => {
  const rig = await new ControlRig().start();
  await rig.correct('盖子', 'lid');
  assert.equal(rig.correctionForm.targetText, '');
  // Gives each outcome a count of one, so the message must name all four. A value left out of the
  // text would go unnoticed with zeros.
  rig.correctionReview = { saved: 1, highRiskSkipped: 1, waiting: 1, failed: 1 };
  await rig.stop();
  assert.match(rig.messages.at(-1)!, /。 1 条非高风险.* 1 条价格、数字.* 1 条纠错还没放进.* 1 条待确认内容保存失败/);
  assert.deepEqual(rig.sent('applyMemorySnapshot'), [{ candidates: [] }]);
});

test('the seller is told of all that went wrong, and what became of each correction: the shell shows no success', () => {
  const correctionReview = { saved: 0, highRiskSkipped: 0, waiting: 0, failed: 0 };
  const sound = { confirmed: true, correctionReview };
  assert.equal(stopTexts('user', sound, false).tone, 'success');
  assert.equal(stopTexts('user', sound, true).tone, 'error');
  assert.equal(stopTexts('user', { ...sound, confirmed: false }, false).tone, 'error');
  assert.equal(stopTexts('hosted_wallet_insufficient', sound, false).tone, 'error');
  // Sets one count to 1 at a time. Even a saved correction takes away the success tone, because
  // the shell shows no success and the seller would miss the news.
  for (const outcome of Object.keys(correctionReview)) {
    const review = { ...correctionReview, [outcome]: 1 };
    assert.equal(stopTexts('user', { ...sound, correctionReview: review }, false).tone, 'error', outcome);
  }
});

test('a correction that cannot take effect keeps its text, and the old connection translates on', async () => {
  const rig = await new ControlRig().start();
  // An empty translation is turned down in the window, before the host hears of it.
  await rig.correct('杯子', '');
  assert.deepEqual(rig.sent('addSessionCorrection'), []);
  rig.provider.down.translation = true;
  await rig.correct('杯子', 'flask');
  // The text stays in the form for another try, while an accepted correction empties it. The
  // translation of the next sentence shows that the old connection was kept.
  assert.equal(rig.correctionForm.targetText, 'flask');
  assert.equal(rig.sent('renderLiveCorrectionAvailability').at(-1), '切换失败 · 旧会话继续，可重试');
  await rig.say();
  assert.deepEqual(rig.spoken, [1]);
  await rig.stop();
});

test('a refused correction is not sent along with a later one', async () => {
  const rig = await new ControlRig().start();
  await rig.correct('杯子', 'flask');
  rig.provider.down.translation = true;
  await rig.correct('保温', 'Green Pine thermos');
  rig.provider.down.translation = false;
  await rig.correct('青松保温杯', 'Green Pine thermos');
  // The pattern allows nothing between the three pairs, so the refused term would break it if it
  // had been kept for later.
  const sent = /"汀帆":"Tingfan","杯子":"flask","青松保温杯":"Green Pine thermos"/;
  assert.match(termsSent(rig), sent);
  await toggle(rig);
  // The pause and resume make a new connection, which must be given the same terms and must not
  // bring back the refused one.
  await toggle(rig);
  assert.match(termsSent(rig), sent);
  await rig.stop();
});

test("a provider's error is told in our words, and then the countdown stays until the connection is back", async () => {
  const rig = await new ControlRig().start();
  await rig.speak();
  rig.provider.socket.receive({ type: 'error', error: { message: 'token expired' } });
  await rig.wait(100);
  // The provider's own words, "token expired", must not appear. The pattern is tied to the start
  // of the last two messages, so our explanation comes first and the countdown second.
  assert.match(rig.messages.slice(-2).join('|'), /^翻译连接暂时异常，直播继续.*\|正在恢复翻译连接，1 秒后重试/);
  await rig.say();
  // The sentence spoken before the error is neither lost nor heard twice, and the break counts as
  // one recovery.
  assert.deepEqual(rig.spoken, [1, 2]);
  assert.equal(rig.state.live.sessionRecapCounters.recoveries, 1);
  await rig.stop();
});

test('a connection that comes back hides no notice from the seller', async () => {
  const rig = await new ControlRig().start();
  // Drops the notices of the start, so that whatever is found at the end came from the
  // reconnection.
  rig.notices.length = 0;
  await rig.speak();
  rig.provider.socket.hangUp(1011);
  await rig.say();
  assert.match(rig.messages.at(-1)!, /^翻译连接已恢复/);
  assert.deepEqual(rig.notices, []);
  await rig.stop();
});

test('a provider that never answers pauses the translation and leaves the session running', async () => {
  const rig = new ControlRig();
  rig.provider.down.translation = true;
  await rig.start();
  await rig.wait(60_000);
  assert.equal(rig.shown.runtime, '直播继续 · 翻译暂停');
  // After a minute on the rig's clock there have been four connections in all, and the attempts
  // have ended. The host's session stays open, since the pause concerns the translation alone.
  assert.equal(rig.provider.translationSockets.length, 4);
  assert.equal(rig.recorded('provider.translation_paused_after_reconnect_exhausted').length, 1);
  assert.equal(rig.hostSession, 'runtime-1');
  await rig.stop();
});
