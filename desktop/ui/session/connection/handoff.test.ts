// A correction or a rollover must never take the place of a connection that still owes the audience something.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { MUSIC, rowsOf, sentencesOf, translationOf } from '../testing/numbered-sentences.ts';
import { qwenFrames } from '../testing/qwen-turn.ts';
import { QWEN, ROADS, SessionRig } from '../testing/session-rig.ts';

/**
 * The promise is handed back unawaited, so a test can deliver a frame or hang up between the press
 * and its outcome.
 */
const correct = (rig: SessionRig) => rig.until(rig.session.applySessionCorrection({ 特价: 'on offer' }));

/** The seller presses the button again and again, so the correction takes the first moment that the session allows. */
async function correctAsSoonAsAllowed(rig: SessionRig): Promise<void> {
  // A refusal counts as false, whether it comes as a rejection or as a resolved false. Each one is
  // followed by 100 ms of waiting, so the assertion fails on the 101st refusal, after 100 waits or
  // 10 seconds.
  for (let tries = 0; !(await correct(rig).catch(() => false)); tries++) {
    assert.ok(tries < 100, 'the correction is refused for ever');
    await rig.wait(100);
  }
}

/**
 * With 0 sentences it adds no speech and only drops the connection and waits for the recovery,
 * which is how two of the backlogs below end.
 */
async function sayDuringOutage(rig: SessionRig, sentences: number): Promise<void> {
  rig.provider.down.translation = true;
  // A backlog may have hung up already, and then only the flag and the speech matter.
  if (rig.provider.socket.isOpen) rig.provider.socket.hangUp();
  await rig.say(sentences);
  rig.provider.down.translation = false;
  // It returns as soon as the reconnect is over, not when the backlog is translated. The
  // correction has to meet that unfinished work.
  while (rig.session.translationRecoveryState.reconnecting) await rig.wait(100);
}

/**
 * Each entry brings in three sentences in all, because the shared test below expects exactly 1, 2
 * and 3.
 */
const backlogs: Record<string, (rig: SessionRig) => Promise<unknown>> = {
  'the speech of an outage is being translated': (rig) => sayDuringOutage(rig, 3),
  'speech that was never confirmed is being translated again': async (rig) => {
    // The provider stays silent only while the sentences are said. It must answer again before the
    // outage, or the next connection could not translate them either.
    rig.provider.silent = true;
    await rig.say(3);
    rig.provider.silent = false;
    await sayDuringOutage(rig, 0);
  },
  'speech that our detector missed is being translated': async (rig) => {
    rig.provider.down.translation = true;
    rig.provider.socket.hangUp();
    for (let sentence = 0; sentence < 3; sentence++) {
      // The latest microphone is looked up anew each round, since the session may have opened
      // another after the one before ended.
      rig.microphones.at(-1)!.emit('ended');
      await rig.wait(100);
      await rig.say();
    }
    await sayDuringOutage(rig, 0);
  },
  'speech waits behind a congested socket': async (rig) => {
    const { socket } = rig.provider;
    socket.bufferedAmount = 100_000;
    await rig.speak();
    await rig.wait(1500);
    // While the socket is congested the correction has to be refused. Were it taken, the first
    // sentence would still be waiting for the old connection.
    await assert.rejects(correct(rig), { message: SESSION_REFUSALS.correctionNeedsPause });
    await rig.say(2);
    socket.bufferedAmount = 0;
  },
};
for (const [backlog, buildUp] of Object.entries(backlogs))
  test(`a correction loses no sentence while ${backlog}`, async () => {
    const rig = await new SessionRig(QWEN).start();
    // A second of lag keeps translations outstanding when the correction is first tried.
    rig.provider.lagMs = 1000;
    await buildUp(rig);
    await correctAsSoonAsAllowed(rig);
    await rig.stop();
    // The exact list catches a lost sentence, a repeated one and a wrong order alike.
    assert.deepEqual(rig.spoken, [1, 2, 3]);
  });

test('a correction loses no subtitle that waits for its turn after an outage', async () => {
  const rig = await new SessionRig(ROADS['Qwen with subtitles']).start();
  await sayDuringOutage(rig, 6);
  await correctAsSoonAsAllowed(rig);
  await rig.stop();
  const held = rig.overlays.filter(({ itemId }) => itemId?.startsWith('tts-fallback'));
  // The first two were read together, and so were the last two.
  assert.deepEqual(
    held.map(({ translation }) => translation),
    [3, 4].map(translationOf),
  );
});

