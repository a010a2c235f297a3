// Over music, the turn detection that Qwen is first asked for may hear nobody. Then the next connection gets the other one.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asRecord } from '../../../src/shared/values.ts';
import { MUSIC, ROOM } from '../testing/numbered-sentences.ts';
import type { FarSocket } from '../testing/scripted-provider.ts';
import { platformTextRig, QWEN, ROADS, SessionRig, VOLCENGINE } from '../testing/session-rig.ts';
import { amplified, LOUD_MUSIC, playPausingSong, playSong, saySoftly, SONG, songOf } from '../testing/songs.ts';

/** What each connection was asked for. */
const detections = ({ provider }: SessionRig) =>
  provider.translationSockets.map(({ session }) => asRecord(session.turn_detection).type);
/**
 * Strings, because `listed` cuts the numbers out of text: 3 gives "1", "2", "3".
 */
const numbersUntil = (last: number) => Array.from({ length: last }, (_, index) => String(index + 1));
const reconnectNotices = ({ messages }: SessionRig) => messages.filter((text) => text.includes('翻译连接'));
const serverVadConfirmed = { type: 'session.updated', session: { turn_detection: { type: 'server_vad' } } };
/**
 * One row may hold several sentences, and a row without digits adds nothing. A lost, doubled or
 * misplaced sentence therefore shows as a difference from `numbersUntil`.
 */
const listed = ({ rows }: SessionRig) => [...rows.values()].flatMap(([, text]) => text.match(/\d+/g) ?? []);

/**
 * These are functions, so that each test gets a rig of its own. Their names also end up in the
 * test titles.
 */
const withVoice = () => new SessionRig(QWEN);
const withSubtitles = () => new SessionRig(ROADS['Qwen with subtitles']);
const onPlatform = platformTextRig;
const speak = (times: number, speechMs: number, pauseMs: number) => async (rig: SessionRig) => {
  for (let said = 0; said < times; said++) {
    await rig.speak(speechMs);
    await rig.wait(pauseMs);
  }
};
const seller = speak(40, 600, 1500);
/**
 * With 0 sentences `before`, the music begins before the seller has said anything.
 */
const evenings: [
  what: string,
  openRig: () => SessionRig,
  music: Float32Array[],
  before: number,
  talk: typeof seller,
][] = [
  ['after some sentences', withVoice, MUSIC, 3, seller],
  ['after some sentences', withSubtitles, MUSIC, 3, seller],
  ['after some sentences', onPlatform, MUSIC, 3, seller],
  ['before the first one', withVoice, MUSIC, 0, seller],
  ['before the first one, and is loud', onPlatform, LOUD_MUSIC, 0, seller],
  ['under fluent speech', withSubtitles, SONG, 3, speak(20, 2500, 700)],
  ['under rare sentences', withVoice, MUSIC, 3, speak(8, 2000, 8000)],
  ['under soft speech', withVoice, MUSIC, 3, (rig) => saySoftly(rig, 40, 1500)],
  ['and is nearly as loud as the seller', withVoice, amplified(3.8), 3, seller],
  ['and is much softer than the seller', onPlatform, songOf(-44), 3, seller],
];
for (const [what, openRig, music, before, talk] of evenings)
  test(`no sentence is lost to music that deafens Qwen and begins ${what} (${openRig.name})`, async () => {
    const rig = await openRig().start();
    // Only the usual way is deaf here, so a session that never changes to "speaker_detection"
    // would lose what is said over the music.
    rig.provider.deafOverMusic.add('server_vad');
    await rig.say(before);
    rig.background = music;
    // For 20 seconds there is only music, and a change that this alone brings about must cost
    // nothing later.
    await rig.wait(20_000);
    await talk(rig);
    await rig.wait(1000);
    assert.deepEqual(listed(rig), numbersUntil(rig.provider.latestSentence));
    assert.deepEqual(reconnectNotices(rig), []);
    // The slower way has proved that it is needed, so a connection after a dropped line has to ask
    // for it as well. The last two detections are those of the connection that hangs up and of its
    // successor.
    rig.provider.socket.hangUp();
    await rig.say(2);
    assert.deepEqual(detections(rig).slice(-2), ['speaker_detection', 'speaker_detection']);
    await rig.stop();
  });

