// The term memory on the live path, when it is full: 500 entries and 5000 usage rows.
import assert from 'node:assert/strict';
import { mkdtempDisposableSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { isExcludedContent } from '../../../desktop/src/memory/live-context/buffer/excluded-content.ts';
import { createMemoryStore } from '../../../desktop/src/memory/terms/memory-store.ts';
import { fileOf, manyTerms } from '../../../desktop/src/memory/terms/testing/opened-store.ts';
import { median, msOf, percentile, report } from '../figures.ts';

// The folder is removed when the module ends, so both connections to the file in it are closed
// before that.
using folder = mkdtempDisposableSync(join(tmpdir(), 'tingfan-bench-'));
const filePath = join(folder.path, 'memory-v1.sqlite');
const store = createMemoryStore({ filePath, liveContext: {} });
const terms = manyTerms(500);
store.importData(fileOf(terms));
store.beginSession({ sessionId: 'bench' });
/**
 * Timed before any recall, because only the first use includes building the index. The figure is
 * reported further down.
 */
const firstListMs = msOf(() => store.getSessionContext({ targetLanguage: 'en' }));

/** Every sentence names eight entries, so every recall writes eight rows. */
function recall(round: number) {
  // The start runs from 0 to 491, so even the last slice, 491 to 498, finds eight of the 500
  // entries. Round 492 begins at 0 again.
  const named = terms.slice(round % 492, (round % 492) + 8).map(({ sourceText }) => sourceText);
  const sourceText = `家人们看一下${named.join('、')}`;
  return store.safeRecallForSentence({ sessionId: 'bench', targetLanguage: 'en', provider: 'qwen', sourceText });
}

// 625 rounds of eight rows write the 5,000 usage rows, so the samples below meet a full memory.
for (let round = 0; round < 5000 / 8; round++) recall(round);
/**
 * The assertion proves that all eight entries were applied. Otherwise a recall that gave up early
 * would count as a fast one.
 */
const samples = Array.from({ length: 3000 }, (_, round) => msOf(() => assert.equal(recall(round).appliedCount, 8)));
report('a recall with eight usage rows, median (must stay under 2 ms)', median(samples), 'ms');
report('the same, 99th percentile (must stay under 10 ms)', percentile(samples, 0.99), 'ms');

const other = new DatabaseSync(filePath);
// IMMEDIATE takes the write lock at once, not at the first write, so the recall below has to fall
// back. Closing this connection releases the lock.
other.exec('BEGIN IMMEDIATE');
report(
  'a recall while another program holds the lock',
  msOf(() => assert.ok(recall(0).fallback)),
  'ms',
);
other.close();
report("a session's term list, with building the index", firstListMs, 'ms');
store.close();

/**
 * Each text has 8,000 characters, except the third with 7,999: one @ and 3,999 pairs.
 */
const hostile = ['一'.repeat(8000), 'a'.repeat(8000), `@${'a.'.repeat(3999)}`, `买1${' '.repeat(7998)}`];
report(
  'excluded content, the worst of 8000 characters',
  Math.max(...hostile.map((text) => msOf(() => isExcludedContent(text)))),
  'ms',
);