const handoffs: Record<string, (rig: SessionRig) => Promise<unknown>> = {
  correction: correctAsSoonAsAllowed,
  // Nothing is called here. An old connection is replaced by the session itself, so it is enough
  // to let time pass beyond the 237,500 ms already advanced.
  rollover: (rig) => rig.wait(10_000),
};
for (const [handoff, happen] of Object.entries(handoffs))
  test(`a ${handoff} waits for a voice that follows its text, and until all of it has arrived`, async () => {
    const rig = await new SessionRig(QWEN).start();
    // The text is complete 3.5 seconds before its voice, so a handoff that looked only at the text
    // would cut the voice off.
    rig.provider.voiceLagMs = 3500;
    await rig.clock.advance(237_500);
    await rig.speak();
    await happen(rig);
    await rig.stop();
    assert.equal(rig.recorded('provider.session_handoff_previous_closed').length, 1);
    assert.deepEqual(rig.column('provider.integrated_audio_sentence_done', 'naturalPlaybackCompleted'), [true]);
  });

// A negative value means that the speech comes first. For -1000 the press is set for 1000 ms and
// the speech starts at once; for 1500 the press is due at once and the speech follows 1500 ms
// later.
for (const speaksAfterMs of [-1000, 0, 250, 1500, 2750, 3500])
  test(`over music and a slow line, a correction cuts no sentence that begins ${speaksAfterMs} ms after it`, async () => {
    const rig = await new SessionRig(QWEN).start();
    Object.assign(rig, { background: MUSIC }).provider.lagMs = 1500;
    await rig.say();
    await rig.wait(8000);
    // It is resolved with the correction's own promise, so it settles as the correction does,
    // whenever the timer fires.
    const pressed = Promise.withResolvers<unknown>();
    const press = () => pressed.resolve(rig.session.applySessionCorrection({ 特价: 'on offer' }));
    rig.clock.setTimer(press, Math.max(0, -speaksAfterMs));
    await rig.wait(Math.max(0, speaksAfterMs));
    await rig.speak(2000);
    // It is taken, or refused when the provider notices the speech in time.
    await Promise.allSettled([rig.until(pressed.promise)]);
    await rig.say();
    // The first press may have been refused, so this one makes sure that a handoff takes place in
    // each case.
    await correctAsSoonAsAllowed(rig);
    await rig.stop();
    assert.deepEqual(rig.heardWhole, [1, 2, 3]);
    assert.deepEqual(sentencesOf(rig.rows.values()), rowsOf(1, 2, 3));
  });

test('over music, too, a connection is replaced in a pause when it is old', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.clock.advance(238_000);
  rig.background = MUSIC;
  await rig.say();
  await rig.wait(5000);
  await rig.say();
  await rig.stop();
  assert.equal(rig.recorded('provider.translation_rollover_completed').length, 1);
  assert.deepEqual(rig.heardWhole, [1, 2]);
});

/**
 * The frame that announces speech is split from the rest, so that a correction can be tried
 * between the two.
 */
const [speechStarted, ...answer] = qwenFrames({ sentence: 9, start: 0, end: 1 }, true);

test('speech that only the provider has noticed keeps the old connection, also during the handshake', async () => {
  const rig = await new SessionRig(QWEN).start();
  const old = rig.provider.socket;
  // The correction starts here, and the speech frame arrives while its new connection is still
  // shaking hands. The old connection must then win.
  const refused = assert.rejects(correct(rig), /已保留旧会话/);
  old.receive(speechStarted);
  await refused;
  // Now the speech is known before the press, so the refusal has another message. Once the answer
  // has arrived, the same correction passes.
  await assert.rejects(correct(rig), { message: SESSION_REFUSALS.correctionNeedsPause });
  old.receive(...answer);
  await correct(rig);
  await rig.stop();
  assert.deepEqual(rig.spoken, [9]);
});

test('a correction whose old connection is lost meanwhile says that the session is not ready', async () => {
  const rig = await new SessionRig(QWEN).start();
  const old = rig.provider.socket;
  const refused = assert.rejects(correct(rig), { message: SESSION_REFUSALS.correctionNotReady });
  old.hangUp();
  await refused;
  await rig.stop();
});

const noWords = { type: 'conversation.item.input_audio_transcription.completed', item_id: 'source-9', transcript: '' };
const deadEnds: [what: string, frames: unknown[], waitMs: number][] = [
  ['a noise without words', [speechStarted, noWords], 0],
  ['speech that is never translated', [speechStarted], 15_000],
  ['a text that never gets its voice', qwenFrames({ sentence: 9, start: 0, end: 1 }, false), 15_000],
];
for (const [what, frames, waitMs] of deadEnds)
  test(`${what} holds a correction back for at most ${waitMs} ms`, async () => {
    const rig = await new SessionRig(QWEN).start();
    rig.provider.socket.receive(...frames);
    await rig.wait(waitMs);
    // There is no retry: the first press after the wait has to be accepted.
    await correct(rig);
    await rig.stop();
  });
