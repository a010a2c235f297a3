/*
 * Runs whole live sessions on a `SessionRig`, whose clock, microphones, captures and provider are
 * played by the tests, and checks what becomes of the input when something goes wrong with it.
 * Most tests start a rig, disturb it by `emit`, `pageBusy` or `background`, move the rig's clock,
 * and stop the session. Sentences are numbered as they are spoken, so `rig.spoken` tells which of
 * them were translated, and a missing number is a lost sentence. Messages, standing faults,
 * reminders and the recorded events show what the seller and the log got. Several records exist
 * only after the session has ended, which is why some assertions follow `stop`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mandarinSpeech } from '../../../../tests/fixtures/speech/mandarin.ts';
import { clamp } from '../../../src/shared/values.ts';
import { decodeBase64Pcm16, floatToPcm16, pcm16ToFloat } from '../../audio/pcm16.ts';
import { chunksOf, encodeBase64Pcm16, noise, vowel } from '../../audio/testing/signals.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { ROOM, speechOf, translationOf } from '../testing/numbered-sentences.ts';
import { qwenFrames } from '../testing/qwen-turn.ts';
import { QWEN, SessionRig, VOLCENGINE } from '../testing/session-rig.ts';

// Sentence 1 falls into the hold and sentence 2 after it, so [2] proves both that nothing leaks
// out and that the release works. The held sound is not left out of the upload but replaced by
// zeros, chunk for chunk, and the count of 21 shows it.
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

// The delay is the longest one of a recent stretch of time, not the latest one, so a short wait
// after a long one must not lower it.
test('a busy computer is told by what waited for the page, until all has been on time for a while', async () => {
  const rig = await new SessionRig(QWEN).start();
  const delayMs = () => rig.session.translationRecoveryState.soundDelayMs;
  await rig.say();
  assert.equal(delayMs(), 0);
  const [capture] = rig.captures;
  // After the second round the figure must still be 2500 ms, although that wait took just 2000:
  // the longer one is recent enough to count.
  for (const busyMs of [2500, 2000]) {
    capture!.pageBusy = true;
    await rig.wait(busyMs);
    capture!.pageBusy = false;
    await rig.wait(1000);
    assert.ok(Math.abs(delayMs() - 2500) < 200, `${delayMs()} ms`);
  }
  // Now the first wait ended 11 s ago (1000 + 2000 + 1000 + 7000 ms) and the second 8 s ago. The
  // first has dropped out and the second still counts, so the memory must reach back between 8 and
  // 11 s. Whoever changes that span has to change these waits.
  await rig.wait(7000);
  assert.ok(Math.abs(delayMs() - 2000) < 200, `the first is over, the second is not: ${delayMs()} ms`);
  rig.clock.freeze(20_000);
  assert.ok(delayMs() > 18_000, `whatever else waits for the page is late, too: ${delayMs()} ms`);
  // 11 s on time are enough to forget even the freeze of 20 s.
  await rig.wait(11_000);
  assert.equal(delayMs(), 0);
  await rig.stop();
});

// Covers a quick return, a longer absence and a change of device in one session. A failed attempt
// must change what is shown, but not end the broadcast.
test('a lost microphone is opened again, and one that stays away ends nothing', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.microphones[0]!.emit('ended');
  await rig.wait(500);
  await rig.say();
  assert.deepEqual(rig.spoken, [1]);
  rig.microphoneMissing = true;
  rig.microphones[1]!.emit('mute');
  await rig.wait(5000);
  // The null in the third record does not mean that the program gives up: below, the microphone is
  // opened without any act of the seller.
  assert.deepEqual(rig.column('audio.input_recovery_failed', 'nextRetryDelayMs'), [1000, 3000, null]);
  assert.equal(rig.shown.microphone, '麦克风暂不可用，直播继续');
  // In another port.
  rig.facts.microphoneId = 'port-2';
  // The id was changed while the microphone was away, so the next attempt has to read the setting
  // anew and not reuse the id with which the session began.
  rig.microphoneMissing = false;
  await rig.wait(3000);
  assert.equal(rig.microphoneIds.at(-1), 'port-2');
  await rig.stop();
});

// Two outages overlap here: the sentence is spoken while the translation is down, and the
// microphone goes before the connection is back. The stored sound must be sent on its own, without
// waiting for new input.
test('speech that waits for a reconnect is translated although the microphone is lost meanwhile', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.say();
  rig.microphoneMissing = true;
  rig.microphones[0]!.emit('ended');
  rig.provider.down.translation = false;
  await rig.wait(5000);
  assert.deepEqual(rig.spoken, [1]);
  rig.microphoneMissing = false;
  await rig.wait(3000);
  assert.equal(rig.shown.runtime, '真实同传中');
  await rig.stop();
  // The stop has to end because the provider is done. Another reason here would mean that the
  // session still waited for something after both outages were over.
  assert.deepEqual(rig.column('provider.stop_drain_finished', 'reason'), ['finished']);
});

// A provider that finds the end of a sentence by the pause after it needs sound to go on arriving.
// If the upload simply ceased with the microphone, sentence 1 would hang until the device is back.
for (const road of [QWEN, VOLCENGINE])
  test(`the sentence in which the microphone was lost is translated soon, and not only when it is back: ${road.provider}`, async () => {
    const rig = await new SessionRig(road).start();
    rig.provider.pauseMs = 800;
    await rig.speak();
    rig.microphoneMissing = true;
    rig.microphones[0]!.emit('ended');
    await rig.wait(3000);
    assert.deepEqual(rig.spoken, [1]);
    // With the 3 s before, the microphone is away for a full minute, and the one translation
    // socket must last through it. A second socket would mean that the loss of the device had cost
    // the connection, too.
    await rig.wait(57_000);
    assert.equal(rig.provider.translationSockets.length, 1);
    rig.microphoneMissing = false;
    await rig.wait(3000);
    await rig.say();
    await rig.stop();
    assert.deepEqual(rig.spoken, [1, 2]);
  });

// The two roads differ on purpose in how much silence they get in 60 s of absence: about all 60 s
// for Volcengine, and 6 to 9 s for Qwen. A common rule for both would break one of the two ranges.
test('while the microphone is away, Volcengine gets silence in real time, and Qwen only a little', async () => {
  for (const [road, leastMs, mostMs] of [
    [VOLCENGINE, 59_000, 61_000],
    [QWEN, 6000, 9000],
  ] as const) {
    const rig = await new SessionRig(road).start();
    // The socket has heard sound before the loss, so the silence is measured as a difference.
    const beforeMs = rig.provider.socket.heardMs;
    rig.microphoneMissing = true;
    rig.microphones[0]!.emit('ended');
    await rig.wait(60_000);
    const heardMs = rig.provider.socket.heardMs - beforeMs;
    assert.ok(heardMs > leastMs && heardMs < mostMs, `${road.provider} got ${heardMs} ms`);
    await rig.stop();
  }
});

// The gap must not look like the pause that ends a sentence, so both halves have to end up in one
// row.
test('a loose plug that is back within a second does not split the sentence', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.pauseMs = 800;
  await rig.speak();
  rig.microphoneMissing = true;
  rig.microphones[0]!.emit('ended');
  await rig.wait(900);
  rig.microphoneMissing = false;
  // Steps of 10 ms find the moment at which the second capture exists. A fixed wait could let more
  // silence pass before the sentence goes on, and the provider would rightly split it at 800 ms.
  while (rig.captures.length < 2) await rig.clock.advance(10);
  await rig.speak(600, { goesOn: true });
  await rig.wait(2000);
  await rig.stop();
  assert.equal(rig.rows.size, 1);
});

// The provider hangs up whenever it has heard nothing new in 6 s, for 30 rounds. A reconnect that
// hides the real cause would show in one of them, since the fault and the reconnecting state are
// checked in each.
test('where the provider ends each session that gets no sound, the seller still reads of the lost microphone', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.microphoneMissing = true;
  rig.microphones[0]!.emit('ended');
  for (let heardMs = 0, waitedMs = 0; waitedMs < 180_000; waitedMs += 6000) {
    await rig.wait(6000);
    const { socket } = rig.provider;
    // `heardMs` keeps the figure of the round before. An equal figure means that no sound arrived
    // in between, and that is when this provider ends the session.
    if (socket.heardMs === heardMs) socket.hangUp();
    heardMs = socket.heardMs;
    assert.equal(rig.session.standingFault, 'microphoneLost');
    assert.equal(rig.session.translationRecoveryState.reconnecting, false);
  }
  rig.microphoneMissing = false;
  await rig.wait(3000);
  await rig.say();
  assert.deepEqual(rig.spoken, [1]);
  await rig.stop();
});

// The next sentence begins 1 s after the plug is back, so an attempt must fall into that second.
// An interval that grows with the absence would lose sentence 3, which follows the longest one.
test('a loose plug costs at most a second of speech more than the time in which it was out', async () => {
  const rig = await new SessionRig(QWEN).start();
  for (const outMs of [1300, 2500, 5000]) {
    rig.microphoneMissing = true;
    rig.microphones.at(-1)!.emit('ended');
    await rig.wait(outMs);
    rig.microphoneMissing = false;
    await rig.wait(1000);
    await rig.say();
  }
  // Attempts go on at a steady pace: 2.5 s more of absence, from 2500 to 5000 ms, cost three more
  // of them.
  assert.deepEqual(rig.column('audio.input_device_reacquired', 'attempts'), [3, 4, 7]);
  await rig.wait(8000);
  // Three losses in quick succession give one record of recovery, which comes after the input has
  // stayed good for a while.
  assert.equal(rig.recorded('audio.input_signal_recovered').length, 1);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3]);
});

// Exact zeros can mean a dead device or a noise gate between two sentences. The program tells them
// apart by the silences that it has already seen end with sound, so the same 4 s are judged
// differently at the start and later on.
test('a microphone that goes dead is opened again, and behind a noise gate only when that outlasts the pauses', async () => {
  const rig = await new SessionRig(QWEN).start();
  async function keepSilent(seconds: number): Promise<void> {
    // A chunk has 1600 samples, which are 100 ms, hence ten chunks for a second.
    for (let chunk = 0; chunk < 10 * seconds; chunk++) await rig.capture(new Float32Array(1600));
  }
  await keepSilent(4);
  assert.equal(rig.microphones.length, 2);
  await rig.wait(15_000);
  assert.equal(rig.messages.at(-1), '收音环境已恢复稳定。');
  // Each pause is followed by speech, or by the longer test below, and may reopen nothing. The 4 s
  // that sufficed before the first word do not suffice any more.
  for (const seconds of [4, 8, 20, 50]) {
    await rig.speak();
    await keepSilent(seconds);
  }
  assert.equal(rig.microphones.length, 2);
  await rig.speak();
  // 100 s are twice the longest pause of 50 s, so this silence is no longer taken for a gate that
  // is closed.
  await keepSilent(100);
  assert.equal(rig.microphones.length, 3);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5]);
});

// Silence has to be judged by the sound itself and not by the time since the last delivery,
// because a busy page holds back speech that has long been said.
test('what waits for a busy page is heard before a silent microphone is opened again', async () => {
  const rig = await new SessionRig(QWEN).start();
  const [capture] = rig.captures;
  const { background } = rig;
  // The background is exact zeros, so that nothing but the sentences themselves can prove that the
  // microphone lives.
  rig.background = [new Float32Array(1600)];
  await rig.say();
  await rig.wait(1000);
  capture!.pageBusy = true;
  await rig.wait(1000);
  await rig.speak(1000);
  capture!.pageBusy = false;
  // Sentence 2 was held back and came late. Counted from it, the silence is still too short for a
  // reopening; counted from sentence 1 it would not be.
  await rig.wait(9000);
  assert.equal(rig.microphones.length, 1);
  capture!.pageBusy = true;
  await rig.wait(2000);
  capture!.pageBusy = false;
  // These 200 ms let the held-back silence arrive. With it the limit is passed, and the reopening
  // has to come at once rather than start a new wait.
  await rig.wait(200);
  assert.equal(rig.microphones.length, 2, 'nothing was said meanwhile');
  rig.background = background;
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

// The counterpart of the test before: a delay that never ends must not put off the reopening again
// and again. The same 4 s as on a punctual page have to do.
test('a dead microphone is opened again as soon on a page that is always late', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.captures[0]!.blocksBehind = 4;
  await rig.say();
  rig.background = [new Float32Array(1600)];
  await rig.wait(4000);
  assert.equal(rig.microphones.length, 2);
  await rig.stop();
});

// The mute opens a new stream while the old one still holds 3 s of undelivered sound. That sound
// has to be taken over before the old capture is dropped.
test('what waits for a busy page is heard although the seller has muted the microphone after it', async () => {
  const rig = await new SessionRig(QWEN).start();
  const [capture] = rig.captures;
  Object.assign(capture!, { pageBusy: true, blockTakesMs: 60 });
  const sentence = ++rig.provider.latestSentence;
  // 30 chunks of 100 ms go in while the clock is frozen in steps of the same length. The sentence
  // lies in chunks 12 to 19, thus from 1.2 to 2.0 s, with room sound on both sides.
  for (let chunk = 0; chunk < 30; chunk++) {
    capture!.hear(chunk >= 12 && chunk < 20 ? speechOf(sentence) : ROOM[0]!);
    rig.clock.freeze(100);
  }
  rig.microphones[0]!.emit('mute');
  await rig.wait(4000);
  assert.equal(rig.microphones.length, 2);
  await rig.stop();
  assert.deepEqual(rig.spoken, [sentence]);
  assert.deepEqual(rig.column('session.renderer_stopped', 'zeroFilledProviderPcmChunks'), [0], 'nothing cuts into it');
});

// Log and notices have different thresholds: ten disturbances give ten records, but one notice.
test('the log has each strip of packing tape and each shout, and the seller is told only of what lasts', async () => {
  const rig = await new SessionRig(QWEN).start();
  // Twelvefold speech goes beyond full scale, and `clamp` flattens it there, which is what
  // clipping looks like in the samples.
  const clipped = speechOf(0).map((sample) => clamp(12 * sample, -1, 1));
  const tape = pcm16ToFloat(chunksOf(noise(-20), 1)[0]!);
  // The tape lasts 0.7 s each time and the shout 1 s, which is too short for a notice. The last
  // sound lasts 12 s, and it alone is told. The 3.5 s between them let each one end, or they would
  // be logged as fewer.
  for (const [sound, chunks] of [
    ...Array<[typeof tape, number]>(8).fill([tape, 7]),
    [clipped, 10],
    [clipped, 120],
  ] as const) {
    for (let chunk = 0; chunk < chunks; chunk++) await rig.capture(sound);
    await rig.wait(3500);
  }
  assert.deepEqual(rig.notices, [LIVE_NOTICES.clipping.running]);
  const logged = rig.column('audio.input_health_warning', 'classification');
  assert.deepEqual(logged, [...Array<string>(8).fill('noisy'), 'clipping', 'clipping']);
  await rig.stop();
});

// Each mute opens the microphone anew, so three mutes make four microphones. What has been told
// must outlive the single stream, or the seller would read the same notice after each of them.
test('of a microphone that hisses the seller is not told again each time that he has muted it', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.unheardLimitMs = Infinity;
  rig.background = chunksOf(noise(-30), 20).map((chunk) => pcm16ToFloat(chunk));
  for (let muted = 0; muted < 3; muted++) {
    await rig.wait(20_000);
    rig.microphones.at(-1)!.emit('mute');
  }
  await rig.wait(20_000);
  assert.equal(rig.microphones.length, 4);
  assert.deepEqual(rig.notices, [LIVE_NOTICES.noisy.running]);
  await rig.stop();
});

// The full list is compared, so a repeated message fails as well as a missing one. The order
// counts, too: first the advice, then the notice, and the recovery when the room is quiet again.
test('a room that is as loud as a fan beside the microphone is told once, and so is its end', async () => {
  const rig = await new SessionRig(QWEN).start();
  const quiet = rig.background;
  rig.background = chunksOf(noise(-30), 20).map((chunk) => pcm16ToFloat(chunk));
  await rig.wait(30_000);
  rig.background = quiet;
  await rig.wait(30_000);
  const advice = '检测到人声候选受环境声干扰，但不会自动停场；请把麦克风靠近主播。';
  assert.deepEqual(rig.messages, [advice, LIVE_NOTICES.noisy.running, '收音环境已恢复稳定。']);
  await rig.stop();
});

// The first reminder comes between 40 and 50 s after the loss, and the next within 125 s more. The
// same 125 s under `inputHeld` bring none, since a seller who pauses needs no reminder.
test('the seller is reminded above all windows of a microphone that is lost, as of a silent one, but not in a pause', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  rig.microphoneMissing = true;
  rig.microphones[0]!.emit('ended');
  await rig.wait(40_000);
  assert.equal(rig.reminders.length, 0);
  await rig.wait(10_000);
  assert.equal(rig.reminders.length, 1);
  await rig.wait(125_000);
  assert.equal(rig.reminders.length, 2);
  rig.facts.inputHeld = true;
  await rig.wait(125_000);
  assert.equal(rig.reminders.length, 2);
  await rig.stop();
});

// The microphone delivers nothing here that the program itself takes for speech; the sentences
// come as the provider's frames alone. Each must start the wait for a reminder anew: 120 s pass
// without one, and then 50 s without a sentence bring it.
test('a whisper that only the provider hears is no silence', async () => {
  const rig = await new SessionRig(QWEN).start();
  for (let sentence = 1; sentence <= 6; sentence++) {
    await rig.wait(20_000);
    rig.provider.socket.receive(
      ...qwenFrames({ sentence, start: 20_000 * sentence, end: 20_000 * sentence + 900 }, true),
    );
  }
  assert.equal(rig.reminders.length, 0);
  await rig.wait(50_000);
  assert.equal(rig.reminders.length, 1);
  await rig.stop();
});

// Real speech is used at a hundredth of its level, repeated by the modulo until it fills 600
// chunks, thus 60 s. There is sound in it all the time, so a check for exact silence would never
// remind anyone.
test('the seller is reminded of a microphone that another program has turned down', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say(3);
  const speech = pcm16ToFloat(mandarinSpeech().samples);
  const faint = chunksOf((k) => speech[k % speech.length]! / 100, 600);
  for (const chunk of faint) await rig.capture(pcm16ToFloat(chunk));
  assert.equal(rig.reminders.length, 1);
  await rig.stop();
});

// The standing fault follows the latest attempt and changes with its error within 2 s, while the
// log stays at three records in 64 s, although two new kinds of error occur in that time.
test('a microphone that is plugged in a minute later is opened by itself, and the log is not filled meanwhile', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.microphoneMissing = true;
  rig.microphones[0]!.emit('ended');
  await rig.wait(60_000);
  assert.equal(rig.session.standingFault, 'microphoneLost');
  rig.microphoneError = 'NotReadableError';
  await rig.wait(2000);
  assert.equal(rig.session.standingFault, 'microphoneTaken');
  rig.microphoneError = 'NotAllowedError';
  await rig.wait(2000);
  assert.equal(rig.session.standingFault, 'microphoneForbidden');
  assert.equal(rig.recorded('audio.input_recovery_failed').length, 3);
  rig.microphoneMissing = false;
  await rig.wait(2000);
  assert.equal(rig.session.standingFault, null);
  await rig.say();
  await rig.stop();
  assert.equal(rig.rows.size, 1);
});

// Here the device reports no loss: the stream is there but brings no sound. The streams opened
// later are silent at first, too, so the fault must stand until one of them delivers, and then
// clear itself.
test('a capture that stands still is told of, and opened anew by itself', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.captures[0]!.stuck = rig.laterStreamsSilent = true;
  await rig.wait(8000);
  assert.equal(rig.session.standingFault, 'captureStopped');
  rig.laterStreamsSilent = false;
  await rig.wait(4000);
  assert.equal(rig.session.standingFault, null);
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
  assert.deepEqual(rig.column('audio.input_background_retry_requested', 'reasonCode'), ['capture-standstill']);
});

// Neither silence alone nor the driver's flag alone makes this fault. It needs both, and sound
// that really arrives outweighs the flag.
test('a muted microphone is told of for as long as it is muted, but not in a pause', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { background } = rig;
  rig.background = [new Float32Array(background[0]!.length)];
  rig.microphones[0]!.emit('mute');
  await rig.wait(1000);
  assert.equal(rig.session.standingFault, null, 'a quiet room');
  // It opens like any other one.
  const reopened = rig.microphones.at(-1)!;
  // The flag is set without an event, so the fault has to be read from the track at the moment of
  // asking.
  reopened.muted = true;
  assert.equal(rig.session.standingFault, 'microphoneMuted');
  rig.facts.inputHeld = true;
  assert.equal(rig.session.standingFault, null);
  rig.facts.inputHeld = false;
  // These samples run from -2 to 2 on a 16-bit scale. They are not zero, yet far too faint to
  // prove that the microphone works.
  rig.background = [pcm16ToFloat(Int16Array.from(background[0]!, (_, k) => (k % 5) - 2))];
  await rig.wait(500);
  assert.equal(rig.session.standingFault, 'microphoneMuted', "the echo canceller's own noise is no sound");
  rig.background = background;
  await rig.wait(500);
  assert.equal(rig.session.standingFault, null, 'sound comes, whatever the driver says');
  reopened.muted = false;
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
});

// Late sound is no missing sound: both busy spells must pass without a recorded discontinuity. The
// second one is still going on when the stop begins, so the stop has to wait for what the capture
// holds.
test('what was said while the page was busy is neither lost nor taken for a gap, also at a stop', async () => {
  const rig = await new SessionRig(QWEN).start();
  const [capture] = rig.captures;
  capture!.pageBusy = true;
  await rig.speak(1000);
  capture!.pageBusy = false;
  await rig.wait(1500);
  Object.assign(capture!, { pageBusy: true, blockTakesMs: 100 });
  await rig.wait(1000);
  await rig.speak(1000);
  // The promise is kept and not awaited here, because the stop needs the rig's clock to move
  // before it can end. `rig.until` moves it below.
  const stopped = rig.session.stop();
  await rig.clock.advance(0);
  // When the page goes on, its timers come before the sound.
  rig.clock.freeze(1000);
  await rig.until(stopped);
  assert.deepEqual(rig.spoken, [1, 2]);
  assert.equal(rig.recorded('audio.input_discontinuity').length, 0);
});

// 900 ms without a delivery and the 100 ms of the next chunk make the 1000 ms in the notice.
// Unlike in the test before, this sound never arrives, so it is a true gap.
test('a gap in what the microphone delivers is told once, and costs no later sentence', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.clock.tick(900);
  await rig.say(2);
  assert.deepEqual(rig.notices, ['检测到收音数据中断，最长间隔 1000 ms；请检查设备负载或弱网环境。']);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

// The device is back before the stop, so an attempt that was still scheduled would succeed and
// leave an open microphone after the session. The 5 s afterwards give it time to show itself.
test('a stop between two attempts opens no further microphone', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.microphoneMissing = true;
  rig.microphones[0]!.emit('ended');
  await rig.wait(500);
  rig.microphoneMissing = false;
  await rig.stop();
  await rig.wait(5000);
  assert.equal(rig.microphones.length, 1);
  assert.equal(rig.shown.microphone, '已停止');
});

test('a stop while the microphone is being opened again calls it missing at no moment', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  await rig.speak();
  await rig.wait(500);
  rig.microphones.at(-1)!.emit('ended');
  const stopped = rig.session.stop();
  await rig.clock.advance(50);
  assert.equal(rig.session.standingFault, null);
  await rig.until(stopped);
});

// At 16 kHz the voice has the same samples as the chunks of the microphone, so the echo matches
// without any resampling. Of the 8 chunks captured, 3 do not count for the reason given below,
// which leaves 5.
test('the translated voice that comes back into the microphone is replaced by silence', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.facts.directStatuses.qwen.audioSampleRate = 16_000;
  const echo = speechOf(++rig.provider.latestSentence);
  const packet = { type: 'response.audio.delta', item_id: 'voice', delta: encodeBase64Pcm16(floatToPcm16(echo)) };
  rig.provider.socket.receive(...Array(10).fill(packet), { type: 'response.audio.done', item_id: 'voice' });
  for (let chunk = 0; chunk < 8; chunk++) await rig.capture(echo);
  await rig.until(rig.session.pause());
  assert.equal(rig.recorded('audio.loopback_blocked').length, 1);
  // Two chunks pass before the echo is confirmed, and the last is still in the resampler.
  assert.deepEqual(rig.column('session.renderer_stopped', 'zeroFilledProviderPcmChunks'), [5]);
});

// With a cable, two streams are opened. The one that stays silent is closed, and the other carries
// the session alone, also after the device was lost and opened again.
test('over a cable, a microphone whose second stream is silent is heard on the first', async () => {
  const rig = new SessionRig({ ...QWEN, outputDeviceId: 'cable' });
  rig.echoStream = 'is silent';
  await rig.start();
  assert.deepEqual(
    rig.microphones.map(({ stopped }) => stopped),
    [false, true],
  );
  await rig.say();
  // It does not wait for that stream again.
  rig.microphones[0]!.emit('ended');
  await rig.wait(2000);
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

// A driver may never answer a request for a stream. The wait for the second one must have an end
// of its own, or the session would stay deaf with a working first stream.
test('over a cable, a lost microphone comes back although its driver hangs on the second stream', async () => {
  const rig = await new SessionRig({ ...QWEN, outputDeviceId: 'cable' }).start();
  rig.echoStream = 'hangs';
  rig.microphones[1]!.emit('ended');
  await rig.wait(40_000);
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
});

// The single stream of the test before last must be a lasting choice when the device is at fault,
// but not when a loose plug was. Both cases fail once, recover, and then have to show two open
// streams.
test('over a cable, a loose plug that costs the second stream once does not cost it for the rest of the sale', async () => {
  const rig = await new SessionRig({ ...QWEN, outputDeviceId: 'cable' }).start();
  const openStreams = () => rig.microphones.filter(({ stopped }) => !stopped).length;
  // The plug is out before the second stream is there, or before there is a sound on either.
  for (const loose of [{ echoStream: 'refuses' }, { laterStreamsSilent: true }] as const) {
    Object.assign(rig, loose);
    rig.microphones.at(-1)!.emit('ended');
    await rig.wait(500);
    Object.assign(rig, { echoStream: 'opens', laterStreamsSilent: false });
    rig.microphones.at(-1)!.emit('ended');
    await rig.wait(2000);
    assert.equal(openStreams(), 2);
  }
  await rig.stop();
});

for (const [where, outputLabel, liveMixEnabled, notice] of [
  ['over a cable', 'CABLE Input (VB-Audio Virtual Cable)', false, LIVE_NOTICES.voiceInMicrophone.running],
  [
    'in a live mix over a mixer',
    'VoiceMeeter Input (VB-Audio VoiceMeeter VAIO)',
    true,
    LIVE_NOTICES.voiceInMicrophone.running,
  ],
  [
    'with a monitor that may be mute',
    'LG (NVIDIA High Definition Audio)',
    false,
    LIVE_NOTICES.voiceInMicrophone.running,
  ],
  [
    'with loudspeakers in the socket for headphones',
    '耳机 (USB Audio)',
    false,
    LIVE_NOTICES.voicePastHeadphones.running,
  ],
] as const) {
  // Two streams run side by side: the first with echo cancelling, the second plain. Sentences 1
  // and 2 are said before the change, 3 during it, and 4 and 5 after it, so a loss can be traced
  // to its phase.
  test(`${where} the echo canceller is heard only once the microphone hears the voice, and from then on`, async () => {
    const rig = new SessionRig({ ...QWEN, outputDeviceId: 'cable', liveMixEnabled });
    rig.outputLabel = outputLabel;
    await rig.start();
    const [withoutEcho, plain] = rig.microphones;
    const [heard] = rig.captures;
    // In this rig every voice is a constant level, and so is its echo.
    const echo = new Float32Array(1600).fill(0.02);
    await rig.say();
    assert.deepEqual([withoutEcho!.stopped, plain!.stopped], [false, false]);
    await rig.speak(2000);
    // The echo is fed until the notice appears, for 1.5 s at most, since the change of streams
    // starts with it.
    for (let chunk = 0; chunk < 15 && !rig.messages.includes(notice); chunk++) {
      await rig.clock.advance(100);
      heard!.hear(echo);
    }
    // The page is busy at this moment, so the next sentence is still on its way from the first stream.
    heard!.pageBusy = true;
    for (let chunk = 0; chunk < 6; chunk++) heard!.hear(speechOf(rig.provider.latestSentence + 1));
    // Raised after the loop, because each of the six chunks has to carry the same sentence number.
    rig.provider.latestSentence++;
    // The canceller's stream begins a moment later.
    rig.clock.tick(300);
    await rig.wait(1500);
    assert.deepEqual([withoutEcho!.stopped, plain!.stopped], [false, true]);
    assert.equal(rig.recorded('audio.input_discontinuity').length, 0, 'the seller is sent to check the network');
    await rig.speak(2000);
    // The list is emptied so that the notice checked below must be a new one. It may not be held
    // back as already told, as the canceller has failed by then.
    rig.messages.length = 0;
    for (let chunk = 0; chunk < 15; chunk++) await rig.capture(echo);
    assert.equal(rig.messages.at(-1), notice, 'the canceller misses it, and nobody says so');
    withoutEcho!.emit('ended');
    await rig.wait(1500);
    // Two streams at the start and one after the loss make three: the plain one is not opened
    // again once the voice was heard in the microphone.
    assert.equal(rig.microphones.length, 3);
    await rig.say();
    await rig.stop();
    // The change shifts the chunks by some samples, in which the provider of this rig may find another sentence.
    for (const sentence of [1, 2, 3, 4, 5]) assert.ok(rig.spoken.includes(sentence), `${sentence} is lost`);
  });
}

// Both sounds are faint and come while the translated voice plays. The leak has to be zeroed and
// the helper let through, so loudness alone cannot be the whole rule for a change here.
for (const [what, sound, isSilenced] of [
  ['the voice that leaks out of headphones', () => 0.005, true],
  ['a helper who speaks under it from afar', vowel(-43), false],
] as const)
  test(`the provider hears ${isSilenced ? 'nothing of ' : ''}${what}, and the echo canceller stays out`, async () => {
    const rig = new SessionRig({ ...QWEN, outputDeviceId: 'phones' });
    rig.outputLabel = '耳机 (USB Audio)';
    await rig.start();
    rig.background = chunksOf(sound, 20).map((chunk) => pcm16ToFloat(chunk));
    for (let sentence = 0; sentence < 3; sentence++) {
      await rig.speak(2000);
      await rig.wait(1500);
    }
    assert.deepEqual(
      rig.microphones.map(({ stopped }) => stopped),
      [false, false],
    );
    assert.ok(!rig.messages.includes(LIVE_NOTICES.voicePastHeadphones.running));
    await rig.stop();
    assert.deepEqual(rig.spoken, [1, 2, 3]);
    assert.equal(Number(rig.column('session.renderer_stopped', 'zeroFilledProviderPcmChunks')[0]) > 20, isSilenced);
  });

// The same level of 0.005 is ignored with headphones and acted upon with a monitor, while 0.02 is
// too much even for headphones. The limit thus depends on the kind of output that the label
// suggests.
for (const [what, label, level, isFound] of [
  ['leaks out of headphones', '耳机 (USB Audio)', 0.005, false],
  ['comes from loudspeakers in their socket', '耳机 (USB Audio)', 0.02, true],
  ['comes softly from a monitor', 'DELL U2720Q (NVIDIA High Definition Audio)', 0.005, true],
] as const)
  test(`the echo canceller ${isFound ? 'comes' : 'stays out'} when the notice before the first word ${what}`, async () => {
    const rig = new SessionRig({ ...VOLCENGINE, outputDeviceId: 'phones' }, { aiOpeningText: 'This is an AI.' });
    rig.outputLabel = label;
    rig.provider.separateVoiceMs = 3000;
    rig.background = [new Float32Array(1600).fill(level)];
    await rig.until(rig.begin());
    // Some headphones play late, and a busy page hears late.
    await rig.wait(500);
    const plain = rig.microphones[1]!;
    assert.equal(plain.stopped, isFound);
    assert.equal(
      rig.messages.some((text) => text.startsWith('麦克风收到了译音')),
      isFound,
    );
    rig.background = ROOM;
    await rig.stop();
  });

// Each frame sent to the provider becomes one digit, 1 if it has a sample above 100. The first
// pattern allows no 1 at all; the second wants a single unbroken run, so that one soft syllable
// zeroed in the middle of the speech fails the test.
for (const [what, levels, heard] of [
  ['nothing of the notice that leaks out of headphones before the first word', [-48], /^0{20,}$/],
  [
    'also the soft syllables that are said over the notice into a quiet microphone',
    [-38, -47, -50, -48, -52],
    /^0+1{20,}0+$/,
  ],
] as const)
  test(`the provider hears ${what}`, async () => {
    const rig = new SessionRig({ ...VOLCENGINE, outputDeviceId: 'phones' }, { aiOpeningText: 'This is an AI.' });
    rig.outputLabel = '耳机 (USB Audio)';
    rig.provider.separateVoiceMs = 3000;
    const sound = levels.map((level) => pcm16ToFloat(chunksOf(vowel(level), 1)[0]!));
    rig.prepareGraph = () => rig.clock.setTimer(() => (rig.background = sound), 500);
    let sounds = '';
    // `send` is wrapped during the handshake, before any sound is uploaded, so no frame is missed.
    // As this replaces the rig's own answer, it must also report the started session itself.
    rig.provider.answerHandshake = (socket) => {
      const send = socket.send.bind(socket);
      socket.send = (frame) => {
        const samples = decodeBase64Pcm16(JSON.parse(frame).audio ?? '');
        sounds += samples.some((sample) => Math.abs(sample) > 100) ? '1' : '0';
        send(frame);
      };
      socket.receive({ type: 'session.started' });
    };
    await rig.until(rig.begin());
    rig.background = ROOM;
    await rig.wait(500);
    assert.match(sounds, heard);
    await rig.stop();
  });

// What was learned about the leak holds for one microphone, known by its label. If it were kept
// for another one, a quiet device would be silenced as if its speech were the leak.
for (const [what, label, isSilenced] of [
  ['a lost microphone comes back, and the provider hears nothing faint', 'Studio microphone', true],
  ['another microphone takes over, and the provider hears it however quiet it is', 'Laptop microphone', false],
] as const)
  test(`over headphones, ${what}`, async () => {
    const rig = new SessionRig({ ...QWEN, outputDeviceId: 'phones' });
    rig.outputLabel = '耳机 (USB Audio)';
    await rig.start();
    await rig.speak(2000);
    rig.microphoneLabel = label;
    rig.background = chunksOf(vowel(-48), 20).map((chunk) => pcm16ToFloat(chunk));
    rig.microphones[1]!.emit('ended');
    await rig.wait(3000);
    await rig.stop();
    assert.equal(Number(rig.column('session.renderer_stopped', 'zeroFilledProviderPcmChunks')[0]) > 0, isSilenced);
  });

// Faint sound may be zeroed only where a voice can leak and a plain stream exists to judge it by.
// Without either of them not one chunk may be silenced.
for (const [when, arrange] of [
  ['while no voice plays', (rig: SessionRig) => (rig.provider.onlyWrites = true)],
  ['where the echo canceller cannot be left out', (rig: SessionRig) => (rig.echoStream = 'refuses')],
] as const)
  test(`over headphones, the provider hears also a faint voice ${when}`, async () => {
    const rig = new SessionRig({ ...QWEN, outputDeviceId: 'phones' });
    rig.outputLabel = '耳机 (USB Audio)';
    arrange(rig);
    await rig.start();
    await rig.speak(2000);
    rig.background = chunksOf(vowel(-48), 20).map((chunk) => pcm16ToFloat(chunk));
    await rig.wait(3000);
    await rig.stop();
    assert.deepEqual(rig.column('session.renderer_stopped', 'zeroFilledProviderPcmChunks'), [0]);
  });

// A soft beginning can be told from a leak only by the loud part after it, so the chunk before a
// word is let through after the fact. Sound from a pause must not profit from that.
for (const [what, isHeld] of [
  ['hears how softly a word begins, and nothing of what leaks out before it', false],
  ['hears nothing of what was said softly in a pause, although a word follows', true],
] as const)
  test(`over headphones, the provider ${what}`, async () => {
    const rig = new SessionRig({ ...QWEN, outputDeviceId: 'phones' });
    rig.outputLabel = '耳机 (USB Audio)';
    await rig.start();
    rig.background = chunksOf(noise(-45), 20).map((chunk) => pcm16ToFloat(chunk));
    await rig.speak(2000);
    await rig.wait(1000);
    const socket = rig.provider.translationSockets.at(-1)!;
    const heard: boolean[] = [];
    const send = socket.send.bind(socket);
    socket.send = (frame) => {
      heard.push(decodeBase64Pcm16(JSON.parse(frame).audio).some((sample) => sample !== 0));
      send(frame);
    };
    rig.facts.inputHeld = isHeld;
    // The pause ends just as the word begins.
    rig.clock.setTimer(() => (rig.facts.inputHeld = false), 550);
    await rig.wait(500);
    await rig.speak(200);
    const [leaks, word] = [heard.slice(0, -2), heard.slice(-2)];
    // Eight frames are expected: six of leaks, all zero, and two of the word. The first of these
    // two is heard without a hold and zeroed with one.
    assert.deepEqual([leaks.length, leaks.includes(true), word], [6, false, [!isHeld, true]]);
    // The wrapper reads `audio` from each frame, so it is taken off before the stop sends its own.
    socket.send = send;
    await rig.stop();
  });

// As the provider does not report ends here, the program must judge by its own sound which
// sentences are complete when the connection breaks. A wrong guess would send a finished one again
// and add a row.
for (const [what, background] of [
  ['silence', ROOM],
  ['what leaks out of them', chunksOf(vowel(-45), 20).map((chunk) => pcm16ToFloat(chunk))],
] as const)
  test(`over headphones, no breath with ${what} in it has the sentence translated again after an outage`, async () => {
    const rig = new SessionRig({ ...QWEN, outputDeviceId: 'phones' });
    rig.outputLabel = '耳机 (USB Audio)';
    Object.assign(rig.provider, { pauseMs: 800, reportsEnds: false });
    await rig.start();
    rig.background = [...background];
    await rig.say(2);
    await rig.speak(1200);
    await rig.wait(900);
    // The voice of the sentence before plays in this one's breath.
    await rig.speak();
    // 400 ms is shorter than the provider's pause of 800, so sentence 4 goes on; the waits of 900
    // ms do end a sentence.
    await rig.wait(400);
    await rig.speak(600, { goesOn: true });
    await rig.wait(900);
    await rig.speak(700);
    // The connection breaks inside sentence 5, the one that has to be sent again as a whole.
    rig.provider.translationSockets.at(-1)!.hangUp();
    await rig.speak(300, { goesOn: true });
    await rig.wait(4000);
    await rig.stop();
    assert.deepEqual(
      [...rig.rows.values()].map(([, translation]) => translation),
      [1, 2, 3, 4, 5].map(translationOf),
    );
  });

// 1.5 s at 0.7 of full scale are a shout and leave both streams open, while 2.5 s are a howl and
// close the plain one. The limit lies between the two.
test('a live mix that howls through loudspeakers goes on with the echo canceller, but a shout changes nothing', async () => {
  const rig = await new SessionRig({ ...QWEN, outputDeviceId: 'cable', liveMixEnabled: true }).start();
  const [withoutEcho, plain] = rig.microphones;
  const loud = new Float32Array(1600).fill(0.7);
  for (const [chunks, cancelsEcho] of [
    [15, false],
    [25, true],
  ] as const) {
    for (let chunk = 0; chunk < chunks; chunk++) await rig.capture(loud);
    await rig.wait(1500);
    assert.deepEqual([withoutEcho!.stopped, plain!.stopped], [false, cancelsEcho]);
  }
  await rig.stop();
});

// The stream reaches the phone seconds late, so its echo comes when the voice itself is long over.
// This must give the notice about the stream and not the one about loudspeakers.
test('a phone that plays the live stream beside the microphone is told to the seller', async () => {
  const rig = new SessionRig(VOLCENGINE);
  // In this rig every voice is a constant level, so the echo of a long one is found wherever it is searched for.
  rig.provider.separateVoiceMs = 5000;
  await rig.start();
  await rig.speak();
  // By then the voice has ended more than a second ago.
  await rig.wait(6600);
  assert.ok(!rig.messages.includes(LIVE_NOTICES.streamInMicrophone.running));
  // One second of sound at a level of 0.01 has to be enough to find the echo. The check before it
  // makes sure that the room sound alone was not taken for one.
  for (let chunk = 0; chunk < 10; chunk++) await rig.capture(new Float32Array(1600).fill(0.01));
  assert.equal(rig.messages.at(-1), LIVE_NOTICES.streamInMicrophone.running);
  await rig.stop();
});
