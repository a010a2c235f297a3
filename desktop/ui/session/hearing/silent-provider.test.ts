// A provider that hangs loses its connection, and one with nothing to say keeps it: songs in the room are no speech.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asRecord } from '../../../src/shared/values.ts';
import { pcm16ToFloat } from '../../audio/pcm16.ts';
import { chunksOf, vowel } from '../../audio/testing/signals.ts';
import { ROOM, rowsOf, speechOf } from '../testing/numbered-sentences.ts';
import type { FarSocket } from '../testing/scripted-provider.ts';
import { platformTextRig, QWEN, ROADS, SessionRig, VOLCENGINE } from '../testing/session-rig.ts';
import { amplified, LOUD_MUSIC, playPausingSong, playSong, saySoftly, songOf } from '../testing/songs.ts';
import { ANSWERS_WITHIN_MS } from './assumptions.ts';

test('a Qwen that does not say where it hears speech is replaced as soon at its fourth hang as at its first', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { clock, provider } = rig;
  Object.assign(provider, { reportsStarts: false, reportsEnds: false });
  const speakOn = async () => {
    await rig.speak(2000);
    await rig.wait(700);
  };
  const hangsMs: number[] = [];
  // The first connection and one replacement for each hang: the fifth ends the loop after four
  // measured hangs.
  while (provider.translationSockets.length < 5) {
    for (let said = 0; said < 4; said++) await speakOn();
    const { socket } = provider;
    const hungAtMs = clock.now();
    // The handler sits on this one socket, so the connection that replaces it is not spoilt.
    socket.spoilt = () => {};
    // Pauses of 700 ms are shorter than UPSTREAM_STALL_RECENT_VOICE_MS, so the seller goes on
    // counting as talking while the hang is timed.
    while (provider.socket === socket) await speakOn();
    hangsMs.push(clock.now() - hungAtMs);
  }
  await rig.stop();
  // If every hang doubled the patience for good, the 12 seconds would have grown to 96 by the
  // fourth. noteHang() resets the patience for sentences, which keeps all four alike.
  assert.ok(Math.max(...hangsMs) < 30_000, `it took ${hangsMs.join(', ')} ms`);
});

test('after such a Qwen has hung, a stop repeats nothing', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { provider } = rig;
  Object.assign(provider, { reportsStarts: false, reportsEnds: false });
  const speakOn = async () => {
    await rig.speak(3000);
    await rig.wait(1500);
  };
  for (let said = 0; said < 3; said++) await speakOn();
  const { socket } = provider;
  socket.spoilt = () => {};
  while (provider.socket === socket) await speakOn();
  for (let said = 0; said < 2; said++) await speakOn();
  await rig.stop();
  assert.equal(rig.spoken.length, new Set(rig.spoken).size, rig.spoken.join(' '));
});

for (const settings of [QWEN, VOLCENGINE])
  test(`${settings.provider}: while a provider takes every connection and answers nothing, the seller reads of an outage, and then of what that has cost`, async () => {
    const rig = await new SessionRig(settings).start();
    const { provider, session } = rig;
    await rig.say();
    provider.incident = (socket) => (socket.spoilt = () => {});
    // The handler is set for connections to come; the one already open has to be spoilt by hand.
    provider.incident(provider.socket);
    await rig.say(18);
    for (let said = 0; said < 80; said++) {
      assert.equal(session.translationRecoveryState.reconnecting, true, `not after ${said} sentences`);
      // Speech that is pushed out during the hang is reported when the hang is over, so this must
      // stay false for as long as the outage lasts.
      assert.equal(session.hasLostSpeech, false, 'nobody would hear what is said again');
      await rig.say();
    }
    // Both have to go: the first would spoil the next connection, the second keeps the present one
    // from answering.
    provider.incident = provider.socket.spoilt = null;
    await rig.say(3);
    assert.equal(session.translationRecoveryState.reconnecting, false);
    assert.equal(session.hasLostSpeech, true);
    await rig.stop();
  });

