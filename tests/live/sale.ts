// What the audience and the seller get from a live session in the real application, for tests to wait for and compare.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { globSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { until } from '../../desktop/src/base/testing/until.ts';
import { saleScript, type Sentence } from '../../stand-ins/speech/script.ts';
import { soundingMs } from '../audio/voices/sound-measures.ts';
import type { ReadySeller } from '../harness/ready-seller.ts';
import type { Recording } from '../harness/virtual-audio.ts';

export const SALE = saleScript().sentences;

/** Waits until the cable has carried nearly as much sound as the sentence has. */
export function heard(cable: Recording, { sound }: Pick<Sentence, 'sound'>): Promise<boolean> {
  return until(() => soundingMs(cable.sound()) > 0.7 * soundingMs(sound));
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
export function microphoneReleased({ desktop }: Pick<ReadySeller, 'desktop'>): Promise<boolean> {
  const recorders = () => execFileSync('pactl', ['list', 'source-outputs'], { env: desktop.environment }).toString();
  return until(() => !/chrom/i.test(recorders()));
}

/** Waits until a transcript on the disk holds this text. The host lists none that it is still recording. */
export function savedOnDisk({ desktop: { userData }, ask }: ReadySeller, text: string): Promise<boolean> {
  return until(async () => {
    const [metadata] = globSync('translation-history/*/*/metadata.vault', { cwd: userData });
    const record = metadata && (await ask('getTranslationHistory', basename(dirname(metadata)), 0));
    return record && record.entries.slice(0, record.entryCount).some((entry) => entry.final && entry.text === text);
  });
}
