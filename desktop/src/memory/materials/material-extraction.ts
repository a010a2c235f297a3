// Finds the term pairs that a document states in one row or one line. Nothing is guessed from neighbouring text.
import type { MaterialTerm } from '../../shared/memory/translation-materials.ts';
import type { EvidenceBlock, OcrLine, ProductDocument } from '../../shared/product-knowledge/product-documents.ts';
import { checkedTargetLanguage, headerLanguage } from './header-languages.ts';
import { checkedPair, requireWithinLimits, resolveConflicts } from './material-pairs.ts';

const MIN_OCR_CONFIDENCE = 0.95;
const SPREADSHEET_FORMATS = ['xls', 'xlsx'];
const FIELD = /^([^:：]{1,40})[:：]\s*(.+)$/;

/** One physical record of the document. */
interface Row {
  readonly headers: readonly string[];
  readonly cells: readonly string[];
  readonly excerpt: string;
}

/** A line that consists only of fields, such as "中文：保温杯；English: thermos", is a row; any other line is none. */
function fieldRows(line: string): Row[] {
  const parts = line.split(/[;；|\t]/).flatMap((part) => part.trim() || []);
  const fields = parts.map((part) => FIELD.exec(part)).filter((field) => field !== null);
  if (parts.length < 2 || fields.length < parts.length) return [];
  return [{ headers: fields.map((field) => field[1]!), cells: fields.map((field) => field[2]!), excerpt: line }];
}

function* textRows({ text, textSlice }: EvidenceBlock, targetLanguage: string): Generator<Row> {
  // Half a line could state half a name.
  const lines = text
    .split(/\r\n|\r|\n/)
    .slice(textSlice?.startsMidLine ? 1 : 0, textSlice?.endsMidLine ? -1 : undefined);
  let headers: readonly string[] = [];
  for (const line of lines) {
    const cells = line.split('\t');
    const languages = cells.map(headerLanguage);
    if (languages.includes('zh') && languages.includes(targetLanguage)) {
      headers = cells;
      continue;
    }
    if (line.trim() && cells.length === headers.length)
      yield { headers, cells, excerpt: `${headers.join('\t')}\n${line}` };
    else headers = [];
    yield* fieldRows(line);
  }
}

function isReliable({ text, confidence, box }: OcrLine): boolean {
  const hasCorners = box.length === 4 && box.every((point) => point.length === 2 && point.every(Number.isFinite));
  return confidence >= MIN_OCR_CONFIDENCE && hasCorners && !/[\r\n]/.test(text);
}

/** Returns undefined unless exactly one column has that language. */
function onlyColumn({ headers }: Row, language: string): number | undefined {
  const columns = headers.flatMap((header, index) => (headerLanguage(header) === language ? [index] : []));
  return columns.length === 1 ? columns[0] : undefined;
}

export function extractDocument(document: ProductDocument, targetLanguage: string) {
  const notices = new Set(document.warnings.flatMap(({ message }) => message.slice(0, 300) || []));

  function* rowsOf(block: EvidenceBlock): Generator<Row> {
    if (block.table) {
      const { isHeader, headers, cells } = block.table;
      if (!isHeader) yield { headers, cells, excerpt: JSON.stringify({ headers, cells }) };
    } else if (block.ocr) {
      for (const line of block.ocr.lines) {
        if (isReliable(line)) yield* fieldRows(line.text);
        else notices.add('已跳过置信不足或无法确认同一行对应关系的图片文字。');
      }
    } else if (!SPREADSHEET_FORMATS.includes(document.format)) {
      yield* textRows(block, targetLanguage);
    }
  }

  function* termsOf(block: EvidenceBlock): Generator<MaterialTerm> {
    const sourceId = `material:${document.fileHash}:${block.id}`;
    const sourceLabel = `${document.filename || '资料'} · ${block.label || block.id}`.slice(0, 300);
    for (const row of rowsOf(block)) {
      const source = onlyColumn(row, 'zh');
      const target = onlyColumn(row, targetLanguage);
      if (source === undefined || target === undefined) continue;
      const pair = checkedPair(row.cells[source], row.cells[target]);
      if (pair) yield { ...pair, targetLanguage, sourceId, sourceLabel, sourceTextExcerpt: row.excerpt.slice(0, 400) };
      else notices.add('已跳过空值、过长、跨行或中外文相同的记录。');
    }
  }

  const blocks = document.evidence.filter(({ id, text }) => id && text);
  const { usable: entries, conflicts } = resolveConflicts(blocks.flatMap((block) => [...termsOf(block)]));
  if (conflicts.size > 0) notices.add(`已排除 ${conflicts.size} 个同一原词存在不同译法的冲突。`);
  if (entries.length === 0) notices.add('未找到与当前目标语言明确对应的中外文词对；不会自动生成译法。');
  requireWithinLimits(entries);
  return { entries, conflicts: [...conflicts], notices: [...notices] };
}

export function extractMaterialTerms(document: ProductDocument, targetLanguage: string) {
  const { entries, notices } = extractDocument(document, checkedTargetLanguage(targetLanguage));
  return { entries, notices };
}