test('an outage that begins with a hang is over when the line is back, although the seller waits and says nothing', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { provider, session } = rig;
  await rig.say();
  provider.socket.spoilt = () => {};
  await rig.say(10);
  provider.down.translation = true;
  while (provider.socket.isOpen) await rig.say();
  // Longer than the two minutes for which speech is kept, so the line comes back with nothing left
  // to send. No answer can then end the hang; forgetHang() has to.
  await rig.wait(150_000);
  assert.equal(session.translationRecoveryState.reconnecting, true);
  provider.down.translation = false;
  await rig.wait(35_000);
  assert.equal(session.translationRecoveryState.reconnecting, false);
  assert.equal(session.hasLostSpeech, true);
  await rig.stop();
});

for (const [road, settings] of Object.entries(ROADS))
  test(`${road}: music before the first sentence or in a pause of five minutes ends no connection, and little of it is sent again after a drop`, async () => {
    const rig = await new SessionRig(settings).start();
    rig.provider.unheardLimitMs = Infinity;
    await playSong(rig, 60_000);
    await rig.speak();
    await playSong(rig, 300_000);
    assert.equal(rig.recorded('provider.runtime_fault_generation_sealed').length, 0);
    rig.provider.socket.hangUp();
    await playSong(rig, 3000);
    // Without a recovery this is NaN, and the comparison below fails, so the drop must really have
    // led to a new connection.
    const pendingBytes = Number(rig.recorded('provider.translation_recovered')[0]?.pendingBytes);
    // Microphone audio takes 32 bytes per ms. Five minutes of music would be 9.6 million bytes;
    // what may wait is ANSWERS_WITHIN_MS of it and five seconds more.
    assert.ok(pendingBytes < 32 * (ANSWERS_WITHIN_MS + 5000), `${pendingBytes} bytes wait`);
    await rig.speak();
    await playSong(rig, 2000);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2));
  });

for (const [road, settings] of Object.entries(ROADS))
  test(`${road}: an opening song that pauses like a seller is no outage, and little of it goes out ahead of the first words`, async () => {
    const rig = await new SessionRig(settings).start();
    rig.provider.unheardLimitMs = Infinity;
    await playPausingSong(rig, 100);
    const repeatedBytes = rig.column('provider.translation_recovered', 'pendingBytes').map(Number);
    // Forty seconds of audio. With no recovery at all the maximum is -Infinity, which passes too:
    // a song need not cost a connection.
    assert.ok(Math.max(...repeatedBytes) < 40 * 32_000, `${repeatedBytes.join()} bytes`);
    await rig.say();
    // The filter picks the messages that speak of the translation connection. The song may have
    // led to renewals, but the seller must not read of them.
    assert.deepEqual(
      rig.messages.filter((text) => text.includes('翻译连接')),
      [],
    );
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1));
  });

for (const [pauseMs, rest] of [
  [0, 'goes on with what is said next'],
  [100_000, 'is asked to finish in the pause after them'],
] as const)
  test(`the first words after an opening song outlive a provider that hung on them, and ${rest}`, async () => {
    const rig = await new SessionRig(QWEN).start();
    await playPausingSong(rig, 5);
    rig.provider.silent = true;
    await rig.say(4);
    rig.provider.silent = false;
    // Without a pause the next sentences follow at once. In 100 seconds without speech nothing new
    // arrives, so the unanswered words alone must bring about the question.
    await rig.wait(pauseMs);
    await rig.say(2);
    await rig.wait(3000);
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4, 5, 6));
    await rig.stop();
  });

