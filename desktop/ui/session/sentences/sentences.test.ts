/*
 * Plays provider frames into a session rig and checks what the session makes of them: transcript
 * rows, subtitle overlays, the seller's own view, spoken sentences and recorded events. Where the
 * order or the times of frames matter, a test hands them to `rig.provider.socket.receive` itself;
 * elsewhere `say` and `speak` bring them about. Sentences go by numbers, so a lost, doubled or
 * misplaced one shows up as a wrong list. Habits of the provider, such as a lag or `qwenHost`, are
 * set before `start`, so that they hold from the first connection on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlainRecord } from '../../../src/shared/values.ts';
import { TRANSLATING } from '../../messages/caption-placeholders.ts';
import { rowsOf, sentencesOf, sourceOf, translationOf } from '../testing/numbered-sentences.ts';
import { answerFrames, qwenFrames, speechFrames } from '../testing/qwen-turn.ts';
import { platformTextRig, QWEN, ROADS, SessionRig, VOLCENGINE } from '../testing/session-rig.ts';

// Three copies of one final arrive: two at once and a third when the sentence has long been
// released. They must end as one row and one spoken sentence.
test('a translation whose source never comes is spoken after two seconds, once, without a source', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const final = { type: 'translation.done', text: translationOf(7), start_time: 1, end_time: 2 };
  rig.provider.socket.receive(final, final);
  // Just short of the two seconds there may be no row yet, since the source could still come. The
  // next wait brings the total to 2900 ms, so the third copy meets a sentence that is already out.
  await rig.wait(1900);
  assert.equal(rig.rows.size, 0);
  await rig.wait(1000);
  rig.provider.socket.receive(final);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], [['', translationOf(7)]]);
  assert.deepEqual(rig.spoken, [7]);
});

// Both finals of sentence 1 start at 100, but its source ends at 800 and its translation at 500,
// so the times do not match. Sentence 2 matches exactly and could go at once; it must not overtake
// the first.
test('a translation whose source was cut at another place is spoken before the next one, whose source has come', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const timed = (sentence: number, start_time: number, end_time: number) => [
    { type: 'source_transcript.done', text: sourceOf(sentence), start_time, end_time },
    { type: 'translation.done', text: translationOf(sentence), start_time, end_time },
  ];
  // Takes the source from the first pair and the translation from the second, which gives one
  // sentence with two different ends.
  const [[source], [, translation]] = [timed(1, 100, 800), timed(1, 100, 500)];
  rig.provider.socket.receive(source, translation, ...timed(2, 1200, 1800));
  await rig.wait(4000);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

// For sentence 1 with an error of 30, the source runs from 5000 to 5870 and the translation from
// 5000 to 5900.
test('translations that never have the times of their sources soon stop waiting for them, until one has', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const waits = () => rig.recorded('provider.timed_translation_final_wait_started').length;
  const receive = async (sentence: number, endErrorMs: number) => {
    const times = { start_time: 5000 * sentence, end_time: 5000 * sentence + 900 };
    const translation = { type: 'translation.done', text: translationOf(sentence), ...times };
    const source = { type: 'source_transcript.done', text: sourceOf(sentence), ...times };
    source.end_time -= endErrorMs;
    // With an error the source comes first, so the translation finds one that does not fit.
    // Without an error the translation comes first, so there is something to wait for, and the
    // source then fits exactly.
    rig.provider.socket.receive(...(endErrorMs > 0 ? [source, translation] : [translation, source]));
    await rig.wait(3000);
  };
  for (let sentence = 1; sentence <= 6; sentence++) await receive(sentence, 30);
  // Only three of the six mismatched sentences cause a wait; after that the session gives up
  // waiting.
  assert.equal(waits(), 3);
  for (let sentence = 7; sentence <= 9; sentence++) await receive(sentence, 0);
  // Sentence 7 does not wait yet, but its source turns up with equal times. That makes waiting
  // worthwhile again, so 8 and 9 wait: 3 + 2 = 5.
  assert.equal(waits(), 5);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5, 6, 7, 8, 9]);
});

test('a sentence that the seller says twice is spoken twice, but a repeated frame is not', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  // The second and third rounds have the same times, 1000 to 1500, and so are one sentence sent
  // twice. The first round has the same text at 0 to 500 and counts as a sentence of its own.
  for (const start_time of [0, 1000, 1000]) {
    const times = { start_time, end_time: start_time + 500 };
    rig.provider.socket.receive(
      { type: 'source_transcript.done', text: sourceOf(1), ...times },
      { type: 'translation.done', text: translationOf(1), ...times },
    );
  }
  await rig.stop();
  const row = [sourceOf(1), translationOf(1)];
  assert.deepEqual([...rig.rows.values()], [row, row]);
  assert.equal(rig.recorded('translation.direct_to_tts').length, 2);
});

// No frame has a start or an end here, so nothing but the order of the frames tells the second "2"
// from the first. Dropping equal texts as repeats would lose a row.
test('without times every sentence is spoken as well, also one that the seller says twice', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  for (const sentence of [1, 2, 2])
    rig.provider.socket.receive(
      { type: 'source_transcript.text', text: '第' },
      { type: 'source_transcript.done', text: sourceOf(sentence) },
      { type: 'translation.text', text: 'Item ' },
      { type: 'translation.done', text: translationOf(sentence) },
    );
  await rig.stop();
  assert.deepEqual(
    [...rig.rows.values()],
    [1, 2, 2].map((sentence) => [sourceOf(sentence), translationOf(sentence)]),
  );
});

// The pieces have to be joined exactly as they come. A space put between "." and "90 " would break
// the price, and treating "very" and " very cheap." as an overlap would swallow one of the two
// words.
test("Volcengine's growing line reads as its final will", async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const pieces = ['The jacket ', 'is only', ' $29', '.', '90 ', 'very', ' very cheap.'];
  for (const text of pieces) rig.provider.socket.receive({ type: 'translation.text', text });
  assert.equal(rig.shown.translation, 'The jacket is only $29.90 very very cheap.');
  await rig.stop();
});

// Translations carry no id or times here, so they are matched to sources by order. The line may
// show a growing translation only while it belongs to the newest source; otherwise the placeholder
// stands there.
test('a Volcengine translation that still grows does not stand below the next sentence', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const lineAfter = (type: string, text: string) => {
    rig.provider.socket.receive({ type, text });
    return rig.shown.translation;
  };
  lineAfter('source_transcript.text', '原价一百');
  assert.equal(lineAfter('translation.text', 'It was '), 'It was ');
  assert.equal(lineAfter('source_transcript.done', '原价一百元。'), 'It was ');
  // The source of the second sentence has begun, while the translation in progress is still that
  // of the first. From here to its final, each further piece must stay hidden.
  assert.equal(lineAfter('source_transcript.text', '今天'), TRANSLATING);
  assert.equal(lineAfter('translation.text', '100 yuan'), TRANSLATING);
  assert.equal(lineAfter('source_transcript.done', '今天九十九。'), TRANSLATING);
  assert.equal(lineAfter('translation.text', ' before.'), TRANSLATING);
  lineAfter('translation.done', 'It was 100 yuan before.');
  // The first translation is closed, so this piece belongs to the second sentence, which is the
  // newest one.
  assert.equal(lineAfter('translation.text', 'Today '), 'Today ');
  // The seller says it twice, and goes on.
  for (const text of ['今天九十九。', '买两件。']) {
    lineAfter('source_transcript.text', text.slice(0, 2));
    lineAfter('source_transcript.done', text);
  }
  // Closes the second sentence. Two sources are now open: the same words said again, and "买两件。".
  lineAfter('translation.done', 'Today 99.');
  // This "Today " belongs to the repeated sentence, while the newest source is already the one
  // after it, so it stays hidden. Once its final has come, "Buy " belongs to the newest source and
  // is shown.
  assert.equal(lineAfter('translation.text', 'Today '), TRANSLATING);
  lineAfter('translation.done', 'Today 99.');
  assert.equal(lineAfter('translation.text', 'Buy '), 'Buy ');
  await rig.stop();
});

// The two source finals run from 100 to 1000 and from 160 to 1060. If the second counted as a new
// sentence, it would still be waiting for a translation, and "Today " would be taken for that one
// and hidden.
test('a source that Volcengine repeats with shifted times hides no later translation', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  // Without `end_time` the spread adds nothing, so partial texts go out without times.
  const receive = (type: string, text: string, end_time?: number) =>
    rig.provider.socket.receive({ type, text, ...(end_time && { start_time: end_time - 900, end_time }) });
  receive('source_transcript.text', '原价');
  for (const end of [1000, 1060]) receive('source_transcript.done', '原价一百元。', end);
  receive('translation.done', 'It was 100 yuan.', 1000);
  receive('source_transcript.text', '今天');
  receive('translation.text', 'Today ');
  assert.equal(rig.shown.translation, 'Today ');
  await rig.stop();
});

// Two sources have begun and neither has a final text. The answer to the first must therefore
// leave the placeholder below the second, and its row starts with an empty source.
test('a Qwen translation does not stand below the next sentence while its own is not yet written down', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { socket } = rig.provider;
  const translation = answerFrames({ sentence: 1, start: 0, end: 1 }, true);
  for (const item_id of ['source-1', 'source-2'])
    socket.receive({ type: 'conversation.item.input_audio_transcription.text', item_id, text: '', stash: '第' });
  socket.receive(...translation);
  assert.equal(rig.shown.translation, TRANSLATING);
  assert.deepEqual([...rig.rows.values()], [['', translationOf(1)]]);
  await rig.stop();
});

// The table holds functions and not rigs, so each rig is created within its own test.
for (const [road, createRig] of Object.entries({
  "Qwen's own voice": () => new SessionRig(QWEN),
  subtitles: () => new SessionRig(ROADS['Qwen with subtitles']),
  'a separate voice': platformTextRig,
}))
  test(`with ${road}, a translation stands below its source also when that comes a second after it`, async () => {
    const rig = createRig();
    rig.provider.sourceLagMs = 1000;
    await rig.start();
    await rig.say(2);
    // After two sentences the view has to hold the source and the translation of the second,
    // although that source came a second late.
    assert.deepEqual([rig.shown.source, rig.shown.translation], rowsOf(2)[0]);
    await rig.stop();
  });

// Sixty sentences stand open before the first answer arrives. None may be dropped, get the source
// of another, or be skipped in the subtitles.
test('after a long outage, Qwen may recognise all that was said before it translates the first of it', async () => {
  const rig = await new SessionRig(ROADS['Qwen with subtitles']).start();
  const sentences = Array.from({ length: 60 }, (_, index) => index + 1);
  const utterances = sentences.map((sentence) => ({ sentence, start: sentence, end: sentence + 1 }));
  // The outer loop goes over the kinds of frames, so the speech of all sixty comes before any
  // answer. With the loops the other way round, each sentence would be answered before the next is
  // recognised.
  for (const part of [speechFrames, answerFrames])
    rig.provider.socket.receive(...utterances.flatMap((utterance) => part(utterance, false)));
  await rig.wait(60_000);
  // An overlay may hold several translations, one to a line. A whole line has to match, so a text
  // that merely contains the wanted one does not count.
  const isShown = (sentence: number) =>
    rig.overlays.some(({ translation }) => translation?.split('\n').includes(translationOf(sentence)));
  assert.deepEqual(sentences.filter(isShown), sentences);
  assert.deepEqual(
    [...rig.rows.values()],
    sentences.map((sentence) => [sourceOf(sentence), translationOf(sentence)]),
  );
  await rig.stop();
});

test('a Qwen row is made at its final, and gets its source when the link comes last', async () => {
  const rig = await new SessionRig(QWEN).start();
  const utterance = { sentence: 4, start: 0, end: 1 };
  // The frame that links the answer to its source is held back and sent last. Until then the
  // source text is known but belongs to no row; afterwards the same row is filled in and no second
  // one is added.
  const frames = answerFrames(utterance, true);
  const link = frames.find(({ type }) => type === 'conversation.item.created');
  rig.provider.socket.receive(...speechFrames(utterance, true), ...frames.filter((frame) => frame !== link));
  assert.deepEqual([...rig.rows.values()], [['', translationOf(4)]]);
  rig.provider.socket.receive(link);
  assert.deepEqual([...rig.rows.values()], [[sourceOf(4), translationOf(4)]]);
  await rig.stop();
});

for (const [road, settings] of Object.entries({ voice: QWEN, subtitles: ROADS['Qwen with subtitles'] }))
  test(`with ${road}, a Qwen that names no links costs no sentence its Chinese, also not after a reconnect`, async () => {
    // Only with this display mode do the overlays have a source to look for, which the last check
    // needs.
    const rig = new SessionRig({ ...settings, subtitleDisplayMode: 'target-and-source' });
    rig.provider.qwenHost = 'old';
    await rig.start();
    await rig.say(2);
    await rig.speak(12_000);
    await rig.wait(1500);
    rig.provider.socket.hangUp();
    await rig.say();
    await rig.stop();
    const all = [1, 2, 3, 4, 5, 6];
    assert.deepEqual(sentencesOf(rig.rows.values()), rowsOf(...all));
    const isShown = (sentence: number) => rig.overlays.some(({ source }) => source?.includes(sourceOf(sentence)));
    assert.deepEqual(all.filter(isShown), all);
  });

// Both answers are open before a source text or the end of either response arrives, so "the latest
// answer" would be the wrong choice for the first source.
test('without links, each of two answers that overlap gets its own Chinese', async () => {
  const rig = await new SessionRig(QWEN).start();
  const answers = [1, 2].map((sentence) =>
    qwenFrames({ sentence, start: 2000 * sentence, end: 2000 * sentence + 600 }, true, { host: 'old' }),
  );
  // Matches the source transcriptions and `response.done` itself, but not the ends of its parts,
  // such as `response.audio.done`.
  const isWritten = ({ type }: PlainRecord) => /transcription|response\.done/.test(String(type));
  for (const frames of answers) rig.provider.socket.receive(...frames.filter((frame) => !isWritten(frame)));
  for (const frames of answers) rig.provider.socket.receive(...frames.filter(isWritten));
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 2));
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

// Remarks 2 and 4 get no translation. Matching by count alone would give the second answer, which
// is sentence 3, the Chinese of remark 2.
for (const [what, habits] of Object.entries({
  'translations three seconds late': { lagMs: 3000, frameGapMs: 100 },
  'source texts only after the answers': { sourceLagMs: 600 },
}))
  test(`without links and with ${what}, no sentence gets the Chinese of a remark that is not translated`, async () => {
    const rig = new SessionRig(QWEN);
    Object.assign(rig.provider, { qwenHost: 'old', ...habits });
    for (const remark of [2, 4]) rig.provider.untranslated.add(remark);
    await rig.start();
    for (let said = 0; said < 5; said++) {
      await rig.speak();
      await rig.wait(500);
    }
    // Gives the late translations and source texts time to arrive before the session is stopped.
    await rig.wait(5000);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 3, 5));
  });

// The line drops right after sentence 4 has been spoken. On the next connection it must be neither
// lost nor heard a second time.
for (const voiceIds of ['response', 'nothing'] as const)
  test(`a voice whose packets name ${voiceIds === 'nothing' ? voiceIds : 'only their response'} is heard once, also when the line drops`, async () => {
    const rig = new SessionRig(QWEN);
    rig.provider.voiceIds = voiceIds;
    await rig.start();
    await rig.say(3);
    await rig.speak();
    rig.provider.socket.hangUp();
    await rig.say();
    await rig.stop();
    assert.deepEqual(rig.heardWhole, [1, 2, 3, 4, 5]);
    assert.deepEqual(sentencesOf(rig.rows.values()), rowsOf(1, 2, 3, 4, 5));
  });

// Without an id the text cannot be tied to an answer. The seller sees it with a notice that it is
// neither shown nor voiced outside; no overlay becomes active and no row is made.
test('a Qwen translation without an id reaches the seller but not the audience', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.socket.receive({ type: 'response.text.done', text: translationOf(5) });
  assert.equal(rig.shown.translation, translationOf(5));
  assert.match(rig.messages.at(-1) ?? '', /不对外显示或发声/);
  assert.ok(rig.overlays.every(({ active }) => !active));
  assert.equal(rig.rows.size, 0);
  await rig.stop();
});

test('broken and late packets of the Qwen voice are counted, and the sentence is played without them', async () => {
  const rig = await new SessionRig(QWEN).start();
  const frames = qwenFrames({ sentence: 6, start: 0, end: 1 }, true);
  const packet = frames.find(({ type }) => type === 'response.audio.delta');
  // The first packet has a `delta` that cannot be decoded. The last is a good one, but it comes
  // when the voice of its answer has already ended. These give the two reasons below, in this
  // order.
  rig.provider.socket.receive({ ...packet, delta: '%' }, ...frames, packet);
  await rig.stop();
  assert.deepEqual(rig.column('provider.integrated_audio_dropped', 'reason'), [
    'decode-failed',
    'closed-provider-audio-unit',
  ]);
  assert.deepEqual(rig.spoken, [6]);
});

test('a Qwen voice whose end never comes costs none of the voices after it', async () => {
  const rig = await new SessionRig(QWEN).start();
  const frames = [1, 2, 3].flatMap((sentence) => qwenFrames({ sentence, start: 0, end: 1 }, true));
  // `find` returns the first match, so it is the voice of sentence 1 that never ends, and 2 and 3
  // stand behind it.
  const lost = frames.find(({ type }) => type === 'response.audio.done');
  rig.provider.socket.receive(...frames.filter((frame) => frame !== lost));
  await rig.wait(5000);
  // Checked before `stop`, so the end of the session cannot be what let the voices go.
  assert.deepEqual(rig.spoken, [1, 2, 3]);
  await rig.stop();
});

// The list of checked texts must match exactly, so a second check of one sentence fails. The
// answer ids are only counted as distinct: three sentences, three ids.
for (const [road, settings] of Object.entries(ROADS))
  test(`${road}: each sentence of the seller is checked for risky claims once, and can answer a viewer's question`, async () => {
    const rig = await new SessionRig(settings).start();
    await rig.say(3);
    await rig.stop();
    assert.deepEqual(rig.checkedSpeech, [1, 2, 3].map(sourceOf));
    assert.equal(new Set(rig.answerIds).size, 3, String(rig.answerIds));
  });

test("the model's own marks are neither spoken nor shown, and part no clause", async () => {
  const rig = await platformTextRig().start();
  const { socket } = rig.provider;
  const answer = { item_id: 't', response_id: 'r' };
  // `<|x|>`, `<readable_unit_tag>` and `</think>` have to go, while the "<" in "5 < 9" and "<3" is
  // part of the text.
  const text = 'Buy it now,<|x|> my friends, for 5 < 9 dollars.<readable_unit_tag> We <3 you.</think>';
  // One character at a time, so a mark is never whole when its "<" arrives, and the session must
  // not let that character out too early.
  for (const delta of text) {
    socket.receive({ type: 'response.text.delta', ...answer, delta });
    await rig.wait(100);
  }
  socket.receive({ type: 'response.text.done', ...answer, text });
  await rig.wait(5000);
  await rig.stop();
  // The first mark stands right after "now,", yet the clause runs on to "friends,". Joined by
  // spaces, the clauses also give the text of the row.
  const clauses = ['Buy it now, my friends,', 'for 5 < 9 dollars.', 'We <3 you.'];
  assert.deepEqual([...new Set(rig.overlays.map(({ translation }) => translation))].filter(Boolean), clauses);
  assert.deepEqual([...rig.rows.values()], [['', clauses.join(' ')]]);
});
