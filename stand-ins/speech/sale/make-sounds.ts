// Speaks the translations of a script (default: the sale) into its sound files.
// Needs Debian's festival, festvox-us-slt-hts (CMU's free voice "slt") and sox.
import { execFileSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { readScriptFile, SALE_SCRIPT_FILE } from '../script.ts';

const scriptFile = process.argv[2] ?? SALE_SCRIPT_FILE;
const voice = ['-eval', '(voice_cmu_us_slt_arctic_hts)', '-otype', 'raw', '-F', '32000'];
const rawInput = '-t raw -e signed -b 16 -c 1 -r 32000'.split(' ');
const trimBothEnds = 'silence 1 0.005 0.3% reverse silence 1 0.005 0.3% reverse'.split(' ');

function record(words: string, file: string): void {
  const spoken = execFileSync('text2wave', voice, { input: words });
  const output = ['-e', 'mu-law', join(dirname(scriptFile), file)];
  const effects = ['gain', '-n', '-4', 'rate', '16000', ...trimBothEnds, 'pad', '0.04', '0.1'];
  execFileSync('sox', ['-D', ...rawInput, '-', ...output, ...effects], { input: spoken });
}

const { sentences, notice, otherText } = readScriptFile(scriptFile);
for (const { translation, sound } of sentences.concat(notice ?? [])) record(translation, sound);
record(otherText.words, otherText.sound);