for (const [road, openRig] of Object.entries({
  'with its own voice': () => new SessionRig(QWEN),
  'with subtitles': () => new SessionRig(ROADS['Qwen with subtitles']),
  'on the platform': platformTextRig,
}))
  test(`Qwen ${road} translates a sentence once, although it hears no end of it in the song that follows`, async () => {
    const rig = await openRig().start();
    const { provider } = rig;
    const answers: unknown[] = [];
    /** It ends its answer only when it is told to finish. */
    const keepAnswerOpen = (socket: FarSocket) => {
      // Keeps the real method before it is replaced; the wrapper would otherwise call itself.
      const receive = socket.receive.bind(socket);
      const ends: unknown[] = [];
      socket.receive = (...frames) => {
        for (const frame of frames) {
          const { type, response } = asRecord(frame);
          if (type === 'response.created') answers.push(asRecord(response).id);
          // The ends that were held back come first, in their order, so that the answer is
          // complete before the session finishes.
          if (type === 'session.finished') receive(...ends, frame);
          else if (/stopped|completed|done/.test(String(type))) ends.push(frame);
          else receive(frame);
        }
      };
    };
    await rig.say(2);
    provider.incident = keepAnswerOpen;
    keepAnswerOpen(provider.socket);
    await rig.speak(1500);
    await playSong(rig, 50_000, LOUD_MUSIC);
    provider.incident = null;
    await rig.stop();
    // The wrapper was put on after two sentences, so response-3 is the first that it can see. A
    // second id would mean that the sentence was sent and translated again.
    assert.deepEqual(answers, ['response-3']);
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3));
  });

test('after an opening song as loud as speech, a provider that is only slow is not given up for ever', async () => {
  const rig = await new SessionRig(QWEN).start();
  // Seven seconds are more than SHORTEST_HANG_MS, so the first late answer can look like a hang.
  // Each connection given up for that doubles the limit, to 12 seconds after one, and the lag then
  // fits.
  rig.provider.lagMs = 7000;
  await playPausingSong(rig, 5, LOUD_MUSIC);
  await rig.say(10);
  assert.deepEqual([...rig.rows.values()][0], rowsOf(1)[0]);
  await rig.stop();
});

test('a busy provider that says nothing before the end of a long sentence is not taken for one that hangs', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    Object.assign(rig.provider, { lagMs: 5000, finishMs: 5000 });
    for (let sentence = 1; sentence <= 4; sentence++) {
      await rig.speak(1000);
      // Goes on with the same sentence: 25 seconds in all, twice the 12 after which unanswered
      // talk counts as a stall. The provider may be asked to finish, but not given up.
      await rig.speak(24_000, { goesOn: true });
      await rig.wait(8000);
    }
    await rig.stop();
    // SignOfLife records this event whenever it reconnects, after an unanswered question as well
    // as in giveUp().
    assert.equal(rig.recorded('provider.upstream_stalled').length, 0);
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4));
  }
});

for (const [road, settings, provider] of [
  ['Qwen', QWEN, {}],
  ['Qwen without the ends of sentences', QWEN, { reportsEnds: false, pauseMs: 800 }],
  ['Qwen that hears hardly faster than people speak', QWEN, { pace: 1.2 }],
  ['Volcengine', VOLCENGINE, {}],
] as const)
  test(`${road}: over a song nearly as loud as the seller, only its beginning is sent twice, nobody reads of a reconnect, and the audience has caught up`, async () => {
    const rig = await new SessionRig(settings).start();
    rig.provider.unheardLimitMs = Infinity;
    Object.assign(rig.provider, provider);
    for (const lines of [20, 50, 10]) {
      await playPausingSong(rig, lines, LOUD_MUSIC);
      rig.background = LOUD_MUSIC;
      await rig.say(3);
    }
    const repeatedBytes = rig.column('provider.translation_recovered', 'pendingBytes').map(Number);
    // The sum counts here, not the largest: all repeats together stay below 60 seconds of audio.
    assert.ok(repeatedBytes.reduce((sum, bytes) => sum + bytes, 0) < 60 * 32_000, `${repeatedBytes.join()} bytes`);
    assert.deepEqual(
      rig.messages.filter((text) => text.includes('翻译连接')),
      [],
    );
    for (let line = 1; line <= 20; line++) {
      await playPausingSong(rig, 1, LOUD_MUSIC);
      if (road === 'Qwen') assert.equal(rig.session.audienceQueuedMs, 0, 'the song counts as late speech');
    }
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(...Array.from({ length: 9 }, (_, index) => index + 1)));
  });

