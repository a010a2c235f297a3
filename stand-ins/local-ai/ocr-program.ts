// Plays the OCR program: one JSON line with an image comes in, and one line of ASCII with its text goes out.
import { existsSync, mkdtempDisposableSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { pathToFileURL } from 'node:url';
import { begin, type LocalAiScript } from './script.ts';

/**
 * Reads the `--det=file` form: the 3 covers both dashes and the equals sign, so for `det` the
 * value starts at index 6.
 */
const argument = (name: string) =>
  process.argv.find((found) => found.startsWith(`--${name}=`))?.slice(name.length + 3) ?? '';

const asAscii = (text: string) =>
  text.replace(/[\x7f-\uffff]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);

/**
 * The package is looked up from the given folder, not from this one. `import` needs a file URL, as
 * a Windows path would be read as one with an odd scheme.
 */
async function reallyRead(image: Buffer, packageFolder: string) {
  const entry = createRequire(join(packageFolder, 'package.json')).resolve('@gutenye/ocr-node');
  const { default: Ocr } = await import(pathToFileURL(entry).href);
  // The folder is removed when the function ends, also by an error; the detection is therefore
  // awaited inside it.
  using folder = mkdtempDisposableSync(join(tmpdir(), 'stand-in-ocr-'));
  const path = join(folder.path, 'image.png');
  writeFileSync(path, image);
  const found: { text: string; mean: number; box: number[][] }[] = await (await Ocr.create()).detect(path);
  return found.map(({ text, mean, box }) => ({ text, score: mean, box }));
}

/**
 * Rows lie 40 apart and are 30 high, so row 2 spans 80 to 110 and no two boxes touch. Corners run
 * clockwise from the top left.
 */
function scripted(text: string, row: number) {
  const [top, bottom] = [row * 40, row * 40 + 30];
  return {
    text,
    score: 0.98,
    box: [
      [0, top],
      [400, top],
      [400, bottom],
      [0, bottom],
    ],
  };
}

async function replyTo(request: string, { lines = [], realOcrFolder }: LocalAiScript) {
  const image = Buffer.from(JSON.parse(request).image_base64, 'base64');
  // Bytes 1 to 3 of a PNG spell its name. This is the only look at the image when the lines come
  // from the script.
  if (image.toString('latin1', 1, 4) !== 'PNG') return { code: 301, data: 'The image could not be decoded.' };
  const data = realOcrFolder ? await reallyRead(image, realOcrFolder) : lines.map(scripted);
  return data.length > 0 ? { code: 100, data } : { code: 101, data: 'No text found in image.' };
}

export async function run(runtimeDir: string): Promise<void> {
  const script = begin(runtimeDir);
  // The '?' stands in for a missing argument: joining an empty name would give the models folder
  // itself, which exists and would pass.
  if (!['det', 'cls', 'rec', 'keys'].every((model) => existsSync(join(argument('models'), argument(model) || '?'))))
    process.exit(2);
  console.log('A stand-in for the OCR program\r\nOCR init completed.\r');
  // The next line is taken up only after the reply to this one, so replies keep the order of the
  // requests. The 'exit' fault strikes here, after a start that looked sound.
  for await (const request of createInterface({ input: process.stdin })) {
    if (script.fault === 'exit') process.exit(1);
    if (script.fault === 'flood') console.log('.'.repeat(2_000_000));
    // An `ocrReply` goes out unescaped and leaves the request unread. Under 'silence' and 'flood'
    // no reply follows.
    if (!script.fault) console.log(script.ocrReply ?? asAscii(JSON.stringify(await replyTo(request, script))));
  }
}
