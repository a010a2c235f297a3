// Texts that make a careless pattern slow, and random mixtures of the words that the checks look for.

const RUNS = [
  ...['一', '一件', '十 ', '零', '第一', '一点', '1', '0', '1,', '111,', '1.', '1-', '1元', '1倍', '元', 'g '],
  ...['one ', 'one-', 'and ', 'one box ', '1 times ', 'a', 'a.', 'a1', 'a@', '-', ' ', ':', 'ﷺ', '㌀', '\u0316\u0301'],
];
const OPENINGS = ['', '0.', 'model a', 'A款', '价格', 'price', '一件衣', '第一件', 'a b', 'x@', 'one'];

/** Each is an opening and one long run, and ends in a character that completes no pattern. */
export function hostileTexts(length: number): string[] {
  return OPENINGS.flatMap((opening) => RUNS.map((run) => `${opening.padEnd(length - 1, run)}#`));
}

const PIECES = [
  ...Array.from('一两五十百千零万第块元件套装克倍点不有是10 -,.+%@a$。'),
  ...[
    '千克',
    '百分之',
    '价格',
    '111',
    'one ',
    'twenty-',
    'hundred ',
    'and ',
    'point ',
    'piece ',
    'set',
    'boxes',
    '.com',
  ],
  ...[' times', ' percent', "n't", 'model b '],
];

/** The same texts on every run. */
export function randomTexts(count: number): string[] {
  let state = 1;
  const below = (bound: number) => (state = (state * 48_271) % 2_147_483_647) % bound;
  return Array.from({ length: count }, () => {
    const alphabet = Array.from({ length: 6 }, () => PIECES[below(PIECES.length)]);
    return Array.from({ length: 1 + below(12) }, () => alphabet[below(alphabet.length)]).join('');
  });
}
