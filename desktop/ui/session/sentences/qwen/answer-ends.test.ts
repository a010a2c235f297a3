// Half a translation does not pass for a whole one.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { textOf, type PlainRecord } from '../../../../src/shared/values.ts';
import { LIVE_NOTICES } from '../../../messages/live-notices.ts';
import { rowsOf, translationOf } from '../../testing/numbered-sentences.ts';
import { answerFrames } from '../../testing/qwen-turn.ts';
import { QWEN, ROADS, SessionRig } from '../../testing/session-rig.ts';

const answerTo = (sentence: number, withVoice: boolean, status?: string) =>
  answerFrames({ sentence, start: 0, end: 0 }, withVoice, { status });

/** The next sentence breaks off the translation of this one. */
async function sayInterrupted(rig: SessionRig, status: string, isSentAnew: boolean): Promise<void> {
  const { provider, plan } = rig;
  const withVoice = plan.settings.outputMode === 'voice';
  // Read before the seller speaks on, since that begins the next sentence, and the answers below
  // belong to this one.
  const sentence = provider.latestSentence;
  // The broken-off answer gets ids of its own, by replacing them in the serialised frames. The
  // answer sent anew keeps the usual ids, so the two are not taken for one.
  const half = JSON.stringify(answerTo(sentence, withVoice, status));
  const frames = JSON.parse(half.replaceAll('translation-', 'begun-').replaceAll('response-', 'first-'));
  // Splits at the first frame that ends the text or the transcript. What comes before it arrives
  // first; the ends and the status follow after the seller has spoken on.
  const endsAt = frames.findIndex(({ type }: PlainRecord) => /(text|transcript)\.done$/.test(textOf(type)));
  provider.socket.receive(...frames.slice(0, endsAt));
  await rig.speak(200);
  provider.socket.receive(...frames.slice(endsAt));
  if (isSentAnew) provider.socket.receive(...answerTo(sentence, withVoice));
  await rig.speak(400, { goesOn: true });
  await rig.wait(400);
}

// Two settings, three statuses and both outcomes make twelve tests.
for (const settings of [QWEN, ROADS['Qwen with subtitles']])
  for (const status of ['cancelled', 'incomplete', 'interrupted'])
    for (const isSentAnew of [true, false])
      test(`with ${settings.outputMode}, translations that end as "${status}" when the seller speaks on are ${isSentAnew ? 'listed once they come anew' : 'told'}`, async () => {
        const rig = await new SessionRig(settings).start();
        // The test answers these three itself through `sayInterrupted`. The fourth, which begins
        // when the third is interrupted, is left to the rig.
        for (const sentence of [1, 2, 3]) rig.provider.untranslated.add(sentence);
        await rig.speak();
        await rig.wait(400);
        for (let said = 0; said < 3; said++) await sayInterrupted(rig, status, isSentAnew);
        await rig.wait(3000);
        await rig.stop();
        assert.deepEqual([...rig.rows.values()], isSentAnew ? rowsOf(1, 2, 3, 4) : rowsOf(4));
        const saved = [...rig.transcript.values()].filter(({ kind }) => kind === 'translation');
        // `final && text` turns a translation that is not final into `false`. Without a new answer
        // the first three are therefore expected as `false`: they are in the transcript, but not
        // as final.
        assert.deepEqual(
          saved.map(({ final, text }) => final && text),
          [1, 2, 3, 4].map((sentence) => (isSentAnew || sentence === 4) && translationOf(sentence)),
        );
        assert.deepEqual(rig.notices, Array(isSentAnew ? 0 : 3).fill(LIVE_NOTICES.sentenceCancelled.running));
        assert.equal(rig.provider.translationSockets.length, 1);
      });

const isWhole = ({ type }: PlainRecord) => type === 'response.done';

// Three ways in which the usual verdict stays out. In the first nothing happens at all, so it is
// left to the timer in `AnswerEnds` to release the ends that are held.
for (const [what, happen] of [
  ['never tells whether it is whole', () => {}],
  ['loses its connection before it tells that it is whole', (rig) => rig.provider.socket.hangUp()],
  [
    'says in a word of its own that it is whole',
    (rig) => rig.provider.socket.receive({ type: 'response.done', response: { id: 'response-1', status: 'finished' } }),
  ],
] as const satisfies [string, (rig: SessionRig) => void][])
  test(`an answer is translated once when Qwen ${what}`, async () => {
    const rig = await new SessionRig(QWEN).start();
    rig.provider.untranslated.add(1);
    await rig.speak();
    await rig.wait(400);
    rig.provider.socket.receive(...answerTo(1, true).filter((frame) => !isWhole(frame)));
    // Text and voice have both ended by now, but their ends are still held, so no row may be
    // listed yet.
    assert.equal(rig.rows.size, 0);
    happen(rig);
    await rig.wait(600);
    assert.deepEqual([...rig.rows.values()], rowsOf(1));
    await rig.say();
    await rig.wait(3000);
    await rig.stop();
    assert.deepEqual(rig.spoken, [1, 2]);
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2));
  });

test('a sentence is not listed before the last one, of which Qwen has yet to tell whether it is whole', async () => {
  const rig = await new SessionRig(QWEN).start();
  for (const sentence of [1, 2]) rig.provider.untranslated.add(sentence);
  await rig.say(2);
  // The first answer lacks its "response.done", the second has it. That one releases the held ends
  // up to its own answer, oldest first, so both rows are there without waiting for the timer.
  rig.provider.socket.receive(...answerTo(1, true).filter((frame) => !isWhole(frame)), ...answerTo(2, true));
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 2));
  await rig.stop();
});

test('a stop right after the end of an answer keeps it, and asks no other connection', async () => {
  const rig = await new SessionRig(QWEN).start();
  Object.assign(rig.provider, { finishMs: 5000 }).untranslated.add(1);
  await rig.speak();
  await rig.wait(400);
  // Not awaited here, so that the answer and the lost connection reach a session that has already
  // been told to stop.
  const stopped = rig.session.stop();
  await rig.wait(200);
  rig.provider.socket.receive(...answerTo(1, true).filter((frame) => !isWhole(frame)));
  rig.provider.socket.hangUp();
  await rig.until(stopped);
  await rig.assertReleased();
  assert.deepEqual([...rig.rows.values()], rowsOf(1));
  assert.equal(rig.provider.translationSockets.length, 1);
});
