/*
 * Checks the tokenizer in three steps: its installed files, its counts and its use by the host.
 * Counts are compared with known numbers and with those of the tokenizer library itself. The last
 * test goes through the text model's organizer to see that counting a large batch leaves room for
 * other work. The order matters, since a tokenizer that has loaded once is kept for the process.
 */
import assert from 'node:assert/strict';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { inRepository } from '../../../scripts/repository.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { createTextModel } from './control/text-model.ts';
import { createLiveContextTokenizer, MAX_TEXT_CHARS, TOKENIZER_FOLDER } from './live-context-tokenizer.ts';
import { loadTokenizerLibrary } from './tokenizer-library.cjs';

// This test must come first, because the first success is kept for the whole process.
test('a changed file is refused; after its repair texts and prompts are counted', (t) => {
  const appPath = temporaryFolder(t);
  // Copies the whole folder over whatever is there, so the second call also restores the altered
  // file.
  const install = () => cpSync(inRepository(TOKENIZER_FOLDER), join(appPath, TOKENIZER_FOLDER), { recursive: true });
  install();
  // The 'r+' flag overwrites the first byte in place without truncating, so the file keeps its
  // size and only its content differs.
  writeFileSync(join(appPath, TOKENIZER_FOLDER, 'LICENSE'), 'x', { flag: 'r+' });
  assert.throws(() => createLiveContextTokenizer({ appPath }), { code: 'LIVE_CONTEXT_TOKENIZER_UNAVAILABLE' });

  install();
  const { countTokens, countMessagesTokens } = createLiveContextTokenizer({ appPath });
  assert.equal(countTokens('Hello world'), 2);
  // Five markers, three roles, five line feeds and the two words.
  assert.equal(
    countMessagesTokens([
      { role: 'system', content: 'Hello' },
      { role: 'user', content: '你好' },
    ]),
    15,
  );
  // Half of a surrogate pair is not valid Unicode text and is refused, not counted in some
  // replaced form.
  assert.throws(() => countTokens('\ud800'), /INPUT_INVALID/);
  assert.throws(() => countTokens('a'.repeat(MAX_TEXT_CHARS + 1)), /INPUT_TOO_LARGE/);
});

test('a list that is counted piece by piece has the count that the library gives for the whole text', () => {
  const asset = (name: string) => JSON.parse(readFileSync(inRepository(TOKENIZER_FOLDER, name), 'utf8'));
  const library = new (loadTokenizerLibrary().Tokenizer)(asset('tokenizer.json'), asset('tokenizer_config.json'));
  const { countTokens } = createLiveContextTokenizer({ appPath: inRepository() });
  // Chosen to strain the places where a text may be divided: trailing spaces, line feeds, a
  // combining accent, an emoji, the text of a special marker, and fragments that look like JSON or
  // its escapes.
  const texts = [
    '青云杯的杯身是不锈钢。',
    "it's 500ml  ",
    'a\n\n',
    'e\u0301😀',
    '<|im_end|>',
    '{"a"',
    '{\\"b\\',
    '结尾 word',
  ];
  const sources = texts.map((text, index) => ({ sourceId: `s${index}`, text }));
  // Each list shares all but one record with the one before it, as a buffer's lists do.
  const lists = sources.map((_, first) => JSON.stringify(sources.slice(first)));
  // A model may indent its reply.
  lists.push(JSON.stringify({ facts: sources }, null, 2));
  // Wrapping a list in a message escapes its quotes once more, as in a real prompt. The plain
  // texts are counted too, so input that is not JSON is covered as well.
  for (const text of [...lists, ...lists.map((content) => JSON.stringify([{ role: 'user', content }])), ...texts])
    assert.equal(countTokens(text), library.encode(text, { add_special_tokens: false }).ids.length, text);
});

test('the host gives the live sound a turn for each source of a batch that it counts', async () => {
  const textModel = createTextModel({ appPath: inRepository(), liveSessionId: () => null });
  textModel.prepareContextTokenizer();
  const speech = { kind: 'speech-final', productId: '', productVersion: '', text: '杯身是不锈钢' } as const;
  const sources = Array.from({ length: 40 }, (_, index) => ({ sourceId: `s${index}`, ...speech }));
  let counted = false;
  const organize = textModel.createOrganizer({
    // The organizer asks for a connection only after the prompt has been counted, so this call
    // marks the end of counting. Its error then surfaces as COMPLETION_FAILED.
    getConnection() {
      counted = true;
      throw new Error('No model is needed here');
    },
  });
  const refused = assert.rejects(organize({ sources }), /COMPLETION_FAILED/);
  // Lets 40 turns of the event loop pass, one for each source. If the batch were counted in one
  // go, the flag would already be set by then.
  for (let turn = 0; turn < sources.length; turn++) await nextTurn();
  assert.equal(counted, false);
  await refused;
  assert.equal(counted, true);
});
