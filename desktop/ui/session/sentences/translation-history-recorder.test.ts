/*
 * Feeds provider events to a recorder and checks which entries it writes, in which batches, and
 * when it reports success or failure. `recording` supplies a manual clock, so the 500 ms before a
 * write pass only when a test advances it, and a `write` that a test can hold back or let fail.
 * Events without a unit id or times are told apart only by which entry is open.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TranslationHistoryEntry } from '../../../src/shared/memory/translation-history.ts';
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { TranslationHistoryRecorder } from './translation-history-recorder.ts';

const partial = { provider: 'volcengine', rawType: '', kind: 'translation_partial' } as const;
const final = { ...partial, kind: 'translation_final' } as const;

/**
 * `push` returns the new length, so `write` receives the number of the write, counted from 1, and
 * a test can pick the one that is to fail or hang.
 */
function recording(write: (count: number) => Promise<unknown> = async () => {}) {
  const clock = new ManualClock();
  const writes: (readonly TranslationHistoryEntry[])[] = [];
  const notes: ('saved' | 'failed')[] = [];
  const recorder = new TranslationHistoryRecorder(
    (entries) => write(writes.push(entries)),
    () => notes.push('failed'),
    { timers: clock, now: clock.now, isRepeating: () => true, allSaved: () => notes.push('saved') },
  );
  return { clock, writes, notes, recorder };
}

// "On " keeps its space until it is written, or the pieces would join as "Onsale". The final
// brings no text, so the entry keeps what it had and is only marked as final.
test('pieces join with their spaces into one entry, until a final closes it', async () => {
  const { clock, writes, recorder } = recording();
  for (const provisionalText of ['On ', 'sale'])
    recorder.accept({ ...partial, provisionalText, provisionalMode: 'append' }, 1);
  await clock.advance(500);
  recorder.accept(final, 1);
  recorder.accept({ ...partial, provisionalText: 'Next' }, 1);
  await recorder.close();
  // The first write went out after 500 ms. This second one has the first entry again, now final,
  // and the next sentence, whose time counts from the creation of the recorder.
  assert.deepEqual(writes[1], [
    { id: '1:volcengine:translation:local:1', kind: 'translation', text: 'On sale', final: true, atMs: 0 },
    { id: '1:volcengine:translation:local:2', kind: 'translation', text: 'Next', final: false, atMs: 500 },
  ]);
});

// The first final takes over the open entry and is remembered by its times, 0 to 900. The repeat
// finds that entry again and leaves "Ne" open, which the last final then completes.
test('a final that is repeated while the next sentence is open changes neither', async () => {
  const { writes, recorder } = recording();
  const first = { ...final, stableText: 'On sale', startTimeMs: 0, endTimeMs: 900 };
  recorder.accept({ ...partial, provisionalText: 'On' }, 1);
  recorder.accept(first, 1);
  recorder.accept({ ...partial, provisionalText: 'Ne' }, 1);
  recorder.accept(first, 1);
  recorder.accept({ ...final, stableText: 'Next', startTimeMs: 900, endTimeMs: 1800 }, 1);
  await recorder.close();
  assert.deepEqual(
    writes.flat().map(({ text }) => text),
    ['On sale', 'Next'],
  );
});

// The source starts at 100 like the translation before it, so it counts as answered although the
// ends differ. Otherwise it would be expected again, and "包邮" would overwrite "特价".
test('a source that came after its translation, and ends elsewhere, keeps its entry when the connection is lost', async () => {
  const { writes, recorder } = recording();
  const source = { ...final, kind: 'source_final' } as const;
  recorder.accept({ ...final, stableText: 'On sale', startTimeMs: 100, endTimeMs: 700 }, 1);
  recorder.accept({ ...source, stableText: '特价', startTimeMs: 100, endTimeMs: 900 }, 1);
  recorder.expectOpenEntriesAgain();
  recorder.accept({ ...source, stableText: '包邮', startTimeMs: 100, endTimeMs: 800 }, 2);
  await recorder.close();
  assert.deepEqual(
    writes.flat().map(({ text }) => text),
    ['On sale', '特价', '包邮'],
  );
});

