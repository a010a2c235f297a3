// What the stand-ins say. They understand nothing: whatever they hear, they answer with the script's next sentence.
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readWav, type Sound } from '../wav.ts';

export interface Sentence {
  readonly source: string;
  readonly translation: string;
  /** The translation, spoken. */
  readonly sound: Sound;
}

export interface Script {
  readonly sentences: readonly Sentence[];
  /** Tells the listener that this is a stand-in. It is said only where a stand-in gets it as its `firstAnswer`. */
  readonly notice?: Sentence;
  /** What a voice service says in place of a text that is in no sentence. */
  readonly otherText: Sound;
}

interface WrittenSentence {
  readonly source: string;
  readonly translation: string;
  readonly sound: string;
}

/** Each `sound` names a WAV file beside the JSON file. */
export interface ScriptFile {
  readonly sentences: readonly WrittenSentence[];
  readonly notice?: WrittenSentence;
  readonly otherText: { readonly words: string; readonly sound: string };
}

export const SALE_SCRIPT_FILE = join(import.meta.dirname, 'sale', 'script.json');

export const readScriptFile = (path: string) => JSON.parse(readFileSync(path, 'utf8')) as ScriptFile;

export function loadScript(path: string): Script {
  const { sentences, notice, otherText } = readScriptFile(path);
  const readSound = (file: string) => readWav(join(dirname(path), file));
  const withSound = (sentence: WrittenSentence) => ({ ...sentence, sound: readSound(sentence.sound) });
  return {
    sentences: sentences.map(withSound),
    notice: notice && withSound(notice),
    otherText: readSound(otherText.sound),
  };
}

let sale: Script | undefined;

/** Thirty sentences of a live sale, Chinese to English. */
export const saleScript = () => (sale ??= loadScript(SALE_SCRIPT_FILE));