for (const settings of [QWEN, VOLCENGINE])
  test(`${settings.provider}: after a long pause over a loud song, a provider that hangs under fluent speech is soon replaced`, async () => {
    const rig = await new SessionRig(settings).start();
    await rig.say(2);
    await playPausingSong(rig, 90, LOUD_MUSIC);
    rig.background = LOUD_MUSIC;
    await rig.say(15);
    rig.provider.socket.spoilt = () => {};
    await rig.say(20);
    // 2 and 15 sentences came before the hang, so more than 17 rows mean that something said since
    // has been translated. It is checked before the stop, which may bring in the rest.
    assert.ok(rig.rows.size > 17, 'the provider was still trusted');
    await rig.stop();
    assert.equal(rig.rows.size, 37);
  });

test('a silent provider that hears the seller when it is asked to finish does not get the song before that again', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.unheardLimitMs = Infinity;
  await rig.say(2);
  await playPausingSong(rig, 40, LOUD_MUSIC);
  const { socket } = rig.provider;
  // Stays silent until the last frame that it got is the request to finish, and then names a start
  // of speech 500 ms before the end of what it has heard. The song before that start need not be
  // sent again.
  socket.spoilt = () => {
    const audio_start_ms = socket.heardMs - 500;
    if (socket.sent.at(-1)?.type === 'session.finish')
      socket.receive({ type: 'input_audio_buffer.speech_started', item_id: 'source-3', audio_start_ms });
  };
  // Half a second of louder sound between two stretches of song takes the place of the seller.
  rig.background = amplified(4.3);
  await rig.wait(500);
  await playPausingSong(rig, 40, LOUD_MUSIC);
  const repeatedBytes = rig.column('provider.translation_recovered', 'pendingBytes').map(Number);
  assert.ok(Math.max(...repeatedBytes) < 20 * 32_000, `${repeatedBytes.join()} bytes`);
  await rig.stop();
});

test("after a correction in a helper's talk, a silent renewal sends none of it a third time", async () => {
  const rig = await new SessionRig(QWEN).start();
  const talk = async (durationMs: number) => {
    for (let left = durationMs; left > 0; left -= 5000) {
      await playSong(rig, 1500, LOUD_MUSIC);
      await rig.wait(3500);
    }
  };
  await rig.say(2);
  // Ends ten seconds short of ANSWERS_WITHIN_MS, so the correction should come before the talk has
  // waited long enough to count as a stall.
  await talk(ANSWERS_WITHIN_MS - 10_000);
  await rig.until(rig.session.applySessionCorrection({ 特价: 'on offer' }));
  await talk(60_000);
  const repeatedBytes = rig.column('provider.translation_recovered', 'pendingBytes').map(Number);
  // The length is checked first because the maximum of an empty list is -Infinity and would pass
  // without any renewal.
  assert.ok(repeatedBytes.length > 0 && Math.max(...repeatedBytes) < 10 * 32_000, `${repeatedBytes.join()} bytes`);
  await rig.stop();
});

test('soft speech that a provider misses before a correction, and its next connection as well, is sent once more', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { provider } = rig;
  await rig.say(2);
  provider.silent = true;
  await saySoftly(rig, 2, 1500, 0.45);
  provider.silent = false;
  provider.incident = (socket) => {
    // Clears itself at once, so only the next connection is affected, and that one for four
    // seconds.
    provider.incident = null;
    socket.spoilt = () => {};
    socket.later(4000, () => (socket.spoilt = null));
  };
  await rig.until(rig.session.applySessionCorrection({ 特价: 'on offer' }));
  await rig.wait(60_000);
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1, 2, 3, 4]);
});

