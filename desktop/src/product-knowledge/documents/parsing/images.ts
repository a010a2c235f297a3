// Turns any accepted image into what the OCR program gets: an upright PNG on white, of bounded size.
import sharp from 'sharp';
import { DOCUMENT_REFUSALS } from '../../../shared/product-knowledge/document-refusals.ts';
import { LIMITS, OCR_IMAGE } from '../limits.ts';
import { Refusal } from './refusal.ts';

// An SVG can name other files, whatever its own file is called.
sharp.block({ operation: ['VipsForeignLoadSvg'] });
// No image is decoded twice, and the cache would count against the process's memory limit.
sharp.cache(false);

const isBmp = (image: Buffer) => image.length >= 26 && image.toString('latin1', 0, 2) === 'BM';
const withinPixelLimit = (width: number, height: number) => width > 0 && height > 0 && width * height <= LIMITS.pixels;

function declaredBmpSize(bmp: Buffer) {
  const headerSize = bmp.readUInt32LE(14);
  if (headerSize === 12) return { width: bmp.readUInt16LE(18), height: bmp.readUInt16LE(20) };
  if (headerSize < 40 || bmp.length < 54) throw new Refusal(DOCUMENT_REFUSALS.bmpHeader);
  // A negative height means that the rows are stored from the top.
  return { width: bmp.readInt32LE(18), height: Math.abs(bmp.readInt32LE(22)) };
}

/** `sharp` reads no BMP. */
async function bmpAsPng(bmp: Buffer): Promise<Buffer> {
  const { width, height } = declaredBmpSize(bmp);
  if (!withinPixelLimit(width, height)) throw new Refusal(DOCUMENT_REFUSALS.bmpPixels);
  const { createCanvas, loadImage } = await import('@napi-rs/canvas');
  const decoded = await loadImage(bmp);
  if (decoded.width !== width || decoded.height !== height) throw new Refusal(DOCUMENT_REFUSALS.bmpSizeMismatch);
  const canvas = createCanvas(width, height);
  canvas.getContext('2d').drawImage(decoded, 0, 0);
  return canvas.encode('png');
}

export async function normalizeImage(image: Buffer): Promise<Buffer> {
  const input = isBmp(image) ? await bmpAsPng(image) : image;
  // This reads only the header. With the limit set, a large photo would fail before it could be told to shrink.
  const { pages = 1, width, height } = await sharp(input, { limitInputPixels: false }).metadata();
  if (pages > 1) throw new Refusal(DOCUMENT_REFUSALS.imagePages);
  if (!withinPixelLimit(width, height)) throw new Refusal(DOCUMENT_REFUSALS.imagePixels);
  return sharp(input, { limitInputPixels: LIMITS.pixels, failOn: 'warning' })
    .autoOrient()
    .flatten({ background: 'white' })
    .resize({ ...OCR_IMAGE, fit: 'inside', withoutEnlargement: true })
    .png()
    .toBuffer();
}
