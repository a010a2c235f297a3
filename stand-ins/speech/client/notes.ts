// What is printed beside an event. Of the sound, that is only when it began and how much it was.
import type { Message } from './client.ts';

export const seconds = (ms: number) => `${(ms / 1000).toFixed(2)} s`;

/** Returns null for a message that is not printed. */
export function createNotes(voiceRate: number, describe: (message: Message) => string) {
  let soundMs = 0;
  return (message: Message): string | null => {
    const { event, audio } = message;
    if (audio) {
      const begins = soundMs === 0;
      soundMs += (audio.length / 2 / voiceRate) * 1000;
      return begins ? '(the sound begins)' : null;
    }
    if (!/audio\.done|audioFinished|sentenceEnd/.test(event)) return describe(message);
    const note = `(${seconds(soundMs)} of sound)`;
    soundMs = 0;
    return note;
  };
}
