// Which documents the reader takes, and how large they may be.

const MIB = 1024 * 1024;

export const IMAGE_EXTENSIONS: readonly string[] = ['png', 'jpg', 'jpeg', 'webp', 'bmp', 'tif', 'tiff'];
export const DOCUMENT_EXTENSIONS: readonly string[] = ['pdf', 'doc', 'docx', 'xls', 'xlsx', ...IMAGE_EXTENSIONS];

export const LIMITS = Object.freeze({
  /** The file, and each picture inside an Office package. */
  bytes: 25 * MIB,
  pages: 40,
  images: 60,
  /** One image, or one rendered page. */
  pixels: 20_000_000,
  /** All images of a document, as PNG. */
  imageBytes: 64 * MIB,
  /** All text of a document, the recognised text included. */
  text: 80_000,
  /** An Office package, unpacked. */
  zipBytes: 100 * MIB,
  /** The used ranges of all sheets. */
  cells: 50_000,
  parseMs: 90_000,
});

export const BLOCK_CHARS = 1800;

/** A PDF page with less text may show more than it says. */
export const MIN_PAGE_CHARS = 20;

/** An image is shrunk to fit into this before it is recognised. */
export const OCR_IMAGE = Object.freeze({ width: 2800, height: 4000 });
