// Qwen ends a session in which it hears nobody. Nothing is wrong then, and nobody reads of it.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MUSIC, ROOM, rowsOf } from '../testing/numbered-sentences.ts';
import type { FarSocket } from '../testing/scripted-provider.ts';
import { platformTextRig, QWEN, ROADS, SessionRig } from '../testing/session-rig.ts';
import { amplified, LOUD_MUSIC, playPausingSong, playSong } from '../testing/songs.ts';

/**
 * The rows in the order in which the map got them, so the comparisons below also catch a sentence
 * that is missing, doubled or out of place.
 */
const listed = ({ rows }: SessionRig) => [...rows.values()];
/**
 * `allUntil(3)` gives the rows of sentences 1, 2 and 3. The numbers run on through a whole test,
 * so the argument is the total said so far.
 */
const allUntil = (last: number) => rowsOf(...Array.from({ length: last }, (_, index) => index + 1));

/** The line is never lost, so whatever the seller reads of a reconnect is wrong. */
function assertUntroubled(rig: SessionRig): void {
  // Only messages about the translation connection count here. Others may appear.
  assert.deepEqual(
    rig.messages.filter((text) => text.includes('翻译连接')),
    [],
  );
  assert.equal(rig.session.hasLostSpeech, false);
}

const onPlatform = platformTextRig;
/**
 * The test titles use `openRig.name`. An arrow function gets its name from the constant, and one
 * written straight into the table below would have none.
 */
const withVoice = () => new SessionRig(QWEN);
const withSubtitles = () => new SessionRig(ROADS['Qwen with subtitles']);
type Play = (rig: SessionRig) => Promise<void>;
const evenings: [what: string, openRig: () => SessionRig, tellsUnheard: 'error' | 'close', play: Play][] = [
  ['a song', withVoice, 'error', (rig) => playSong(rig, 180_000)],
  ['a song', withSubtitles, 'close', (rig) => playSong(rig, 180_000)],
  ['a song', onPlatform, 'error', (rig) => playSong(rig, 180_000)],
  ['a loud song', onPlatform, 'close', (rig) => playSong(rig, 180_000, LOUD_MUSIC)],
  ['a song that pauses like a seller', withVoice, 'close', (rig) => playPausingSong(rig, 60)],
  ['a song nearly as loud as the seller', withSubtitles, 'error', (rig) => playSong(rig, 180_000, amplified(3.8))],
];
for (const [what, openRig, tellsUnheard, play] of evenings)
  test(`${what} of three minutes before the sale and in it delays no sentence (${openRig.name}, ${tellsUnheard})`, async () => {
    const rig = await openRig().start();
    const { provider } = rig;
    provider.tellsUnheard = tellsUnheard;
    // The first round plays the song before anything is said, the second between sentences. Each
    // adds two sentences, so the totals are 2 and 4.
    for (const last of [2, 4]) {
      await play(rig);
      await rig.say(2);
      assert.deepEqual(listed(rig), allUntil(last));
    }
    assertUntroubled(rig);
    // Two songs of three minutes make six minutes of sound. With a session ending about once a
    // minute, ten connections leave some room, but not enough for a quick loop of reconnects.
    assert.ok(provider.translationSockets.length <= 10, `${provider.translationSockets.length} connections`);
    await rig.stop();
  });

for (const [what, background] of [
  ['silence', ROOM],
  ['music', MUSIC],
] as const)
  test(`a session that ends by itself in a break with ${what} is replaced, and nobody reads of it`, async () => {
    const rig = await new SessionRig(QWEN).start();
    rig.provider.endsIdleAfterMs = 60_000;
    await rig.say(2);
    rig.background = [...background];
    // Ten minutes against an idle limit of one, so the session ends within the break.
    await rig.wait(600_000);
    await rig.say(2);
    assert.deepEqual(listed(rig), allUntil(4));
    assertUntroubled(rig);
    await rig.stop();
  });

