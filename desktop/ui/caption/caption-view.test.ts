/*
 * Checks what `captionView` makes of a payload: the states that hold, the font size, and the two
 * texts with the invisible characters that keep a line from ending inside a number or price. The
 * cases are tables, and the last test makes sure that ordinary words stay untouched.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SELLERS_NUMBERS } from '../../src/shared/testing/sellers-numbers.ts';
import { collapseWhitespace } from '../../src/shared/text.ts';
import { captionView } from './caption-view.ts';

/**
 * Font sizes are held between 18 and 72: 10 becomes 18 and 100 becomes 72, while a missing one or
 * NaN gives 34. A source of spaces counts as none, and an unknown position falls back to the
 * bottom.
 */
const payloads = [
  [{}, 'inactive bottom target-only empty', 34],
  [{ evidence: '未运行', source: '等待真实接口输入…' }, 'inactive bottom target-only empty idle', 34],
  [{ evidence: '等待下一句', translation: 'Hi', source: '你好', fontSize: 10 }, 'inactive bottom target-only', 18],
  [{ active: true, translation: 'Hi', source: '  ', fontSize: 100 }, 'bottom target-only', 72],
  [{ active: true, source: '你好', position: 'middle', fontSize: Number.NaN }, 'middle', 34],
  [{ active: true, translation: 'Hi', position: 'top' as 'bottom' }, 'bottom target-only', 34],
] as const;
for (const [payload, classes, fontSize] of payloads)
  test(`${JSON.stringify(payload)} is ${classes}`, () => {
    const view = captionView(payload);
    // The names are joined in the order of the keys in `states`, so the expected strings depend on
    // that order.
    const states = Object.entries(view.states).flatMap(([state, holds]) => (holds ? [state] : []));
    assert.deepEqual([states.join(' '), view.fontSize], [classes, fontSize]);
  });

test('no line ends inside a number', () => {
  for (const [, sentence, ...numbers] of SELLERS_NUMBERS) {
    const { translation } = captionView({ translation: collapseWhitespace(sentence) });
    for (const number of numbers)
      assert.ok(translation.includes(number.replaceAll(' ', '\u00a0')), `${number} in ${translation}`);
  }
});

// In the expected text, ~ stands for a word joiner and _ for a no-break space, as neither could be
// seen here.
for (const [text, drawn] of [
  ['原价一千二百元，3件只要99元', '原价一~千~二~百~元，3~件只要99~元'],
  ['3万5千円です', '3~万~5~千~円です'],
  ['harga Rp 99.000 saja', 'harga Rp_99.000 saja'],
] as const)
  test(`a line ends nowhere inside the price of "${text}"`, () => {
    const { translation, source } = captionView({ active: true, translation: text, source: text });
    for (const line of [translation, source])
      assert.equal(line.replaceAll('\u2060', '~').replaceAll('\u00a0', '_'), drawn);
  });

test('a line may end behind words that end like a currency', () => {
  const translation = 'All orders ship in 48 hours. Four colors, warm and soft.';
  assert.equal(captionView({ translation }).translation, translation);
});
