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

/*! The QR encoder that is bundled with this file is uqr.

MIT License

Copyright (c) Project Nayuki
Copyright (c) 2023 Anthony Fu <https://github.com/antfu>

Permission is hereby granted, free of charge, to any person obtaining a copy
of this software and associated documentation files (the "Software"), to deal
in the Software without restriction, including without limitation the rights
to use, copy, modify, merge, publish, distribute, sublicense, and/or sell
copies of the Software, and to permit persons to whom the Software is
furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all
copies or substantial portions of the Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR
IMPLIED, INCLUDING BUT NOT LIMITED TO THE WARRANTIES OF MERCHANTABILITY,
FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE
AUTHORS OR COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER
LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR OTHERWISE, ARISING FROM,
OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE
SOFTWARE.
*/
