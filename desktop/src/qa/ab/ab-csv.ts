// The A/B observation's CSV file. Unlike in the product file, only a line feed ends a row, and a row of blanks is dropped.

export const FREEZE_FIELDS = ['hostId', 'productSetId', 'offerId', 'market', 'targetLanguage'] as const;
/**
 * `uniqueViewers` is the divisor of the rates and must be at least 1; the others may be 0.
 */
export const COUNT_FIELDS = [
  'uniqueViewers',
  'totalWatchSeconds',
  'interactions',
  'productClicks',
  'orders',
  'complaints',
  'seriousErrors',
] as const;
/**
 * The columns that a file must have. Their order is free, and further ones are allowed.
 */
export const TEMPLATE_COLUMNS = ['sessionId', 'pairId', 'variant', ...FREEZE_FIELDS, ...COUNT_FIELDS] as const;

export type AbRow = Readonly<Record<string, unknown>>;

/** Reads a quoted text whose opening quote stands just before `start`. */
function readQuoted(text: string, start: number) {
  // A doubled quote stands for one quote inside the text, so the search jumps over both. In
  // `a,""b""` followed by a closing quote, the two pairs are skipped and the text becomes `a,"b"`.
  let closing = text.indexOf('"', start);
  while (closing >= 0 && text[closing + 1] === '"') closing = text.indexOf('"', closing + 2);
  if (closing < 0) throw new Error('CSV 引号没有闭合');
  return { quoted: text.slice(start, closing).replaceAll('""', '"'), next: closing + 1 };
}

/** Returns the rows that are not blank. */
export function parseAbCsv(text: string): string[][] {
  const rows: string[][] = [];
  // The `g` flag makes `exec` start at `lastIndex`. Without the `m` flag, `$` matches just at the
  // end of the text, so a match is certain.
  const separator = /[,\n]|$/g;
  let row: string[] = [];
  // Runs once more at `text.length`, so that `a,` gives two fields. After a final line feed this
  // yields a blank row, which is dropped.
  for (let position = 0; position <= text.length;) {
    const { quoted, next } = text[position] === '"' ? readQuoted(text, position + 1) : { quoted: '', next: position };
    separator.lastIndex = next;
    const end = separator.exec(text)!.index;
    // What follows a closing quote is kept as it stands: `"a"b` gives `ab`.
    const field = quoted + text.slice(next, end);
    position = end + 1;
    if (text[end] === ',') {
      row.push(field);
      continue;
    }
    row.push(field.replace(/\r$/, ''));
    if (row.some((cell) => cell.trim())) rows.push(row);
    row = [];
  }
  return rows;
}

export function abCsvObjects(text: string): AbRow[] {
  const [header, ...rows] = parseAbCsv(text.replace(/^\uFEFF/, ''));
  if (!header || rows.length === 0) throw new Error('CSV 必须包含表头和至少一行真实场次数据');
  const names = header.map((name) => name.trim());
  if (new Set(names).size !== names.length) throw new Error('CSV 表头不能重复');
  const missing = TEMPLATE_COLUMNS.find((column) => !names.includes(column));
  if (missing) throw new Error(`CSV 缺少字段 ${missing}`);
  // Blank rows are already gone, so the number counts the kept rows, with the header as 1.
  return rows.map((row, index) => {
    if (row.length !== names.length) throw new Error(`CSV 第 ${index + 2} 行列数与表头不一致`);
    return Object.fromEntries(names.map((name, column) => [name, row[column]]));
  });
}