test('a seller is also found over a loud, steady noise that began before the session', async () => {
  const rig = new SessionRig(QWEN);
  rig.provider.deafOverMusic.add('server_vad');
  // The noise is set before the start, so no sentence has been heard in a quiet room to compare it
  // with.
  rig.background = amplified(3.6);
  await rig.start();
  await speak(20, 1500, 1500)(rig);
  await rig.stop();
  assert.deepEqual(listed(rig), numbersUntil(rig.provider.latestSentence));
});

test('a line that drops just when the other turn detection is first asked for costs no sentence over music', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { provider } = rig;
  provider.deafOverMusic.add('server_vad');
  await rig.say(3);
  rig.background = MUSIC;
  provider.answerHandshake = (socket) => {
    const { turn_detection } = socket.session;
    // The socket that is being answered is already the last in the list, and is left out.
    // Otherwise it would find its own request there, and no line would ever drop.
    const isFirst = !detections(rig).slice(0, -1).includes('speaker_detection');
    if (asRecord(turn_detection).type === 'speaker_detection' && isFirst) socket.hangUp();
    else socket.receive({ type: 'session.updated', session: { turn_detection } });
  };
  await speak(40, 600, 1500)(rig);
  await rig.stop();
  assert.deepEqual(listed(rig), numbersUntil(provider.latestSentence));
});

// Both manners of speaking fill about 160 seconds, 50 × 3.2 or 16 × 10, which is well beyond the
// 105 seconds in which the reminder has to come.
for (const [what, talk] of [
  ['fluent', speak(50, 2500, 700)],
  ['rare', speak(16, 2000, 8000)],
] as const)
  test(`when no turn detection hears ${what} speech over music, the seller is reminded, and reads of no outage`, async () => {
    const rig = await new SessionRig(QWEN).start();
    for (const type of ['server_vad', 'speaker_detection'] as const) rig.provider.deafOverMusic.add(type);
    await rig.say(3);
    rig.background = MUSIC;
    const deafSinceMs = rig.clock.now();
    await talk(rig);
    // Without a reminder the time is infinite, and the check below fails.
    const [remindedAtMs = Infinity] = rig.reminders;
    assert.ok(remindedAtMs - deafSinceMs <= 105_000, `after ${remindedAtMs - deafSinceMs} ms`);
    assert.deepEqual(reconnectNotices(rig), []);
    rig.background = ROOM;
    await rig.wait(60_000);
    // Read before the last three sentences, since it grows with them. What was said over the music
    // may be lost, so only these three are compared.
    const { latestSentence } = rig.provider;
    await rig.say(3);
    assert.deepEqual(listed(rig).slice(-3), numbersUntil(latestSentence + 3).slice(-3));
    await rig.stop();
  });

for (const openRig of [withVoice, onPlatform])
  test(`a stop right after the first sentence over music has it translated (${openRig.name})`, async () => {
    const rig = await openRig().start();
    rig.provider.deafOverMusic.add('server_vad');
    await rig.say(3);
    rig.background = MUSIC;
    await rig.speak(2000);
    // There is no pause before the stop, so sentence 4 can only be saved while the session is
    // ending, after the present connection has failed to hear it.
    await rig.stop();
    assert.deepEqual(listed(rig), numbersUntil(4));
  });

test('songs between the sentences change no turn detection, and neither does a bang', async () => {
  const rig = await new SessionRig(QWEN).start();
  await playSong(rig, 70_000);
  for (const song of [SONG, MUSIC, LOUD_MUSIC, songOf(-28)]) {
    await rig.say(4);
    await playSong(rig, 90_000, song);
    await rig.say(4);
    await playPausingSong(rig, 20, LOUD_MUSIC);
  }
  await playSong(rig, 800, amplified(3.8));
  await rig.wait(40_000);
  await rig.say();
  await rig.stop();
  // A set leaves the number of connections open: another one may come, but not with the other turn
  // detection.
  assert.deepEqual(new Set(detections(rig)), new Set(['server_vad']));
  // Four songs with eight sentences around each make 32, and the one after the bang is the 33rd.
  assert.deepEqual(listed(rig), numbersUntil(33));
});

