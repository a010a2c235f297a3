// Songs in the seller's room, and what is said softly over them.
import { disturbances } from '../../../../tests/audio/ear/rooms.ts';
import { MUSIC, ROOM, speechOf } from './numbered-sentences.ts';
import { SessionRig } from './session-rig.ts';

export function songOf(levelDb: number): Float32Array[] {
  const song = disturbances.music(levelDb);
  return Array.from({ length: 100 }, (_, chunk) =>
    Float32Array.from({ length: 1600 }, (_, sample) => song(1600 * chunk + sample)),
  );
}

/** It is 18 dB quieter than the seller. */
export const SONG = songOf(-36);

export async function playSong(rig: SessionRig, durationMs: number, song = SONG): Promise<void> {
  for (let chunk = 0; chunk < durationMs / 100; chunk++) await rig.capture(song[chunk % song.length]!);
}

export const amplified = (gain: number) => MUSIC.map((chunk) => chunk.map((sample) => gain * sample));
export const LOUD_MUSIC = amplified(3);

export async function playPausingSong(rig: SessionRig, lines: number, music = MUSIC): Promise<void> {
  for (let line = 1; line <= lines; line++) {
    rig.background = music;
    await rig.wait(2500);
    rig.background = ROOM;
    await rig.wait(500);
  }
}

/** Half as loud as usual, and so hardly louder than the loud music. */
export async function saySoftly(rig: SessionRig, sentences: number, pauseMs: number, softerBy = 0.505): Promise<void> {
  for (let said = 0; said < sentences; said++) {
    const speech = speechOf(rig.beginSentence());
    await playSong(rig, 600, [speech.map((sample, at) => sample - softerBy * speechOf(0)[at]!)]);
    await rig.wait(pauseMs);
  }
}
