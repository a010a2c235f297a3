// Finds the term pairs that a document states in one row or one line. Nothing is guessed from neighbouring text.
import type { MaterialTerm } from '../../shared/memory/translation-materials.ts';
import type { EvidenceBlock, OcrLine, ProductDocument } from '../../shared/product-knowledge/product-documents.ts';
import { checkedTargetLanguage, headerLanguage } from './header-languages.ts';
import { checkedPair, requireWithinLimits, resolveConflicts } from './material-pairs.ts';
import { isTranslation, type Texts } from './translation-rules.ts';

const MIN_OCR_CONFIDENCE = 0.95;
const SPREADSHEET_FORMATS = ['xls', 'xlsx'];
const FIELD = /^([^:：]{1,40})[:：]\s*(.+)$/;

/** One physical record of the document. */
interface Row {
  readonly block: EvidenceBlock;
  readonly headers: readonly string[];
  readonly cells: readonly string[];
  readonly excerpt: string;
}

/** A line that consists only of fields, such as "中文：保温杯；English: thermos", is a row; any other line is none. */
function fieldRows(line: string, block: EvidenceBlock): Row[] {
  const parts = line.split(/[;；|\t]/).flatMap((part) => part.trim() || []);
  const fields = parts.map((part) => FIELD.exec(part)).filter((field) => field !== null);
  if (parts.length < 2 || fields.length < parts.length) return [];
  return [{ block, headers: fields.map((field) => field[1]!), cells: fields.map((field) => field[2]!), excerpt: line }];
}

/** Puts the pieces of each text together again that the reader has cut. */
function textsOf(blocks: readonly EvidenceBlock[]): EvidenceBlock[][] {
  const texts: EvidenceBlock[][] = [];
  for (const block of blocks) {
    const previous = texts.at(-1)?.at(-1);
    // Where neither side of a cut is within a line, a blank line lies, which ends a table anyway.
    const continues = previous?.textSlice?.endsMidLine || block.textSlice?.startsMidLine;
    if (previous?.textSlice && block.textSlice && continues) texts.at(-1)!.push(block);
    else texts.push([block]);
  }
  return texts;
}

const LINE_START = /(?<=\n|\r(?!\n))/;

/** Each line with the piece in which it begins. */
function linesOf(pieces: readonly EvidenceBlock[]) {
  const inOrder = [...pieces];
  let unread = 0;
  const lines = pieces
    .map(({ text }) => text)
    .join('')
    .split(LINE_START)
    .map((line) => {
      while (unread >= inOrder[0]!.text.length && inOrder.length > 1) unread -= inOrder.shift()!.text.length;
      unread += line.length;
      return { line: line.replace(/[\r\n]+$/, ''), block: inOrder[0]! };
    });
  // Half a line could state half a name.
  return lines.slice(
    pieces[0]?.textSlice?.startsMidLine ? 1 : 0,
    pieces.at(-1)?.textSlice?.endsMidLine ? -1 : undefined,
  );
}

/** Whichever the foreign one is: the words below "中文 | 越南语" are no Thai ones, although a Thai list stands above. */
function namesLanguages(cells: readonly string[]): boolean {
  const languages = new Set(cells.flatMap((cell) => headerLanguage(cell) ?? []));
  return languages.has('zh') && languages.size > 1;
}

function* textRows(pieces: readonly EvidenceBlock[]): Generator<Row> {
  let headers: readonly string[] = [];
  for (const { line, block } of linesOf(pieces)) {
    const cells = line.split('\t');
    if (namesLanguages(cells)) {
      headers = cells;
      continue;
    }
    if (cells.length !== headers.length) headers = [];
    else if (line.trim()) yield { block, headers, cells, excerpt: `${headers.join('\t')}\n${line}` };
    yield* fieldRows(line, block);
  }
}

function isReliable({ text, confidence, box }: OcrLine): boolean {
  const hasCorners = box.length === 4 && box.every((point) => point.length === 2 && point.every(Number.isFinite));
  return confidence >= MIN_OCR_CONFIDENCE && hasCorners && !/[\r\n]/.test(text);
}

/** "ID" is the code of Indonesian, but mostly names the column of the products' numbers, or of the prices in Indonesia. */
const isNumberInId = (header: string, cell = '') =>
  /\bid\b/i.test(header) && /^([^\s\d]*\d\S*|Rp\.? \d.*)?$/i.test(cell.trim());

