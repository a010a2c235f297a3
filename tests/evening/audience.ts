// What the streaming software gets: the sound on the virtual cable, and the subtitle window's pixels on the screen.
import assert from 'node:assert/strict';
import type { Page } from 'playwright-core';
import { until } from '../../desktop/src/base/testing/until.ts';
import type { Rectangle } from '../../desktop/src/shared/geometry.ts';
import { durationMs } from '../../stand-ins/wav.ts';
import { heardSentences, type HeardSentence } from '../audio/voices/pilot-tones.ts';
import { markedSentences } from '../audio/voices/sentences.ts';
import { watchTexts } from '../harness/ready-seller.ts';
import type { Screen } from '../harness/screen.ts';
import type { VirtualAudio } from '../harness/virtual-audio.ts';

/** As many as there are tones. The stand-ins start over after the last one. */
const SENTENCE_COUNT = 8;
/** A backlog is spoken up to 1.5 times faster. */
const LEAST_SHARE_HEARD = 0.6;
/** Anything shorter is the click between two sounds. */
const SHORTEST_SENTENCE_MS = 50;

/** Includes the longest wait between two attempts to reconnect. */
const LONGEST_WAIT_MS = 60_000;

/** Each sentence's voice carries a tone of its own, by which it is recognized on the cable. */
export const MARKED_SALE = markedSentences(SENTENCE_COUNT);

/** Records the cable from now on. */
export async function listen(audio: VirtualAudio) {
  // At the voice's own rate, the recorder's filter would swallow the highest tones.
  const cable = await audio.recordCable(48_000);
  const sentencesIn = (sound = cable.sound()) =>
    heardSentences(sound, SENTENCE_COUNT).filter(({ soundingMs }) => soundingMs > SHORTEST_SENTENCE_MS);
  const describe = () => `The cable carried ${JSON.stringify(sentencesIn())}`;
  const isWhole = ({ sentence, soundingMs }: HeardSentence) =>
    soundingMs > LEAST_SHARE_HEARD * durationMs(MARKED_SALE[sentence]!.sound);

  /** Looks at each part of the recording only once: analysing all of it at every look would occupy a core. */
  function untilOver(sentence: number): Promise<boolean> {
    const heard = { sentence, startMs: 0, endMs: 0, soundingMs: 0, largestGapMs: 0 };
    let position = 0;
    return until(() => {
      const { sampleRate, samples } = cable.sound();
      if (samples.length - position < sampleRate / 4) return false;
      const fresh = sentencesIn({ sampleRate, samples: samples.subarray(position) });
      position = samples.length;
      const more = fresh.find((piece) => piece.sentence === sentence);
      heard.soundingMs += more?.soundingMs ?? 0;
      return !more && isWhole(heard);
    }, LONGEST_WAIT_MS);
  }

  async function assertCarried(sentences: readonly number[]): Promise<void> {
    const heard = sentencesIn(await cable.stop());
    assert.deepEqual(
      heard.map(({ sentence }) => sentence),
      sentences,
      describe(),
    );
    assert.ok(heard.every(isWhole), describe());
  }

  return {
    /** Waits until the last of these sentences is over. The cable must have carried just them, whole and in order. */
    async carried(...sentences: number[]): Promise<void> {
      await untilOver(sentences.at(-1)!).catch(() => assert.fail(describe()));
      await assertCarried(sentences);
    },
    carriedNoTranslation: () => assertCarried([]),
  };
}

/** Runs in the overlay. Returns the translation, and where its last word and the room after it are. */
function layoutOfCaption(line: HTMLElement) {
  const node = line.firstChild;
  if (!(node instanceof Text)) return null;
  const range = new Range();
  range.setStart(node, node.data.lastIndexOf(' ') + 1);
  range.setEnd(node, node.length);
  const { x, y, width, height, right } = Array.from(range.getClientRects()).at(-1)!;
  // Letters of the line above may reach into this one.
  const after = { x: right + 4, y: y + height / 3, width: 20, height: height / 2 };
  return { text: node.data, lastWord: { x, y, width, height }, after };
}

async function sharesOfLight(
  screen: Screen,
  window: Rectangle,
  part: Rectangle,
): Promise<{ white: number; dark: number }> {
  const [x, y] = [Math.round(window.x + part.x), Math.round(window.y + part.y)];
  const pixels = await screen.pixels({ x, y, width: Math.round(part.width), height: Math.round(part.height) });
  const greens = pixels.filter((_, index) => index % 4 === 1);
  const share = (test: (green: number) => boolean) => greens.filter(test).length / greens.length;
  return { white: share((green) => green > 220), dark: share((green) => green < 60) };
}

/** Watches the overlay from now on. */
export async function readAlong(screen: Screen, overlay: Page) {
  const subtitles = await watchTexts(overlay, '#overlay-translation');

  /** White letters on the dark box, which end just where the page has laid them out. */
  async function screenShowsClauseOf(translation: string): Promise<boolean> {
    const layout = overlay.locator('#overlay-translation').evaluate(layoutOfCaption);
    const [caption, window] = await Promise.all([layout, screen.window('overlay')]);
    if (!caption || !window || !/[,.]$/.test(caption.text)) return false;
    // A separate voice has a sentence shown clause by clause; otherwise it follows the sentence before it.
    if (!translation.includes(caption.text) && !caption.text.endsWith(translation)) return false;
    const word = await sharesOfLight(screen, window.bounds, caption.lastWord);
    const after = await sharesOfLight(screen, window.bounds, caption.after);
    return word.white > 0.05 && word.dark > 0.4 && after.dark === 1;
  }

  return {
    /** Waits until the screen has shown the sentence, and the overlay has come to its end. */
    async showed(sentence: number): Promise<void> {
      const { translation } = MARKED_SALE[sentence]!;
      const lastWord = translation.split(' ').at(-1)!;
      try {
        await until(() => screenShowsClauseOf(translation), LONGEST_WAIT_MS);
        await until(async () => (await subtitles()).some((text) => text.endsWith(lastWord)));
      } catch (cause) {
        const held = JSON.stringify(await subtitles());
        throw new Error(`The viewers never read "${translation}". The overlay held ${held}`, { cause });
      }
    },
  };
}