test('what a second presenter says from afar is not lost while a provider is silent', async () => {
  const rig = await new SessionRig(QWEN).start();
  const sayFromNearby = () => saySoftly(rig, 1, 1500, -1.25);
  const sayFromAfar = (sentences: number) => saySoftly(rig, sentences, 1500);
  for (let round = 0; round < 4; round++) {
    await sayFromNearby();
    await sayFromAfar(1);
  }
  rig.provider.silent = true;
  await sayFromAfar(4);
  rig.provider.silent = false;
  await sayFromNearby();
  await rig.wait(5000);
  await rig.stop();
  // Four rounds of two, four while the provider was silent, and one more: 8 + 4 + 1 = 13.
  assert.deepEqual(
    rig.heardWhole,
    Array.from({ length: 13 }, (_, index) => index + 1),
  );
});

test('over a loud song, soft speech outlives a provider that hangs when its connection is old enough to be replaced', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say(2);
  await playPausingSong(rig, 60, LOUD_MUSIC);
  // The age is counted in audio heard, not by the clock. Sentences are mixed in up to 212 seconds;
  // the last stretch to 235 is song alone, so that the hang meets an old connection with no speech
  // just before it.
  while (rig.provider.socket.heardMs < 212_000) {
    await rig.say();
    await playPausingSong(rig, 6, LOUD_MUSIC);
  }
  while (rig.provider.socket.heardMs < 235_000) await playPausingSong(rig, 1, LOUD_MUSIC);
  // How many sentences the loop took depends on their length, so the expected rows are counted
  // from here.
  const said = rig.provider.latestSentence;
  rig.background = LOUD_MUSIC;
  rig.provider.socket.spoilt = () => {};
  await saySoftly(rig, 5, 1500);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(...Array.from({ length: said + 5 }, (_, index) => index + 1)));
});

test('after a loud song, minutes of soft speech outlive a provider that hangs', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  await rig.say(2);
  await playPausingSong(rig, 60, LOUD_MUSIC);
  rig.provider.socket.spoilt = () => {};
  await saySoftly(rig, 13, 12_000);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(...Array.from({ length: 15 }, (_, index) => index + 1)));
});

test('the seller is told when the new session that follows an opening song does not come', async () => {
  const rig = await new SessionRig(QWEN).start();
  // A handshake without an answer: the renewal begins, but the new session is not ready until this
  // is taken back.
  rig.provider.answerHandshake = () => {};
  await playPausingSong(rig, 7);
  assert.equal(rig.session.translationRecoveryState.reconnecting, true);
  rig.provider.answerHandshake = null;
  await rig.wait(20_000);
  assert.equal(rig.session.translationRecoveryState.reconnecting, false);
  await rig.stop();
});

test('a song that is only 10 dB quieter than the seller ends no connection in a pause', async () => {
  const loudSong = songOf(-32);
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    rig.provider.unheardLimitMs = Infinity;
    for (let sentence = 1; sentence <= 3; sentence++) {
      await rig.speak();
      await playSong(rig, 4000, loudSong);
    }
    await playSong(rig, 300_000, loudSong);
    assert.equal(rig.recorded('provider.runtime_fault_generation_sealed').length, 0);
    // The counterpart: a detector that took everything for music would pass the check above, so a
    // real hang must still be noticed over the same song.
    rig.provider.socket.spoilt = () => {};
    await rig.speak(2500);
    await playSong(rig, 60_000, loudSong);
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4), 'a provider that hangs was not noticed');
    await rig.stop();
  }
});