const idleEnds: [what: string, end: (socket: FarSocket) => void][] = [
  ['an error', (socket) => socket.receive({ type: 'error', error: { code: 'session_expired' } })],
  ['nothing but the close', (socket) => socket.hangUp(1011)],
];
for (const [what, end] of idleEnds)
  test(`the seller reads of a connection that ends with ${what} in a sentence, and not in a break`, async () => {
    const rig = await new SessionRig(QWEN).start();
    await rig.say(2);
    await rig.wait(60_000);
    // Both sentences have long been translated, so nothing is due and this end counts as harmless.
    end(rig.provider.socket);
    await rig.say(2);
    assertUntroubled(rig);
    // The new session has to last longer than SHORTEST_SESSION_MS, 15 seconds. Otherwise its end
    // could count as trouble for its short life, and not for the sentence that it interrupts.
    await rig.wait(60_000);
    await rig.speak();
    end(rig.provider.socket);
    await rig.wait(500);
    assert.equal(rig.session.translationRecoveryState.reconnecting, true);
    await rig.say();
    await rig.stop();
    // Two sentences, two more, the interrupted one and a last one make six, so the interrupted one
    // is translated as well.
    assert.deepEqual(listed(rig), allUntil(6));
  });

/**
 * The reason speaks of 60 seconds of sound, yet the session ends after 100 ms. EndedSession
 * therefore weighs the session's age and the sound sent, and does not rely on the reason alone.
 */
const unheard = { code: 'InvalidParameter', message: 'no semantic result after merged audio exceeded 60s' };
const ends: [what: string, end: (socket: FarSocket) => void][] = [
  ['as if nobody spoke', (socket) => socket.receive({ type: 'error', error: unheard })],
  ['without a reason', (socket) => socket.receive({ type: 'session.finished' })],
];
for (const [what, end] of ends)
  for (const speaks of [true, false])
    test(`a service that ends each session at once ${what} is asked at most ten times a minute ${speaks ? 'by a seller who speaks on' : 'in a break'}`, async () => {
      const rig = await new SessionRig(QWEN).start();
      const { provider } = rig;
      await rig.say();
      rig.background = MUSIC;
      provider.lagMs = 500;
      provider.incident = (socket) => socket.later(100, () => end(socket));
      // The connection that is already open is given the same end by hand.
      provider.incident(provider.socket);
      if (speaks) await rig.say(33);
      else await rig.wait(60_000);
      assert.ok(provider.translationSockets.length <= 10, `${provider.translationSockets.length} connections`);
      // The seller has to read of this outage, even where the reason given sounds harmless.
      assert.equal(rig.session.translationRecoveryState.reconnecting, true);
      provider.incident = null;
      await rig.wait(45_000);
      await rig.stop();
      // One sentence came before the trouble, and 33 more during it if the seller speaks on. All
      // 34 must arrive once the service works again.
      assert.deepEqual(listed(rig), allUntil(speaks ? 34 : 1));
    });

test('what was said behind a song while the line was down is not lost with the session that hears only the song', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say(2);
  rig.background = LOUD_MUSIC;
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  // The song alone exceeds ENDS_UNHEARD_AFTER_MS, 50 seconds, so a new session may end on it
  // before it hears the five sentences behind it. EndedSession then gives up only a part of the
  // sound: with nothing noticed, 100 seconds sent and 45 heard, it returns 50 seconds, and what
  // follows is kept.
  await rig.wait(75_000);
  await rig.say(5);
  rig.provider.down.translation = false;
  await rig.wait(30_000);
  await rig.stop();
  assert.deepEqual(listed(rig), allUntil(7));
});

test('an outage is over when the line is back, although each new session first gets minutes of music', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.background = LOUD_MUSIC;
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.wait(180_000);
  rig.provider.down.translation = false;
  await rig.wait(60_000);
  // Sessions that end on the stored music must not keep the outage open. Much sound sent at once
  // counts as possible music, even if the session was shorter than 15 seconds.
  assert.equal(rig.session.translationRecoveryState.reconnecting, false);
  await rig.say(2);
  await rig.stop();
  assert.deepEqual(listed(rig), allUntil(2));
});
