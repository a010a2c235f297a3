import assert from 'node:assert/strict';
import { cpSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { inRepository } from '../../../scripts/repository.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { createLiveContextTokenizer, MAX_TEXT_CHARS, TOKENIZER_FOLDER } from './live-context-tokenizer.ts';

// One test, because the first success is kept for the whole process.
test('a changed file is refused; after its repair texts and prompts are counted', (t) => {
  const appPath = temporaryFolder(t);
  const install = () => cpSync(inRepository(TOKENIZER_FOLDER), join(appPath, TOKENIZER_FOLDER), { recursive: true });
  install();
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
  assert.throws(() => countTokens('\ud800'), /INPUT_INVALID/);
  assert.throws(() => countTokens('a'.repeat(MAX_TEXT_CHARS + 1)), /INPUT_TOO_LARGE/);
});
