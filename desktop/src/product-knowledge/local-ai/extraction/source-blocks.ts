// From a document's blocks to the batches that the model reads: checked, without repeats, and small enough.
import { list, optional, readOrRefuse, record, where } from '../../../shared/readers.ts';
import { piecesOf } from '../../../shared/text.ts';
import { failure } from '../failures.ts';
import { validOrBlank, validString } from '../valid-string.ts';

/**
 * The same number limits one block's text and, in snapshotBlocks, the sum of all the texts.
 */
const MAX_BLOCK_CHARS = 120_000;
const MAX_BLOCKS = 1000;
export const MAX_ID_CHARS = 160;
const PART_CHARS = 4000;
const BATCH = { chars: 4200, parts: 16 } as const;

export interface SourceBlock {
  readonly id: string;
  readonly text: string;
  readonly label: string;
}

/** No id occurs twice in it. */
export type Batch = readonly SourceBlock[];

const sourceBlock = record<SourceBlock>({
  id: validString(MAX_ID_CHARS),
  text: validString(MAX_BLOCK_CHARS),
  label: optional(validOrBlank(300), ''),
});
/**
 * Ids must be unique because hasRoom compares them to tell the parts of one block from those of
 * another.
 */
const sourceBlocks = where(
  list(sourceBlock, MAX_BLOCKS),
  (blocks) => new Set(blocks.map(({ id }) => id)).size === blocks.length,
);

const textLength = (blocks: readonly SourceBlock[]) => blocks.reduce((sum, { text }) => sum + text.length, 0);

/**
 * Anything malformed gives INPUT_INVALID, while well-formed blocks that are too long together give
 * INPUT_TOO_LARGE: two texts of 70,000 characters pass the reader one by one, but their sum of
 * 140,000 does not.
 */
export function snapshotBlocks(blocks: unknown): SourceBlock[] {
  const copies = readOrRefuse(sourceBlocks, blocks, () => failure('INPUT_INVALID'));
  if (textLength(copies) > MAX_BLOCK_CHARS) throw failure('INPUT_TOO_LARGE');
  return copies;
}

/** A PDF page is often read twice, as text and as a picture, with different blanks between its Chinese words. */
function comparisonKey(text: string): string {
  const oneLine = text.trim().replace(/\r\n?|\n/g, ' ');
  // A blank goes when a Chinese character follows it and a Chinese character or a digit precedes
  // it: "500 毫升" becomes "500毫升", while "保温杯 500" keeps its blank.
  return oneLine.replace(/(?<=[\p{Script=Han}0-9])[ \t\u3000]+(?=\p{Script=Han})/gu, '');
}

export function deduplicateModelBlocks(blocks: readonly SourceBlock[]): SourceBlock[] {
  return [...Map.groupBy(blocks, ({ text }) => comparisonKey(text)).values()].flatMap((same) => same.slice(0, 1));
}

function hasRoom(batch: Batch, part: SourceBlock): boolean {
  return (
    batch.length < BATCH.parts &&
    textLength(batch) + part.text.length <= BATCH.chars &&
    batch.every(({ id }) => id !== part.id)
  );
}

/**
 * Parts stay in document order because only the last batch is tried. Parts of 3000, 1500 and 1000
 * characters give [3000] and [1500, 1000], although the third would still fit into the first
 * batch. Two parts of one block carry the same id, so they land in different batches.
 */
export function batchesFor(blocks: readonly SourceBlock[]): Batch[] {
  const batches: SourceBlock[][] = [];
  for (const part of blocks.flatMap((block) => piecesOf(block.text, PART_CHARS).map((text) => ({ ...block, text })))) {
    const last = batches.at(-1);
    if (last && hasRoom(last, part)) last.push(part);
    else batches.push([part]);
  }
  return batches;
}
