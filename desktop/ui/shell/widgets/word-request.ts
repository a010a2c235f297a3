// Asks for a word until the microphone was heard. Before that no sale can start, and the seller must know what is missing.
import { LatestLifetime, runAfter } from '../../dom/lifetime.ts';

/**
 * Above this share of the level bar there is a sound: the seller's faint voice, or music and others in the room. Only above
 * half of it does the microphone count as heard.
 */
const FAINT_LEVEL = 0.3;
/** Most sellers have said a word by then. Some wait for the program, and must still read what it waits for. */
const WORD_WITHIN_MS = 6000;

/**
 * `show` gets the request, or an empty text while there is none, and whether the seller has spoken in vain by now. The
 * returned function is called with every change.
 */
export function createWordRequest(
  show: (text: string, inVain: boolean) => void,
): (unheard: boolean, level: number) => void {
  const waits = new LatestLifetime();
  let waitsForWord = false;
  let faint = false;
  let silent = false;

  function draw(): void {
    const request = silent ? '没听到，请检查静音键和音量' : '请对着麦克风说句话';
    const prompt = faint ? '没听清，请大声说句话，或调高音量' : request;
    show(waitsForWord ? prompt : '', silent);
  }

  function beginOrEndWait(): void {
    waitsForWord = !waitsForWord;
    faint = silent = false;
    const signal = waits.renew();
    const noteSilence = () => {
      silent = true;
      draw();
    };
    if (waitsForWord) runAfter(WORD_WITHIN_MS, noteSilence, { signal });
  }

  return (unheard, level) => {
    if (unheard !== waitsForWord) beginOrEndWait();
    faint ||= level > FAINT_LEVEL;
    draw();
  };
}
