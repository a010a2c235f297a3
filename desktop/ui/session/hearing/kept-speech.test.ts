/*
 * Plays chunks of a chosen loudness through the upload, ends the connection, and checks what the
 * next one gets, or what counts as unheard or lost. A chunk lasts 100 ms, so ten of them fill the
 * first 1000 ms. All but the last test begin with a translated sentence at level 4000, which
 * teaches how loud the seller is. `wire` lists chunks by level, with an `r` for those sent again,
 * and is emptied before a flush whose result is checked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AudioClass } from '../../audio/upload/audio-queue.ts';
import { on, reconnecting, upload } from './testing/upload.ts';

test('after a reconnect, music that the provider has heard in silence is not sent again, but unanswered speech is', () => {
  const { ingress, kept, wire, say } = upload('qwen');
  const hear = (level: number, chunks: number) => {
    for (let chunk = 0; chunk < chunks; chunk++) say(level, on(1), false, 'speech');
  };
  hear(4000, 10);
  kept.acknowledge(1, 1000);
  hear(500, 20);
  // No voice is kept yet, so all before 2000 goes, and the second half of the music stays.
  kept.forgetSilence(2000, true);
  hear(4000, 10);
  hear(500, 10);
  kept.forgetSilence(5000, true);
  wire.length = 0;
  kept.buffer.disconnect();
  ingress.flush(on(2));
  // The voice begins at 3000, and 500 ms before it are kept as its possible soft beginning: 5
  // chunks of music, 10 of voice and the 10 after it.
  assert.equal(wire.length, 25);
  assert.deepEqual([wire[4], wire[5], wire[15]], ['500r', '4000r', '500r']);
});

test('a short word that follows a sentence over music is not taken for its last syllable', () => {
  const { ingress, kept, wire, say } = upload('qwen');
  const hear = (level: number, chunks: number) => {
    for (let chunk = 0; chunk < chunks; chunk++) say(level, on(1), false, 'speech');
  };
  hear(4000, 10);
  kept.acknowledge(1, 1000);
  hear(4000, 5);
  hear(500, 5);
  hear(4000, 2);
  hear(500, 5);
  // The place 2000 lies right before the short word. The three chunks ahead of it are no voice, so
  // they count as a pause, and the release stops there. Otherwise the search for the end of the
  // sentence would run on to 2200 and let go of the word.
  kept.acknowledge(1, 2000);
  wire.length = 0;
  kept.buffer.disconnect();
  ingress.flush(on(2));
  assert.deepEqual(wire.slice(0, 3), ['4000r', '4000r', '500r']);
});

test('a new connection gets all that was said, and only the beginning and the end of a long pause', () => {
  const { ingress, kept, wire, say } = upload('qwen');
  const hear = (level: number, chunks: number, audioClass: AudioClass, state = on(1)) => {
    for (let chunk = 0; chunk < chunks; chunk++) say(level, state, false, audioClass);
  };
  hear(4000, 10, 'speech');
  kept.acknowledge(1, 1000);
  hear(4000, 10, 'speech');
  hear(10, 200, 'suppressed_silence');
  // The detector may miss a soft voice.
  hear(500, 30, 'suppressed_silence');
  kept.buffer.disconnect();
  hear(10, 100, 'suppressed_silence', reconnecting);
  hear(4000, 10, 'speech', reconnecting);
  wire.length = 0;
  ingress.flush(on(2));
  const times = (chunks: number, sample: string) => Array<string>(chunks).fill(sample);
  // Of 200 and 100 silent chunks, 40 each remain. The soft 500s stay whole, although they were
  // classed as silence.
  const expected = [times(10, '4000r'), times(40, '10r'), times(30, '500r'), times(40, '10'), times(10, '4000')];
  assert.deepEqual(wire, expected.flat());
});

test('music that is nearly as loud as the seller hides no usual sentence, and is sent to only two connections', () => {
  const { ingress, kept, sentMs, wire, say } = upload('qwen');
  const hear = (level: number, chunks: number, generation: number) => {
    for (let chunk = 0; chunk < chunks; chunk++) say(level, on(generation), false, 'speech');
  };
  hear(4000, 10, 1);
  kept.acknowledge(1, 1000);
  for (const generation of [1, 2, 3]) {
    hear(2700, 50, generation);
    kept.forgetUnanswered(sentMs());
    wire.length = 0;
    kept.buffer.disconnect();
    ingress.flush(on(generation + 1));
  }
  // If nothing were let go of, the last flush would carry 150 chunks. The bound leaves room for
  // the newest ones, which are too recent to be judged.
  assert.ok(wire.length < 90, `${wire.length} chunks`);
  assert.equal(kept.holdsUnheard(Infinity), false);
  hear(4000, 10, 4);
  hear(2700, 30, 4);
  assert.equal(kept.holdsUnheard(Infinity), true);
});

test('coughs that two connections have passed over hide no sentence, and are sent to no third one', () => {
  const { ingress, kept, sentMs, wire, say } = upload('qwen');
  const hear = (level: number, chunks: number, generation: number) => {
    for (let chunk = 0; chunk < chunks; chunk++) say(level, on(generation), false, level > 0 ? 'speech' : undefined);
  };
  hear(4000, 10, 1);
  kept.acknowledge(1, 1000);
  const sentAgain = [1, 2, 3].map((generation) => {
    for (let cough = 0; cough < 3; cough++) {
      // Four chunks are fewer than the six that pass for speech.
      hear(5000, 4, generation);
      hear(0, 40, generation);
    }
    kept.forgetUnanswered(sentMs());
    wire.length = 0;
    kept.buffer.disconnect();
    ingress.flush(on(generation + 1));
    return wire.includes('5000r');
  });
  // In the second round, the coughs passed over before are learned as music first, so new ones
  // that are just as loud are not kept either.
  assert.deepEqual(sentAgain, [true, false, false]);
  hear(4000, 20, 4);
  hear(0, 40, 4);
  assert.equal(kept.holdsUnheard(Infinity), true);
});

for (const [provider, hangs, answersLate, isLost] of [
  ['hangs', true, false, true],
  ['has hung, and answers all of it in the end', true, true, false],
  ['is sound, and so has heard only a song', false, false, false],
] as const)
  test(`of unanswered sound that is older than two minutes, ${isLost ? 'some' : 'nothing'} is lost if the provider ${provider}`, () => {
    const { kept, say } = upload('volcengine');
    const hear = (chunks: number) => {
      for (let chunk = 0; chunk < chunks; chunk++) say(4000, on(1), false, 'speech');
    };
    hear(10);
    kept.acknowledge(1, 1000);
    // These 130 seconds are more than is kept, so the oldest chunks are pushed out.
    hear(1300);
    if (answersLate) kept.acknowledge(1);
    if (hangs) kept.buffer.losePushedOut();
    kept.buffer.disconnect();
    assert.equal(kept.takeLostSpeech(), isLost);
    assert.equal(kept.takeLostSpeech(), false, 'it is told twice');
  });

test('an opening song that is pushed out after its connection is no lost speech, once it is known how loud the seller is', () => {
  const { ingress, kept, say } = upload('volcengine');
  for (let chunk = 0; chunk < 1200; chunk++) say(500, on(1), false, 'speech');
  kept.buffer.disconnect();
  for (let chunk = 0; chunk < 10; chunk++) say(4000, reconnecting, false, 'speech');
  ingress.flush(on(2));
  assert.equal(kept.takeLostSpeech(), false, 'nobody knows yet');
  kept.acknowledge(2);
  // The acknowledgement has made the voice known, so the loss is judged by its loudness: 500 is
  // far below 4000.
  assert.equal(kept.takeLostSpeech(), false);
});
