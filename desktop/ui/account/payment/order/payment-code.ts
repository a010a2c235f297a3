// Draws a payment's QR code.
import { encode } from 'uqr';

export interface QrOptions {
  /** In pixels. */
  readonly width: number;
  /** In modules. */
  readonly margin: number;
  readonly level: 'L' | 'M' | 'Q' | 'H';
}

/** More than the screen needs, so that the picture stays sharp at any zoom. */
const PIXELS_PER_MODULE = 16;

/** Black on white in both palettes: not every phone reads an inverted code. */
export function drawPaymentCode(image: HTMLImageElement, content: string, { width, margin, level }: QrOptions): void {
  const { size, data } = encode(content, { ecc: level, border: margin });
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = size * PIXELS_PER_MODULE;
  const pen = canvas.getContext('2d')!;
  pen.scale(PIXELS_PER_MODULE, PIXELS_PER_MODULE);
  for (const [y, row] of data.entries())
    for (const [x, dark] of row.entries()) {
      pen.fillStyle = dark ? 'black' : 'white';
      pen.fillRect(x, y, 1, 1);
    }
  Object.assign(image, { width, height: width, src: canvas.toDataURL() });
}
