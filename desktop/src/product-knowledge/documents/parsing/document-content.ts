// Collects what the parser finds in one document, within the limits.
import { DOCUMENT_REFUSALS } from '../../../shared/product-knowledge/document-refusals.ts';
import type { DocumentWarning, EvidenceBlock } from '../../../shared/product-knowledge/product-documents.ts';
import { piecesOf } from '../../../shared/text.ts';
import { BLOCK_CHARS, LIMITS } from '../limits.ts';
import type { DocumentImage, ParsedDocument } from '../reader-messages.ts';
import { normalizeImage } from './images.ts';
import { Refusal } from './refusal.ts';

/**
 * Offsets follow from the piece's index, so they hold only if `piecesOf` cuts after each
 * BLOCK_CHARS characters. A cut right beside a line break leaves whole lines on both sides, and
 * neither flag is set for it.
 */
function sliceOf(text: string, piece: number): EvidenceBlock['textSlice'] {
  const start = piece * BLOCK_CHARS;
  const end = start + BLOCK_CHARS;
  return { startsMidLine: start > 0 && text[start - 1] !== '\n', endsMidLine: end < text.length && text[end] !== '\n' };
}

/** Leaves the tabs of the first and the last line: they belong to empty cells, without which a row would not fit its header. */
function withoutBlankEnds(text: string): string {
  // For "\n\t\tA\tB\t\n" the trimmed text is "A\tB". Two tabs come back in front and one behind,
  // while blank lines and spaces at the ends are dropped.
  const trimmed = text.trim();
  const start = text.indexOf(trimmed);
  const tabsOf = (blank = '') => blank.replace(/[^\t]/g, '');
  const before = tabsOf(text.slice(0, start).split('\n').at(-1));
  const after = tabsOf(text.slice(start + trimmed.length).split('\n', 1)[0]);
  // Text of nothing but blanks gives an empty string, even if it had tabs.
  return trimmed && before + trimmed + after;
}

/** Lists that were copied from slides or a shop system hold some. The local model takes none. */
const CONTROL_CHARACTERS = /[\x01-\x08\x0b\x0c\x0e-\x1f\x7f]+/g; // oxlint-disable-line no-control-regex

export class DocumentContent {
  readonly #blocks: EvidenceBlock[] = [];
  readonly #images: DocumentImage[] = [];
  readonly #warnings: DocumentWarning[] = [];
  #textLength = 0;
  #imageBytes = 0;

  addText(label: string, value: string, metadata?: Pick<EvidenceBlock, 'table'>): void {
    // Zero characters vanish without a gap, while a run of other control characters becomes one
    // space. This comes before trimming, so that such spaces at the ends go too.
    const whole = withoutBlankEnds(value.replaceAll('\0', '').replace(CONTROL_CHARACTERS, ' '));
    this.#textLength += whole.length;
    // The total runs over the whole document and is checked before any piece of this text is
    // stored.
    if (this.#textLength > LIMITS.text) throw new Refusal(DOCUMENT_REFUSALS.tooMuchText);
    const pieces = piecesOf(whole, BLOCK_CHARS);
    for (const [piece, text] of pieces.entries()) {
      // A single piece gives `false`, which spreads to nothing, so its label stays as it was.
      const cut = pieces.length > 1 && { label: `${label}（片段 ${piece + 1}）`, textSlice: sliceOf(whole, piece) };
      this.#blocks.push({ id: `s${this.#blocks.length + 1}`, label, text, ...cut, ...metadata });
    }
  }

  /**
   * Await each call before the next: the limits are compared with what is already stored, and the
   * image is stored only after the conversion.
   */
  async addImage(label: string, image: Buffer, dispensable?: DocumentImage['dispensable']): Promise<void> {
    if (this.#images.length >= LIMITS.images) throw new Refusal(DOCUMENT_REFUSALS.imageCount);
    const bytes = await normalizeImage(image);
    // What counts is the size of the converted PNG, not that of the original.
    if (this.#imageBytes + bytes.length > LIMITS.imageBytes) throw new Refusal(DOCUMENT_REFUSALS.imageBytes);
    this.#imageBytes += bytes.length;
    this.#images.push({ label, bytes, ...(dispensable && { dispensable }) });
  }

  warn(code: string, message: string): void {
    this.#warnings.push({ code, message });
  }

  result(): ParsedDocument {
    return { blocks: this.#blocks, images: this.#images, warnings: this.#warnings };
  }
}
