// Where Qwen names no links, the order of its frames tells which Chinese belongs to a translation.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QwenAnswers } from './qwen-answers.ts';

/** "s1" is the beginning of what was said first, "b1" that of its answer, "w1" the whole translation, "c1" the Chinese. */
function chineseOf(frames: string): string {
  const answers = new QwenAnswers();
  const found: string[] = [];
  for (const frame of frames.split(' ')) {
    const [kind, id] = [frame.charAt(0), frame.slice(1)];
    if (kind === 's') answers.noteSpeech(id);
    if (kind === 'b') answers.begin(`answer-${id}`, id);
    if (kind === 'w') answers.complete(id);
    if (kind === 'c') found.push(`${id}:${answers.takeTranslation(id) || '-'}`);
  }
  return found.join(' ');
}

const orders: [what: string, frames: string, found: string][] = [
  ['within its answer', 's1 b1 w1 c1 s2 b2 w2 c2', '1:1 2:2'],
  ['before the translation is whole', 's1 b1 c1 w1 s2 b2 c2 w2', '1:1 2:2'],
  ['after the next answer has begun', 's1 b1 w1 s2 b2 c1 w2 c2', '1:1 2:2'],
  ['while the next sentence is said already', 's1 s2 b1 w1 c1 b2 w2 c2', '1:1 2:2'],
  ['beside a remark that gets no answer', 's1 s2 b1 c2 w1 c1 s3 b3 w3 c3', '2:- 1:1 3:3'],
  ['after a noise that is never written down', 's1 s2 b2 w2 c2 s3 b3 w3 c3', '2:2 3:3'],
  ['without a word of when it was said', 'b1 w1 c1 b2 w2 c2', '1:1 2:2'],
];
for (const [what, frames, found] of orders)
  test(`the Chinese that comes ${what} stands beside its own translation`, () =>
    assert.equal(chineseOf(frames), found));