for (const [room, between] of Object.entries({
  'a quiet room': ROOM,
  'a room where a loud song has ended': songOf(-32),
}))
  test(`in ${room}, a provider that hangs is noticed although the seller has turned away from the microphone`, async () => {
    const rig = await new SessionRig(QWEN).start();
    for (let sentence = 1; sentence <= 4; sentence++) {
      await rig.speak();
      await playSong(rig, 4000, between);
    }
    rig.provider.socket.spoilt = () => {};
    // A third of the amplitude is about 9.5 dB softer.
    const softSpeech = speechOf(5).map((sample) => sample / 3);
    // Each turn takes the 3000 ms of the step, 600 of speech and 2400 of pause. Ten seconds of
    // talk would need 17 turns, about 50 seconds, so it is the wait for an answer that should show
    // the hang first.
    for (let saidMs = 0; saidMs < 1.5 * ANSWERS_WITHIN_MS; saidMs += 3000) {
      await playSong(rig, 600, [softSpeech]);
      await rig.wait(2400);
    }
    assert.equal(rig.provider.translationSockets.length, 2);
    await rig.stop();
  });

test('a provider that hangs from the start is noticed when the seller begins to speak over the opening music', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.socket.spoilt = () => {};
  await playSong(rig, 60_000);
  for (let sentence = 1; sentence <= 6; sentence++) {
    await rig.speak(2500);
    await playSong(rig, 500);
  }
  await playSong(rig, 8000);
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4, 5, 6));
  await rig.stop();
});

test('a provider that hangs from the start is also noticed over opening music with loud and soft bars', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.unheardLimitMs = Infinity;
  rig.provider.socket.spoilt = () => {};
  // Six loud pieces and four soft ones in turn, so the level of the music itself keeps moving.
  const song = [...amplified(1.6).slice(0, 6), ...amplified(0.7).slice(0, 4)];
  await playSong(rig, 100_000, song);
  for (let sentence = 1; sentence <= 6; sentence++) {
    await rig.speak(2500);
    await playSong(rig, 500, song);
  }
  await playSong(rig, 40_000, song);
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4, 5, 6));
  await rig.stop();
});

test('the first words outlive a provider that hangs on two connections and then goes on with later ones', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    const speakOn = async (sentences: number) => {
      for (let said = 0; said < sentences; said++) {
        await rig.speak(2500);
        await rig.wait(500);
      }
    };
    await rig.wait(60_000);
    // Set on the provider and not on a socket, so a replacement is just as deaf. Nine sentences of
    // three seconds make 27 seconds, more than two timeouts of 12.
    rig.provider.silent = true;
    await speakOn(9);
    rig.provider.silent = false;
    await speakOn(4);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(...Array.from({ length: 13 }, (_, index) => index + 1)));
  }
});

test('a song that was as loud as the seller hides no hang minutes after its end', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.unheardLimitMs = Infinity;
  await rig.say(2);
  await playPausingSong(rig, 60, amplified(3.8));
  await rig.wait(4000);
  await saySoftly(rig, 20, 1500);
  rig.provider.silent = true;
  await saySoftly(rig, 12, 1500);
  rig.provider.silent = false;
  await saySoftly(rig, 3, 1500);
  await rig.stop();
  // 2 + 20 + 12 + 3 sentences: the twelve said during the silence have to be among them.
  assert.equal(rig.rows.size, 37);
});

test('a jingle that comes again and again between the sentences is soon known, and ends no more connections', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    await rig.say(3);
    for (let round = 0; round < 8; round++) {
      rig.background = LOUD_MUSIC;
      await rig.wait(20_000);
      rig.background = ROOM;
      await rig.wait(4000);
      await rig.say(3);
    }
    await rig.stop();
    const connections = rig.provider.translationSockets.length;
    // Eight rounds with fewer than eight connections, the first included: at most six
    // replacements, so not every jingle may cost one.
    assert.ok(connections < 8, `${connections} connections`);
  }
});

test('a bang that the provider ignores costs no more reconnects once its sound is no longer kept', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  // Five chunks of 100 ms are longer than SHORTEST_SPEECH_MS, so the bang can count as speech that
  // waits for an answer.
  for (const chunk of chunksOf(vowel(-27), 5)) await rig.capture(pcm16ToFloat(chunk));
  // Five minutes go well past the two for which speech is kept. After that nothing is left to
  // repeat, and so no reason to doubt a provider.
  await rig.wait(300_000);
  const stalls = rig.recorded('provider.upstream_stalled').length;
  assert.ok(stalls <= 2, `${stalls} reconnects`);
  await rig.stop();
});

