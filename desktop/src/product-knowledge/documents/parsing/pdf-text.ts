// Joins the pieces of text that the PDF library finds on a page.
import type { TextItem, TextMarkedContent } from 'pdfjs-dist/types/src/display/api.js';

/** Many fonts draw two characters alike, and browsers then save the radical or the rare one: "⻓" for "长", "㬵" for "胶". */
const RADICALS = '㬵⼾⺒⺓⺠⺩⻁⻄⻅⻆⻉⻋⻓⻔⻘⻙⻚⻛⻜⻝⻢⻣⻤⻥⻦⻧⻨⻩⻬⻮⻰⻳';
const CHARACTERS = '胶户巳幺民王虎西见角贝车长门青韦页风飞食马骨鬼鱼鸟卤麦黄齐齿龙龟';
const LOOKALIKE = /[㬵\u2e80-\u2fdf\uf900-\ufaff]/g;

const asTyped = (text: string) =>
  text.replace(LOOKALIKE, (each) => CHARACTERS[RADICALS.indexOf(each)] ?? each.normalize('NFKC'));

/** In points. A note's number stands higher. */
const SAME_LINE = 1;

/** The library gives each gap a piece of its own, so what follows on the line without one belongs to the same word. */
function separator({ str, width, transform: [, , , , x, y], hasEOL }: TextItem, next: TextItem | undefined): string {
  if (hasEOL) return '\n';
  if (!next) return '';
  const [, , , , nextX, nextY] = next.transform;
  // Text with a shadow stands there twice, almost in the same place.
  const continues = nextX > x + width / 2 && Math.abs(nextY - y) < SAME_LINE;
  // Two numbers that touch are two, such as a struck price and the new one.
  return continues && !(/\d$/.test(str) && /^\d/.test(next.str)) ? '' : ' ';
}

export function textOfItems(items: readonly (TextItem | TextMarkedContent)[]): string {
  const pieces = items.filter((item) => 'str' in item);
  return asTyped(pieces.map((piece, index) => piece.str + separator(piece, pieces[index + 1])).join(''));
}

/**
 * A font without a character map gives the numbers of its shapes in place of characters. Those of digits are control
 * characters. Where there is only one, it is the blank, which some maps leave out.
 */
export function isGarbled(text: string): boolean {
  const controls = text.match(/[\x01-\x08\x0b\x0c\x0e-\x1f]/g) ?? []; // oxlint-disable-line no-control-regex
  return new Set(controls).size > 2 && controls.length > text.length / 20;
}
