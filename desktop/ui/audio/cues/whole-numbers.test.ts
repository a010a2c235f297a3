/*
 * Sends sample sentences down five roads that cut text and checks that each number stays whole in
 * some piece and that nothing but whitespace is lost. A road yields one list of pieces for each
 * setting or manner of arrival, and the nested loops make a test of each pair of sentence and
 * road. The last test holds the opposite case: a list of separate sizes may be cut.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SELLERS_NUMBERS } from '../../../src/shared/testing/sellers-numbers.ts';
import { collapseWhitespace } from '../../../src/shared/text.ts';
import { TtsPhraseSegmenter, type TtsPhraseSegmenterOptions } from '../speech-core/phrase-segmenter.ts';
import { alignSourceToCues, planSynchronizedCues, SynchronizedSubtitlePlanningError } from './cue-planner.ts';

const stableOnly = { emitProvisionalOpening: false };
const clauses = { ...stableOnly, emitThresholdCuts: false, minWeakBoundaryWords: 1, minWeakBoundaryChars: 1 };

/** Every way in which a sentence may arrive: at once, in two pieces, and letter by letter. */
function* arrivals(sentence: string, options: TtsPhraseSegmenterOptions): Generator<string[]> {
  // For a sentence of three letters these are the prefixes of length 0, 1 and 2; the whole
  // sentence comes with the closing push.
  const prefixes = Array.from(sentence, (_, index) => sentence.slice(0, index));
  // A lone prefix gives an arrival in two pieces, the one of length 0 an arrival at once, and the
  // full list an arrival letter by letter.
  for (const seen of [...prefixes.map((prefix) => [prefix]), prefixes]) {
    const segmenter = new TtsPhraseSegmenter(options);
    const early = seen.flatMap((text) => segmenter.push(text));
    yield [...early, ...segmenter.push(sentence, sentence, true)];
  }
}

function* shortPhrases(sentence: string): Generator<string[]> {
  for (let maxWords = 1; maxWords <= 8; maxWords++) {
    const segmenter = new TtsPhraseSegmenter({ ...stableOnly, maxWords, maxChars: 12 });
    yield [...segmenter.push(sentence), ...segmenter.push(sentence, sentence, true)];
  }
}

function* cuePlans(sentence: string): Generator<string[]> {
  for (let fontSize = 18; fontSize <= 72; fontSize += 2)
    try {
      // A size for which planning fails yields no list, and the loop goes on with the next size.
      yield planSynchronizedCues(sentence, '', { fontSize }).map(({ translatedText }) => translatedText);
    } catch (error) {
      // Then the sentence is one cue.
      assert.ok(error instanceof SynchronizedSubtitlePlanningError);
    }
}

function* sharedSources(sentence: string): Generator<string[]> {
  for (let cues = 2; cues <= 12; cues++)
    yield alignSourceToCues(
      sentence,
      Array.from({ length: cues }, () => 1),
    );
}

const roads: Record<string, (sentence: string) => Iterable<string[]>> = {
  'in clauses': (sentence) => arrivals(sentence, clauses),
  'in whole sentences': (sentence) => arrivals(sentence, { ...clauses, emitWeakBoundaries: false }),
  'in short phrases': shortPhrases,
  'in cues': cuePlans,
  'as a source': sharedSources,
};
for (const [language, sentence, ...numbers] of SELLERS_NUMBERS)
  for (const [road, cut] of Object.entries(roads))
    test(`${language} ${road} keeps ${numbers.join(' and ')} whole`, () => {
      for (const pieces of cut(sentence)) {
        // Only plain spaces are stripped from the pieces but all whitespace from the sentence, so
        // a line break left in a piece fails here.
        assert.equal(pieces.join('').replaceAll(' ', ''), sentence.replaceAll(/\s/g, ''), 'nothing is lost');
        for (const number of numbers)
          assert.ok(
            pieces.some((piece) => collapseWhitespace(piece).includes(number)),
            `${number} in ${pieces.join(' | ')}`,
          );
      }
    });

test('a list of sizes is no long number, and may be cut between them', () => {
  const sizes = 'Sizes 110 120 130 140 150 160 170';
  const cues = planSynchronizedCues(sizes, '', { fontSize: 60 }).map(({ translatedText }) => translatedText);
  // Without this check an uncut list would satisfy the comparison below.
  assert.ok(cues.length > 1);
  assert.equal(cues.join(' '), sizes);
});