test('a long sentence of which a provider says nothing before its end ends no connection', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    for (let sentence = 1; sentence <= 3; sentence++) {
      await rig.speak(1000);
      // One sentence of ten seconds, and 1.5 of pause, stay just under the 12 after which silence
      // counts as a stall.
      await rig.speak(9000, { goesOn: true });
      await rig.wait(1500);
    }
    assert.equal(rig.provider.translationSockets.length, 1);
    await rig.stop();
  }
});

test('a sentence of a seller who speaks rarely outlives a provider that hangs', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.socket.spoilt = () => {};
  await rig.speak();
  // Nobody is talking any more, so the time since the sentence was sent has to reveal the hang.
  await rig.wait(ANSWERS_WITHIN_MS + 10_000);
  assert.deepEqual(rig.spoken, [1]);
  await rig.stop();
});

test('what was said while a provider hung is translated before what it goes on with', async () => {
  const platform = platformTextRig();
  // The service takes six seconds on the rig's clock to answer, and whenGranted() holds the old
  // connection for as long. The next sentences may arrive meanwhile.
  platform.askService = () => new Promise((answer) => platform.clock.setTimer(() => answer(platform.service), 6000));
  for (const rig of [new SessionRig(QWEN), new SessionRig(VOLCENGINE), platform]) {
    await rig.start();
    await rig.say();
    rig.provider.silent = true;
    await rig.say();
    await rig.wait(12_000);
    rig.provider.silent = false;
    await rig.say(2);
    await rig.stop();
    // Order matters here: sentence 2 must be heard before 3 and 4, which were said after the hang.
    assert.deepEqual(rig.spoken, [1, 2, 3, 4]);
  }
});

test('after pauses with a song, what was said while a provider hung for some seconds is still not lost', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    await rig.say(2);
    for (const lines of [3, 5, 9, 17]) {
      await playPausingSong(rig, lines, LOUD_MUSIC);
      await rig.say();
    }
    rig.provider.silent = true;
    await rig.say();
    // Longer than the six seconds of SHORTEST_HANG_MS but short of the 12 of a stall. The hang
    // therefore shows when the provider speaks again: notices() sees that it passes over sentence
    // 7.
    await rig.wait(8000);
    rig.provider.silent = false;
    await rig.say(2);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4, 5, 6, 7, 8, 9));
  }
});

test('over a slow line, a helper whom the provider leaves out ends no connection: all would wait for the line once more', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    for (let round = 0; round < 4; round++) {
      await saySoftly(rig, 1, 1500, -1.25);
      await saySoftly(rig, 1, 1500);
    }
    const { socket } = rig.provider;
    const [send, slowSinceMs] = [socket.send.bind(socket), rig.clock.now()];
    let sentMs = 0;
    socket.send = (frame) => {
      sentMs += 100;
      send(frame);
    };
    // Each frame counts as 100 ms. The line is busy while more than nine tenths of the time since
    // it became slow has been sent: after ten seconds, once 9.1 have gone out.
    const isBusy = () => sentMs > 0.9 * (rig.clock.now() - slowSinceMs);
    // A getter, because the value depends on the clock and must be worked out on every read.
    Object.defineProperty(socket, 'bufferedAmount', { get: () => (isBusy() ? 100_000 : 0) });
    await rig.say(8);
    for (let round = 0; round < 4; round++) {
      rig.background = chunksOf(vowel(-25), 20).map((chunk) => pcm16ToFloat(chunk));
      await rig.wait(2000);
      rig.background = ROOM;
      await rig.wait(6000);
      await rig.say(4);
    }
    assert.equal(rig.provider.translationSockets.length, 1);
    await rig.stop();
  }
});

