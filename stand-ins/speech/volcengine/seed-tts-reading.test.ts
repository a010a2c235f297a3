/*
 * Runs the session's additions through `readingOf` and the text through `readAloud`, and compares
 * either the spoken text or the status code with the table. A second loop checks the additions
 * that must throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readAloud, readingOf } from './seed-tts-reading.ts';

const UNREADABLE = 45_002_001;
const UNSUPPORTED = 45_000_000;

/**
 * The kana rows turn on the share of foreign letters: all ten of them lie outside Chinese and
 * English, far above the limit of 0.3.
 */
const texts: [text: string, additions: object, spoken: string | number][] = [
  ['In blue (size XL).', {}, 'In blue .'],
  ['In blue (size XL).', { max_length_to_filter_parenthesis: 0 }, 'In blue (size XL).'],
  ['(Laughter)', {}, UNREADABLE],
  ['🎉 …!', { max_length_to_filter_parenthesis: 0 }, UNREADABLE],
  ['ニベアのクリームです。', {}, UNSUPPORTED],
  ['ニベアのクリームです。', { explicit_language: 'es-mx' }, UNSUPPORTED],
  ['NIVEA のクリームです。', { explicit_language: 'ja' }, 'NIVEA のクリームです。'],
  ['NIVEA のクリームです。', { explicit_language: 'crosslingual' }, 'NIVEA のクリームです。'],
  ['这款 NIVEA 面霜。', {}, '这款 NIVEA 面霜。'],
];
for (const [text, additions, spoken] of texts)
  test(`of "${text}" with ${JSON.stringify(additions)}, ${spoken} comes`, () => {
    const read = readAloud(text, readingOf({ additions: JSON.stringify(additions) }));
    assert.equal(typeof read === 'string' ? read : read.status_code, spoken);
  });

// An object instead of a string, broken JSON, and a language that is not in the list.
for (const additions of [{ explicit_language: 'ja' }, '{', '{"explicit_language":"jp"}'])
  test(`does not take ${JSON.stringify(additions)}`, () =>
    assert.throws(() => readingOf({ additions }), /Invalid parameter/));
