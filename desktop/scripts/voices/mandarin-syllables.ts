// Mandarin speech joined from single recorded syllables. Needs Debian's gcin-voice and sox.
// Only its "5.ogg" recordings are used: they are CC BY 3.0, and whatever is made of them must carry `SYLLABLE_CREDIT`.
import { execFileSync } from 'node:child_process';
import { pcmSamples } from '../../../stand-ins/wav.ts';

export const SYLLABLE_CREDIT = `The Mandarin speech here is trimmed and joined from syllable recordings of gcin-voice
(http://hyperrate.com/thread.php?tid=30325#30325), © 聲優 羅竺與徵音梅林開發委員會錄音組 (ChionMeilin with the vocal source
from Chu Lo), used under CC BY 3.0 (https://creativecommons.org/licenses/by/3.0/).
`;

const trimEnd = 'reverse silence 1 0.005 1% fade 0.005';
const effects = `gain -n -6 ${trimEnd} ${trimEnd}`;

function syllable(zhuyin: string, sampleRate: number): Buffer {
  const output = ['-t', 'raw', '-e', 'signed', '-b', '16', '-c', '1', '-r', String(sampleRate), '-'];
  return execFileSync('sox', ['-D', `/usr/share/gcin-voice/ogg/${zhuyin}/5.ogg`, ...output, ...effects.split(' ')]);
}

/** Takes Zhuyin syllables between spaces, each with its tone: none for the first, "1" for the neutral, else its number. */
export function speakSyllables(zhuyin: string, sampleRate: number): Int16Array {
  return pcmSamples(Buffer.concat(zhuyin.split(' ').map((each) => syllable(each, sampleRate))));
}
