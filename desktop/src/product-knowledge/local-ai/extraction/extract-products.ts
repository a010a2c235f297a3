// Has the local model copy the products out of a document's blocks, one batch after another.
import { asRecord } from '../../../shared/values.ts';
import { failure } from '../failures.ts';
import { operation, type LocalAiContext, type LocalAiOptions, type RunningOperation } from '../operation.ts';
import { runtimeFiles } from '../runtime-files.ts';
import { buildCompletionRequest, OUTPUT_TOKENS } from './completion-request.ts';
import { validateProducts, type ExtractedProduct } from './grounding.ts';
import { CONTEXT_TOKENS, withModelServer, type PostJson } from './model-server.ts';
import { batchesFor, deduplicateModelBlocks, snapshotBlocks, type Batch } from './source-blocks.ts';

/**
 * Covers the whole run, with file checks, server starts and all batches, not a single request.
 */
const EXTRACTION_LIMIT_MS = 10 * 60_000;
const SPARE_TOKENS = 64;
/**
 * 8192 - 1800 - 64 = 6328. A prompt of exactly 6328 tokens still passes.
 */
const MAX_PROMPT_TOKENS = CONTEXT_TOKENS - OUTPUT_TOKENS - SPARE_TOKENS;
/**
 * Counted over all batches. One reply holds at most 32 products, so at least 16 replies are needed
 * to pass it.
 */
const MAX_PRODUCTS = 500;

export interface ProductExtraction {
  readonly products: readonly ExtractedProduct[];
  readonly model: string;
}

/** Measures the prompt with the server's own template and tokenizer, so that the whole reply has room. */
async function assertFits(post: PostJson, request: ReturnType<typeof buildCompletionRequest>): Promise<void> {
  // The template settings must be those of the real request, or the measured prompt would differ
  // from the one the model gets.
  const { messages, chat_template_kwargs } = request;
  const { prompt } = asRecord(await post('/apply-template', { messages, chat_template_kwargs }));
  if (typeof prompt !== 'string') throw failure('OUTPUT_INVALID');
  const { tokens } = asRecord(await post('/tokenize', { content: prompt, add_special: true }));
  // A reply without a token list is refused as well, as the length is then unknown.
  if (!Array.isArray(tokens) || tokens.length > MAX_PROMPT_TOKENS) throw failure('INPUT_BUDGET_EXCEEDED');
}

/**
 * Lets a field be absent, null, an empty string or an empty list.
 */
const isEmpty = (value: unknown) => (Array.isArray(value) ? value.length === 0 : !value);

function contentOf(completion: unknown): string {
  const { choices } = asRecord(completion);
  const choice = asRecord(Array.isArray(choices) && choices.length === 1 && choices[0]);
  const { content, tool_calls, reasoning_content } = asRecord(choice.message);
  // A reply cut off at the token limit finishes with "length", not "stop". Its JSON would be
  // incomplete, so it is refused here before parsing.
  const isPlainAnswer = choice.finish_reason === 'stop' && isEmpty(tool_calls) && isEmpty(reasoning_content);
  if (!isPlainAnswer || typeof content !== 'string') throw failure('OUTPUT_INVALID');
  return content;
}

/**
 * Works strictly in sequence, as the server is started with one slot. A batch that fails throws,
 * and the products of earlier batches are dropped with it: there is no partial result.
 */
async function productsOf(batches: readonly Batch[], post: PostJson, { signal, report }: RunningOperation) {
  const products: ExtractedProduct[] = [];
  for (const [index, batch] of batches.entries()) {
    signal.throwIfAborted();
    // Reports finished batches, so three batches give 0, 1 and 2 of 3 here and 3 of 3 after the
    // loop.
    report('extracting', index, batches.length);
    const request = buildCompletionRequest(batch);
    await assertFits(post, request);
    // Checked against this batch alone, so a product cannot cite a block that the model did not
    // see in the same request.
    products.push(...validateProducts(contentOf(await post('/v1/chat/completions', request)), batch));
    if (products.length > MAX_PRODUCTS) throw failure('OUTPUT_TOO_LARGE');
  }
  // Catches an abort during the last batch, which the check at the top of the loop would miss.
  signal.throwIfAborted();
  report('extracting', batches.length, batches.length);
  return products;
}

export function createProductExtractor({ manifest, timers }: LocalAiContext) {
  const rules = { limitMs: EXTRACTION_LIMIT_MS, timers, otherFailure: 'EXTRACTION_FAILED' } as const;
  const model = manifest.model.name;
  return async (blocks: unknown, options: LocalAiOptions = {}): Promise<ProductExtraction> => {
    // Runs before `operation`, so invalid blocks are refused before any progress is reported or a
    // program started. The snapshot comes first because the later steps rely on its checked
    // blocks.
    const batches = batchesFor(deduplicateModelBlocks(snapshotBlocks(blocks)));
    // Nothing to read is a valid, empty result and needs no runtime files.
    if (batches.length === 0) return { products: [], model };
    const products = await operation(options, rules, async (running) => {
      const { signal, report } = running;
      report('verifying-runtime', 0, 1);
      const files = await runtimeFiles(manifest, options.runtimeDir, 'llama', signal);
      report('model-loading', 0, 1);
      return withModelServer(files, { signal, timers }, (post) => productsOf(batches, post, running));
    });
    return { products, model };
  };
}
