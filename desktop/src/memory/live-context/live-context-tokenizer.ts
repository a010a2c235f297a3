// Exact token counts for the context memory's one model, from the files that ship with the application.
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { collectGarbage } from '../../base/collect-garbage.ts';
import { sha256Digest } from '../../base/digest.ts';
import { BoundedMap } from '../../shared/bounded.ts';
import { codedError } from '../../shared/errors.ts';
import { isPrompt, type Prompt } from './completion-request.ts';
import { loadTokenizerLibrary } from './tokenizer-library.cjs';

export const TOKENIZER_FOLDER = 'desktop/src/assets/qwen-context-tokenizer';
export const MAX_TEXT_CHARS = 262_144;

/**
 * The place after the first key of each JSON object. No token joins a letter with the quote or backslash after it, so
 * the counts of the pieces add up to exactly the count of the whole text.
 */
const RECORD_CUT = /(?=\\?")(?<=\{\s*\\?"[A-Za-z]+)/;
const REMEMBERED_PIECES = 1024;

/** The tokenizer remembers the count of each such piece, so a long text can be counted in several short steps. */
export const countedPieces = (text: string) => text.split(RECORD_CUT);

const ASSETS = {
  'tokenizer.json': { bytes: 11_422_654, sha256: 'aeb13307a71acd8fe81861d94ad54ab689df773318809eed3cbe794b4492dae4' },
  'tokenizer_config.json': { bytes: 9675, sha256: '5a7303fcb1a27ede63134a2cbd61d5282c247ca6d769ce4746d4ffa124aedd63' },
  LICENSE: { bytes: 11_358, sha256: 'cfc7749b96f63bd31c3c42b5c471bf756814053e847c10f3eb003417bc523d30' },
};

export interface LiveContextTokenizer {
  readonly countTokens: (text: string) => number;
  /** Counts the prompt as the model sees it, with the markers of its chat template. */
  readonly countMessagesTokens: (messages: Prompt) => number;
}

const tokenizerError = (suffix: string) => codedError(`LIVE_CONTEXT_TOKENIZER_${suffix}`);

function readAsset(appPath: string, name: keyof typeof ASSETS): string {
  const path = join(appPath, TOKENIZER_FOLDER, name);
  const content = statSync(path).size === ASSETS[name].bytes ? readFileSync(path) : null;
  if (!content || sha256Digest(content) !== ASSETS[name].sha256) throw new Error(`${name} differs from its pin`);
  return content.toString();
}

/** Throws unless all files are there and unchanged. */
export const readTokenizerFiles = (appPath: string) => ({
  licence: readAsset(appPath, 'LICENSE'),
  config: readAsset(appPath, 'tokenizer_config.json'),
  tokenizer: readAsset(appPath, 'tokenizer.json'),
});

function checkedText(text: unknown): string {
  if (typeof text !== 'string' || !text.isWellFormed()) throw tokenizerError('INPUT_INVALID');
  if (text.length > MAX_TEXT_CHARS) throw tokenizerError('INPUT_TOO_LARGE');
  return text;
}

function build(appPath: string): LiveContextTokenizer {
  const files = readTokenizerFiles(appPath);
  const { Tokenizer } = loadTokenizerLibrary();
  const tokenizer = new Tokenizer(JSON.parse(files.tokenizer), JSON.parse(files.config));
  const { model } = tokenizer;
  // The first text compiles the tokenizer's patterns, which would otherwise fall on the sale's first sentence.
  tokenizer.encode('今天 Today 1', { add_special_tokens: false });
  // Throws for a library that cannot clear its cache.
  model.clear_cache();
  // The next two collections copy the new vocabulary and enlarge the heap, which takes up to 100 ms.
  // Left to the engine they would come in mid-sale.
  collectGarbage('minor');
  collectGarbage('minor');

  // A buffer changes by one sentence at a time, and encoding all of it again would hold up the live sound.
  // Only digests and numbers are kept, never text.
  const counts = new BoundedMap<string, number>(REMEMBERED_PIECES);

  function countPiece(piece: string): number {
    const digest = sha256Digest(piece);
    const count = counts.get(digest) ?? tokenizer.encode(piece, { add_special_tokens: false }).ids.length;
    counts.set(digest, count);
    return count;
  }

  function countTokens(text: string): number {
    checkedText(text);
    try {
      return countedPieces(text).reduce((sum, piece) => sum + countPiece(piece), 0);
    } catch {
      throw tokenizerError('COUNT_FAILED');
    } finally {
      // The cache holds pieces of what the seller said.
      model.clear_cache();
    }
  }

  function countMessagesTokens(messages: Prompt): number {
    if (!isPrompt(messages)) throw tokenizerError('MESSAGES_INVALID');
    const turns = messages.map(({ role, content }) => `<|im_start|>${role}\n${checkedText(content)}<|im_end|>\n`);
    return countTokens(`${turns.join('')}<|im_start|>assistant\n`);
  }

  return Object.freeze({ countTokens, countMessagesTokens });
}

let shared: LiveContextTokenizer | undefined;

/** The first success blocks for most of a second and is kept for the life of the process; a failure is not kept. */
export function createLiveContextTokenizer({ appPath }: { readonly appPath: string }): LiveContextTokenizer {
  try {
    return (shared ??= build(appPath));
  } catch (cause) {
    throw Object.assign(tokenizerError('UNAVAILABLE'), { cause });
  }
}
