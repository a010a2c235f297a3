// Makes a placeholder for the sample of every native voice. Each says "第N号占位声音" (placeholder sound number N), so
// that nobody takes it for the voice itself. `record-voice-samples.ts` replaces them with the real ones.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeWav } from '../../../stand-ins/wav.ts';
import { QWEN38_VOICES } from '../../src/providers/catalog/qwen38-voices.ts';
import { inRepository } from '../repository.ts';
import { speakSyllables, SYLLABLE_CREDIT } from './mandarin-syllables.ts';

const SAMPLE_RATE = 11025;
const digits = ['', 'ㄧ', 'ㄦ4', 'ㄙㄢ', 'ㄙ4', 'ㄨ3', 'ㄌㄧㄡ4', 'ㄑㄧ', 'ㄅㄚ', 'ㄐㄧㄡ3'];

function spokenNumber(number: number): string {
  const tens = Math.floor(number / 10);
  return [tens > 1 && digits[tens], tens > 0 && 'ㄕ2', digits[number % 10]].filter(Boolean).join(' ');
}

const folder = inRepository('desktop/src/assets/voices');
mkdirSync(folder, { recursive: true });
for (const [index, { file }] of QWEN38_VOICES.entries()) {
  const words = `ㄉㄧ4 ${spokenNumber(index + 1)} ㄏㄠ4 ㄓㄢ4 ㄨㄟ4 ㄕㄥ ㄧㄣ`;
  writeWav(join(folder, file), { sampleRate: SAMPLE_RATE, samples: speakSyllables(words, SAMPLE_RATE) });
}
writeFileSync(
  join(folder, 'CREDITS.txt'),
  `These samples are placeholders, not the provider's voices.\n${SYLLABLE_CREDIT}`,
);
