/*
 * Checks that marks disappear from a text at whatever point of its arrival it is looked at. The
 * first table sends each text through withoutMarks twice, as growing and as whole, and the second
 * splits a text in two, so that a mark can lie across the boundary. The last test sends marked
 * frames through the Qwen parser, to show that the cleaning is applied there too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { partsWithoutMarks, withoutMarks } from './model-marks.ts';
import { createProviderEventParser } from './provider-event-parser.ts';

/** The text as it has arrived, as it is shown while it grows, and as a whole. */
const texts = [
  ['Buy now.<|endofcontent|>', 'Buy now.', 'Buy now.'],
  ['<readable_unit_tag>Buy <|x|> now</think>', 'Buy now', 'Buy now'],
  ['Buy now <|endofcon', 'Buy now', 'Buy now'],
  ['Buy now<|endofcontent|', 'Buy now', 'Buy now'],
  ['Buy now</thi', 'Buy now', 'Buy now'],
  ['5 <', '5', '5 <'],
  ['5 <| or more', '5', '5 <| or more'],
  [`<|${'x'.repeat(65)}`, `<|${'x'.repeat(65)}`, `<|${'x'.repeat(65)}`],
  ['We <3 it, 4 < 5, <b>, <thin> and <|', 'We <3 it, 4 < 5, <b>, <thin> and', 'We <3 it, 4 < 5, <b>, <thin> and'],
  ['A|B <TINGFAN> 99<|>100', 'A|B <TINGFAN> 99<|>100', 'A|B <TINGFAN> 99<|>100'],
] as const;
// The two results differ where the end is ambiguous: in "5 <" the sign is held back while the text
// grows, but kept once it is whole. A run of 65 characters is one more than a mark may have, so it
// stays.
for (const [text, growing, whole] of texts)
  test(`“${text}” is shown without the model's marks`, () =>
    assert.deepEqual([withoutMarks(text, { grows: true }), withoutMarks(text)], [growing, whole]));

/**
 * What may begin a mark moves from the settled part to the provisional one: "We <" and "3 it" give
 * "We" and "<3 it". With nothing behind it, the "<" of "4 <" is shown in neither part.
 */
const parts = [
  ['Buy <|end', 'ofcontent|> now', 'Buy', 'now'],
  ['Buy <', '/thi', 'Buy', ''],
  ['Buy </think>', 'now', 'Buy', 'now'],
  ['We <', '3 it', 'We', '<3 it'],
  ['4 <', '', '4', ''],
] as const;
for (const [settled, provisional, stableText, provisionalText] of parts)
  test(`“${settled}” with “${provisional}” behind it is shown without the model's marks`, () =>
    assert.deepEqual(partsWithoutMarks(settled, provisional), { stableText, provisionalText }));

test('no text of a Qwen sentence has a mark, whichever event brings it', () => {
  const parser = createProviderEventParser('qwen');
  const source = 'conversation.item.input_audio_transcription';
  const marked = { item_id: 'i', delta: 'Hi<|x|>', text: 'Hi<|x|>', transcript: 'Hi<|x|>' };
  // Each frame carries the mark in all three text fields, so the result does not depend on which
  // of them the parser reads.
  for (const type of ['response.text', 'response.audio_transcript', source])
    for (const form of ['delta', 'text', type === source ? 'completed' : 'done'])
      assert.equal(parser.parse({ ...marked, type: `${type}.${form}` }).stableText, 'Hi', `${type}.${form}`);
});
