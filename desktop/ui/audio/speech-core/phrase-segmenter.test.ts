/*
 * Checks which phrases the segmenter releases for whole texts, for a text that grows, and across
 * turns. A table pushes one text into a fresh segmenter per case, so it covers the cutting rules
 * without any earlier state. The later tests keep one segmenter over several pushes, where the
 * position already released decides what may still come out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TtsPhraseSegmenter, type TtsPhraseSegmenterOptions } from './phrase-segmenter.ts';

const stableOnly = { emitProvisionalOpening: false };
/**
 * Without threshold cuts, a text that has no boundary stays held however long it grows.
 */
const noCuts = { ...stableOnly, emitThresholdCuts: false };
const confirmed = { ...noCuts, emitConfirmedPhrases: true };

/**
 * The push is not final, so an unfinished rest such as "Ayo" is held and not listed. Threshold
 * cuts fall after eight words, or after nine when the eighth is a negation, as in "seven Not
 * eight". With fewer words they need 42 characters: the space at 27 is used because it lies beyond
 * 60 percent of 42, which is 25, while 45 signs without a space are cut at 42.
 */
const cases: [text: string, options: TtsPhraseSegmenterOptions, released: string[]][] = [
  ['It costs 1,000 yuan, and 3.5 kilos.', stableOnly, ['It costs 1,000 yuan,', 'and 3.5 kilos.']],
  ['The price for you is 1,', stableOnly, []],
  ['Cuma Rp. 99.000 hari ini. Ayo', stableOnly, ['Cuma Rp. 99.000 hari ini.']],
  ['Only 99 Rs. Order now', stableOnly, ['Only 99 Rs.']],
  ['We go live at 8 p.', stableOnly, []],
  ['Empezamos a las 8 p. m. y hay regalos. Ven', stableOnly, ['Empezamos a las 8 p. m. y hay regalos.']],
  ['Cảm ơn mọi người ạ.', stableOnly, ['Cảm ơn mọi người ạ.']],
  ['Mr. Li got his Dr. Martens in St. Louis. Come', stableOnly, ['Mr. Li got his Dr. Martens in St. Louis.']],
  ['Das passt z. B. zu Größe L. Ich mag es', stableOnly, ['Das passt z. B. zu Größe L.']],
  ['Yes, it fits; hurry！好', stableOnly, ['Yes, it fits;', 'hurry！']],
  ['Welcome to our live room, all', { ...stableOnly, emitWeakBoundaries: false }, []],
  ['We do not ship this item to any country outside the region', stableOnly, ['We do not ship this item to any']],
  ['one two three four five six seven Not eight nine', stableOnly, ['one two three four five six seven Not eight']],
  ['extraordinarily comfortable hypoallergenic-material', stableOnly, ['extraordinarily comfortable']],
  ['好'.repeat(45), stableOnly, ['好'.repeat(42)]],
  ['好'.repeat(45), noCuts, []],
  ['If you like this jacket', confirmed, ['If you like this jacket']],
  ['Order today if you like it', confirmed, []],
  ['This jacket doesn’t shrink', confirmed, []],
  ['This jacket costs twenty', confirmed, []],
  ['This jacket comes with', confirmed, []],
  [
    'this soft jacket keeps you warm all day',
    { ...noCuts, emitConfirmedOpening: true },
    ['this soft jacket keeps you warm all day'],
  ],
];
for (const [text, options, released] of cases) {
  test(`releases ${released.length} of "${text}" with ${JSON.stringify(options)}`, () => {
    assert.deepEqual(new TtsPhraseSegmenter(options).push(text), released);
  });
}

// "This jacket:" is held with its 2 words and 12 characters, below the weak limits of 4 and 18,
// and so comes out together with the price. The final push releases the short Chinese rest.
test('a text that grows letter by letter is released whole, each word once', () => {
  const text = 'Welcome to our room today, everyone.  This jacket: 1,299 yuan! 这件很暖和，快来买';
  const segmenter = new TtsPhraseSegmenter(stableOnly);
  const phrases = Array.from(text, (_, index) => segmenter.push(text.slice(0, index + 1))).flat();
  assert.deepEqual(phrases, ['Welcome to our room today,', 'everyone.', 'This jacket: 1,299 yuan!']);
  assert.deepEqual(segmenter.push(text, text, true), ['这件很暖和，快来买']);
  // The text is shorter than the position already released, so nothing comes out until reset sets
  // that position back to 0.
  assert.deepEqual(segmenter.push('Hello.'), []);
  segmenter.reset();
  assert.deepEqual(segmenter.push('Hello.'), ['Hello.']);
});

test('an opening taken from live text is not spoken again when it is confirmed, and comes once a turn', () => {
  const segmenter = new TtsPhraseSegmenter();
  assert.deepEqual(segmenter.push('', 'Hi, all'), []);
  // The weak boundary suffices here, with 2 words and 15 characters; "Hi," has one word and was
  // held.
  assert.deepEqual(segmenter.push('', 'Hello everyone, welcome to the show'), ['Hello everyone,']);
  // The confirmed text has now passed position 15, where the opening ended, so cutting goes on
  // from there.
  assert.deepEqual(segmenter.push('Hello everyone, welcome', 'Hello everyone, welcome back!'), []);
  // A new turn allows another opening but keeps the released position, so the greeting is not
  // repeated.
  segmenter.beginTurn();
  assert.deepEqual(segmenter.push('Hello everyone, welcome', 'Hello everyone, welcome back!'), ['welcome back!']);
});

// The final "Really?! 😊" is cut into "Really?", "!" and " 😊", and the silent pieces are then
// joined to the first.
test('signs that give no sound stay with the phrase before them, and are never a phrase', () => {
  const phrasesOf = (text: string) => new TtsPhraseSegmenter(stableOnly).push(text, text, true);
  assert.deepEqual(phrasesOf('Really?! 😊'), ['Really?! 😊']);
  for (const silent of ['♪', '😊', '……', '$!']) assert.deepEqual(phrasesOf(silent), []);
});