/** Returns undefined unless exactly one column has that language. */
function onlyColumn({ headers, cells }: Row, language: string): number | undefined {
  const columns = headers.flatMap((header, index) =>
    headerLanguage(header) === language && !isNumberInId(header, cells[index]) ? [index] : [],
  );
  return columns.length === 1 ? columns[0] : undefined;
}

/** Returns undefined unless each of both languages has one column. */
function textsIn(row: Row, targetLanguage: string): Texts | undefined {
  const source = onlyColumn(row, 'zh');
  const target = onlyColumn(row, targetLanguage);
  return source === undefined || target === undefined ? undefined : [row.cells[source] ?? '', row.cells[target] ?? ''];
}

export function extractDocument(document: ProductDocument, targetLanguage: string) {
  const notices = new Set(document.warnings.flatMap(({ message }) => message.slice(0, 300) || []));
  let wordList = { sheet: '', headers: [] as readonly string[] };

  /** The row that names both languages is a word list's header for sure: the reader can only guess which one is. */
  function* tableRows(block: EvidenceBlock, table: NonNullable<EvidenceBlock['table']>): Generator<Row> {
    const { sheet, isHeader, cells } = table;
    if (sheet !== wordList.sheet) wordList = { sheet, headers: [] };
    const headers = wordList.headers.length > 0 ? wordList.headers : table.headers;
    const row = { block, headers, cells, excerpt: JSON.stringify({ headers, cells }) };
    const texts = textsIn(row, targetLanguage);
    const isPair = !!texts && isTranslation(texts, targetLanguage);
    // What the reader takes for the header, with both of its rows together. The lines above have none.
    const found = isHeader ? table.headers : [];
    // A product may have its languages in further columns.
    const isProduct = isPair && !texts.some(headerLanguage);
    const names = isProduct ? undefined : [cells, found].find(namesLanguages);
    if (names) wordList = { sheet, headers: names };
    // Another table begins, such as one of sizes.
    else if (found.length > 0 && texts?.[1].trim() && !isPair) wordList = { sheet, headers: [] };
    else if (!isHeader || wordList.headers.length > 0) yield row;
  }

  function* rowsOf(pieces: readonly EvidenceBlock[]): Generator<Row> {
    const [block] = pieces;
    if (block?.table) {
      yield* tableRows(block, block.table);
    } else if (block?.ocr) {
      for (const line of block.ocr.lines) {
        if (isReliable(line)) yield* fieldRows(line.text, block);
        else notices.add('已跳过置信不足或无法确认同一行对应关系的图片文字。');
      }
    } else if (!SPREADSHEET_FORMATS.includes(document.format)) {
      yield* textRows(pieces);
    }
  }

  function* termsOf(pieces: readonly EvidenceBlock[]): Generator<MaterialTerm> {
    for (const row of rowsOf(pieces)) {
      const texts = textsIn(row, targetLanguage);
      if (!texts) continue;
      const pair = checkedPair(...texts);
      if (!pair || !isTranslation(texts, targetLanguage)) {
        notices.add(
          pair
            ? '已跳过不像译文的内容，例如价格、尺码或带有中文的文字。'
            : '已跳过空值、过长、跨行或中外文相同的记录。',
        );
        continue;
      }
      yield {
        ...pair,
        targetLanguage,
        sourceId: `material:${document.fileHash}:${row.block.id}`,
        sourceLabel: `${document.filename || '资料'} · ${row.block.label || row.block.id}`.slice(0, 300),
        sourceTextExcerpt: row.excerpt.slice(0, 400),
      };
    }
  }

  const blocks = document.evidence.filter(({ id, text }) => id && text);
  const { usable: entries, conflicts } = resolveConflicts(textsOf(blocks).flatMap((pieces) => [...termsOf(pieces)]));
  if (conflicts.size > 0) notices.add(`已排除 ${conflicts.size} 个同一原词存在不同译法的冲突。`);
  if (entries.length === 0) notices.add('未找到与当前目标语言明确对应的中外文词对；不会自动生成译法。');
  requireWithinLimits(entries);
  return { entries, conflicts: [...conflicts], notices: [...notices] };
}

export function extractMaterialTerms(document: ProductDocument, targetLanguage: string) {
  const { entries, notices } = extractDocument(document, checkedTargetLanguage(targetLanguage));
  return { entries, notices };
}