test('300 entries go out in three writes', async () => {
  const { writes, recorder } = recording();
  for (let unit = 0; unit < 300; unit++) recorder.accept({ ...final, providerUnitId: `u${unit}`, stableText: 'a' }, 1);
  await recorder.close();
  assert.deepEqual(
    writes.map(({ length }) => length),
    [128, 128, 44],
  );
});

test('texts that come while a busy disk still writes go out in one write, and the last ones without waiting', async () => {
  const disk = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // The first two writes hang until the test settles them; later ones succeed at once.
  const { clock, writes, recorder } = recording((count) => disk[count - 1]?.promise ?? Promise.resolve());
  async function speak(sentences: number): Promise<void> {
    for (let spoken = 0; spoken < sentences; spoken++) {
      recorder.accept({ ...final, stableText: `Sentence ${spoken}` }, 1);
      await clock.advance(500);
    }
  }
  await speak(20);
  // With the first write still under way, the timer only starts itself again, so 19 sentences are
  // waiting.
  assert.equal(writes.flat().length, 1);
  disk[0]!.resolve();
  await clock.advance(500);
  await speak(5);
  // Not awaited: the second write never ends, and `close` would wait for it. The last five texts
  // are handed over before it returns.
  void recorder.close();
  assert.deepEqual(
    writes.map(({ length }) => length),
    [1, 19, 5],
  );
});

test('a write that fails late never brings back its older text', async () => {
  const slow = Promise.withResolvers<void>();
  const { clock, writes, notes, recorder } = recording(async (count) => count === 1 && slow.promise);
  recorder.accept({ ...partial, providerUnitId: 'u', stableText: 'On' }, 1);
  await clock.advance(500);
  recorder.accept({ ...final, providerUnitId: 'u', stableText: 'On sale' }, 1);
  // Not awaited either, since `flush` also waits for the first write, which is still held back.
  void recorder.flush();
  slow.reject(new Error('disk full'));
  await clock.advance(0);
  await recorder.close();
  // The failed write queues only the id again, so the third write takes the current text and not
  // "On".
  assert.deepEqual(
    writes.flat().map(({ text }) => text),
    ['On', 'On sale', 'On sale'],
  );
  assert.deepEqual(notes, ['saved', 'failed', 'saved']);
});

// 1000 entries make eight writes, and all eight fail. That is more than the recorder remembers
// once saved, but unsaved ones must not be forgotten.
test('entries that could not be saved are kept however many follow', async () => {
  const { clock, writes, recorder } = recording((count) =>
    count <= 8 ? Promise.reject(new Error('disk full')) : Promise.resolve(),
  );
  for (let unit = 0; unit < 1000; unit++) recorder.accept({ ...final, providerUnitId: `u${unit}`, stableText: 'a' }, 1);
  await clock.advance(500);
  await recorder.close();
  assert.equal(writes.slice(8).flat().length, 1000);
});

test('only a write that has saved something takes back the warning of a record that could not begin', async () => {
  const { clock, notes, recorder } = recording();
  // With nothing to write there is no success to report.
  await recorder.flush();
  assert.deepEqual(notes, []);
  recorder.accept({ ...final, stableText: 'One' }, 1);
  await clock.advance(500);
  assert.deepEqual(notes, ['saved']);
});

// The second write has "One" and "Two", the third all three, and only then is nothing unsaved. The
// fourth fails after `close` and so adds no note.
test('the warning stands until all texts are saved, and the last write leaves it to the host', async () => {
  const { clock, notes, recorder } = recording((count) =>
    [1, 2, 4].includes(count) ? Promise.reject(new Error('EPERM')) : Promise.resolve(),
  );
  for (const stableText of ['One', 'Two', 'Three']) {
    recorder.accept({ ...final, providerUnitId: stableText, stableText }, 1);
    await clock.advance(500);
  }
  assert.deepEqual(notes, ['failed', 'failed', 'saved']);
  recorder.accept({ ...final, providerUnitId: 'Four', stableText: 'Four' }, 1);
  await recorder.close();
  assert.equal(notes.length, 3);
});
