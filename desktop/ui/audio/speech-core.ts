// What the separate voice is built from: speech items, their queue, and the cutting of a growing text into phrases.
export * from './speech-core/phrase-segmenter.ts';
export * from './speech-core/speech-item.ts';
export * from './speech-core/speech-queue.ts';
