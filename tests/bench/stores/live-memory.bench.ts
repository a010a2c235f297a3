// What the history and the context memory cost the event loop that relays the live sound, and the start.
import { test } from 'node:test';
import { inRepository } from '../../../desktop/scripts/repository.ts';
import { createLiveContextTokenizer } from '../../../desktop/src/memory/live-context/live-context-tokenizer.ts';
import { beginSale } from '../../memory/replayed-sale.ts';
import { report } from '../figures.ts';
import { longestStallMs } from '../stalls.ts';

await test('a replayed sale', async (t) => {
  const loading = await longestStallMs(() => createLiveContextTokenizer({ appPath: inRepository() }));
  report('loading the tokenizer, which only a start with the opt-in does', loading.own, 'ms');
  const speak = await beginSale(t);
  const { own } = await longestStallMs(() => speak(600));
  report('longest stall in 600 sentences, 3 products (must stay under 30 ms)', own, 'ms');
});
