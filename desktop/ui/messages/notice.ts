// A notice as a value: all that the seller may read of one thing, and how long that is true.

/** With an empty text, it is of no concern then. */
export interface Words {
  readonly running: string;
  /** What is said in a pause is private and never translated: nothing may promise that, or ask for words. */
  readonly paused: string;
  /** The stop has closed the microphone, and waits for the last sentences. */
  readonly ending: string;
}

export interface Notice extends Words {
  /** No later message says that all is well again after a moment, so that goes by itself after a while. */
  readonly tellsOf: 'moment' | 'state';
  /** Whoever changes this makes the notice untrue, and withdraws it. */
  readonly about?: 'corrections' | 'microphone' | 'service' | 'subtitles';
}

export const always = (text: string): Words => ({ running: text, paused: text, ending: text });
export const moment = (words: Words, about?: Notice['about']): Notice => ({ ...words, tellsOf: 'moment', about });
export const state = (words: Words, about?: Notice['about']): Notice => ({ ...words, tellsOf: 'state', about });