test('one error of the membership service costs nothing of what was said while a provider hung', async () => {
  const rig = platformTextRig();
  const answers = [() => Promise.reject(new Error('RESOURCE_BUSY'))];
  // The first question takes the one failing answer out of the list; from the second on the list
  // is empty and the service itself is returned.
  rig.askService = async () => answers.shift()?.() ?? rig.service;
  await rig.start();
  await rig.say();
  rig.provider.silent = true;
  await rig.say();
  await rig.wait(ANSWERS_WITHIN_MS + 2000);
  rig.provider.silent = false;
  await rig.say(2);
  await rig.stop();
  // An answer left over would mean that the service was never asked, and the test would show
  // nothing.
  assert.equal(answers.length, 0);
  assert.deepEqual(rig.spoken, [1, 2, 3, 4]);
});

for (const [service, isReported, failures, heard] of [
  ['after a single report that did not arrive', false, 0, [1, 2, 3, 4, 5, 6]],
  ['after a single failed request', true, 1, [1, 2, 3, 4, 5, 6]],
  ['unless the service stays away, which is told', false, Infinity, [1, 5, 6]],
] as const)
  test(`a platform session repeats what was said while a provider was deaf for ten seconds, ${service}`, async () => {
    const rig = await platformTextRig().start();
    await rig.say();
    // Nothing has failed yet, so the time since the last failure is Infinity and #isAbsent is
    // false whatever the window reports. The service is asked in all three cases.
    rig.facts.membershipReachable = isReported;
    let left: number = failures;
    rig.askService = async () => {
      // With 0 no request fails, with 1 the first does, and Infinity stays Infinity however often
      // it is counted down.
      if (left-- > 0) throw new Error('MEMBERSHIP_UNREACHABLE');
      return rig.service;
    };
    rig.provider.silent = true;
    await rig.say(3);
    await rig.wait(4000);
    rig.provider.silent = false;
    await rig.say(2);
    assert.equal(rig.session.hasLostSpeech, failures === Infinity);
    await rig.stop();
    assert.deepEqual(rig.spoken, heard);
  });

test('a membership service that answers with errors costs no connection over a loud song, and saves none that hangs', async () => {
  const rig = await platformTextRig().start();
  rig.provider.unheardLimitMs = Infinity;
  await rig.say(2);
  rig.askService = () => Promise.reject(new Error('SERVICE_UNAVAILABLE'));
  await playPausingSong(rig, 25, LOUD_MUSIC);
  await rig.say();
  // Where the requests fail, a new connection is granted only if the status still says that the
  // service can be reached and isWorthless() holds. Over mere music that must not be the case.
  assert.equal(rig.provider.translationSockets.length, 1);
  rig.provider.socket.spoilt = () => {};
  for (let sentence = 4; sentence <= 25; sentence++) {
    await rig.say();
    await rig.wait(4000);
  }
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(...Array.from({ length: 25 }, (_, index) => index + 1)));
  assert.equal(rig.provider.translationSockets.length, 2);
});

for (const isKnown of [true, false])
  test(`over a loud song, a platform session keeps its connection while nobody can grant it a new one, ${isKnown ? 'as' : 'which'} the window ${isKnown ? 'knows' : 'does not know yet'}`, async () => {
    const rig = await platformTextRig().start();
    rig.provider.unheardLimitMs = Infinity;
    await rig.say(2);
    rig.service.serverReachable = false;
    // When the window knows, the first failed question confirms it, and for two minutes #isAbsent
    // refuses without asking again. Otherwise a later renewal asks the service once more.
    rig.facts.membershipReachable = !isKnown;
    await playPausingSong(rig, 100, LOUD_MUSIC);
    await rig.say(3);
    assert.equal(rig.provider.translationSockets.length, 1);
    // Both change together: with the window's report still false, a failure in the last two
    // minutes would go on refusing new connections.
    rig.service.serverReachable = rig.facts.membershipReachable = true;
    await playPausingSong(rig, 10, LOUD_MUSIC);
    await rig.say();
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4, 5, 6));
  });
