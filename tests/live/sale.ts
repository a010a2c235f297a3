// What the audience and the seller get from a live session in the real application, for tests to wait for and compare.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { until } from '../../desktop/src/base/testing/until.ts';
import { saleScript, type Sentence } from '../../stand-ins/speech/script.ts';
import { soundingMs } from '../audio/voices/sound-measures.ts';
import { watchTexts, type ReadySeller } from '../harness/ready-seller.ts';
import type { Recording } from '../harness/virtual-audio.ts';

export const SALE = saleScript().sentences;

/** Waits until the cable has carried nearly as much sound as the sentence has. */
export function heard(cable: Recording, { sound }: Pick<Sentence, 'sound'>): Promise<boolean> {
  return until(() => soundingMs(cable.sound()) > 0.7 * soundingMs(sound));
}

/** Speaks a sentence, and waits until the overlay on the screen has shown the end of the answer. */
export async function sayAndRead(seller: ReadySeller, { translation }: Sentence): Promise<void> {
  const { screen } = seller.desktop;
  const subtitles = await watchTexts(await seller.page('overlay'), '#overlay-translation');
  const lastWord = translation.split(' ').at(-1)!;
  await seller.say(0);
  await until(async () => (await subtitles()).some((subtitle) => subtitle.endsWith(lastWord)));
  assert.equal((await screen.window('overlay'))?.minimized, false);
  const pictures = process.env.TINGFAN_PICTURES;
  if (pictures) await screen.screenshot(join(pictures, `live-${lastWord.replace(/\W/g, '')}.png`));
}

/** The same, and the cable must carry the answer's voice. */
export async function sayAndHear(seller: ReadySeller, answer: Sentence): Promise<void> {
  const cable = await seller.audio.recordCable();
  await sayAndRead(seller, answer);
  await heard(cable, answer);
  await cable.stop();
}

/** Waits for the last of the sentences; the list must then hold exactly these, each with its source. */
export async function listed({ main, shows }: ReadySeller, sentences: readonly Sentence[]): Promise<void> {
  await shows('#translation-history-list', sentences.at(-1)!.translation);
  const rows = await main.locator('#translation-history-list .sentence-row').allTextContents();
  assert.deepEqual(
    rows.toReversed(),
    sentences.map(({ source, translation }) => source + translation),
  );
}

/** Waits until the sound server sees no one recording: the microphone's light is off. */
export function microphoneReleased({ desktop }: ReadySeller): Promise<boolean> {
  const recorders = () => execFileSync('pactl', ['list', 'source-outputs'], { env: desktop.environment }).toString();
  return until(() => !/chrom/i.test(recorders()));
}