test('a song as loud as the seller changes it only until he speaks again', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say(3);
  await playSong(rig, 15_000, amplified(3.8));
  await rig.say(3);
  // The song has made the second connection a slow one, but it then hears him in a quiet room,
  // which does not prove that it is needed. The dropped line forces another connection, and so
  // shows what is asked for next.
  rig.provider.socket.hangUp();
  await rig.say(2);
  await rig.stop();
  assert.equal(detections(rig)[1], 'speaker_detection');
  assert.equal(detections(rig).at(-1), 'server_vad');
});

/**
 * Both answers are clear: an error that names the parameter, or a confirmation of something else
 * than was asked for. One of them is enough to stop asking.
 */
const refusals: [what: string, answer: (socket: FarSocket) => void][] = [
  ['refuses it', (socket) => socket.receive({ type: 'error', error: { code: 'InvalidParameter' } })],
  ['confirms the usual one', (socket) => socket.receive(serverVadConfirmed)],
];
for (const [what, answer] of refusals)
  test(`a service that ${what} is not asked for the other turn detection again`, async () => {
    const rig = await new SessionRig(QWEN).start();
    const { provider } = rig;
    provider.deafOverMusic.add('server_vad');
    provider.answerHandshake = (socket) => {
      const asks = asRecord(socket.session.turn_detection).type;
      if (asks === 'speaker_detection') answer(socket);
      else socket.receive(serverVadConfirmed);
    };
    await rig.say(3);
    rig.background = MUSIC;
    await rig.say(40);
    assert.deepEqual(detections(rig).slice(0, 3), ['server_vad', 'speaker_detection', 'server_vad']);
    assert.ok(!detections(rig).slice(3).includes('speaker_detection'));
    await rig.stop();
  });

const failures: [what: string, answer: (socket: FarSocket) => void][] = [
  ['only closes', (socket) => socket.hangUp(1011)],
  ['says nothing', () => {}],
  ['tells the page no reason', (socket) => socket.receive({ type: 'error', error: { code: 'DIRECT_PROVIDER_ERROR' } })],
];
for (const [what, answer] of failures)
  test(`a service that ${what} when it is asked for the other turn detection is asked twice, and then heard without it`, async () => {
    const rig = await onPlatform().start();
    const { provider } = rig;
    provider.deafOverMusic.add('server_vad');
    provider.answerHandshake = (socket) =>
      asRecord(socket.session.turn_detection).type === 'speaker_detection'
        ? answer(socket)
        : socket.receive(serverVadConfirmed);
    await rig.say(3);
    rig.background = MUSIC;
    await rig.say(80);
    // The usual way stays deaf over music, and this service never grants the other one. Only the
    // ten sentences in the quiet room can be expected in full.
    rig.background = ROOM;
    const { latestSentence } = provider;
    await rig.say(10);
    assert.deepEqual(listed(rig).slice(-10), numbersUntil(latestSentence + 10).slice(-10));
    assert.equal(detections(rig).filter((way) => way === 'speaker_detection').length, 2);
    await rig.stop();
  });

for (const openRig of [withVoice, onPlatform])
  test(`after a short hang in a quiet room, Qwen soon hears in the usual way again (${openRig.name})`, async () => {
    const rig = await openRig().start();
    await rig.say(3);
    rig.provider.silent = true;
    // The hang ends on the rig's clock while the twelve sentences are being said, so it begins and
    // ends in the midst of speech.
    rig.clock.setTimer(() => (rig.provider.silent = false), 13_000);
    await rig.say(12);
    // The slow connection finds what the hung one has missed, but without music, so it is spent
    // and gives way. That has to happen within the twelve sentences, before the last two are said.
    assert.deepEqual(detections(rig), ['server_vad', 'speaker_detection', 'server_vad']);
    await rig.say(2);
    await rig.stop();
    // 3 + 12 + 2 sentences: what was said during the hang is not lost either.
    assert.deepEqual(listed(rig), numbersUntil(17));
    assert.deepEqual(reconnectNotices(rig), []);
  });

test('Volcengine, which has only one way to hear, is not asked for another', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  await rig.say(2);
  // Loud enough to be taken for a seller who is not heard, which makes Qwen change its way in the
  // tests above.
  rig.background = amplified(3.8);
  await rig.wait(60_000);
  await rig.say(2);
  await rig.stop();
  assert.deepEqual(new Set(detections(rig)), new Set(['server_vad']));
});
