// The real application as a seller has it in a sale: the shell, the overlay, the history, a full term memory, a product,
// the context memory and the public chat.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { temporaryFolder } from '../../../desktop/src/base/testing/temporary-folder.ts';
import { until } from '../../../desktop/src/base/testing/until.ts';
import { fileOf, manyTerms, term } from '../../../desktop/src/memory/terms/testing/opened-store.ts';
import { DEBUGGER_ANNOUNCEMENT } from '../../../desktop/src/platform/chromium/run.ts';
import { admin, cup, fileSource, numberedProduct } from '../../../desktop/src/product-knowledge/testing/products.ts';
import type { StandInsOptions } from '../../../stand-ins/network/start-stand-ins.ts';
import { startReadySeller, type ReadySeller, type Road } from '../../harness/ready-seller.ts';
import { CONNECTION } from '../../memory/context-host.ts';
import { setUpChat } from '../../public-chat/chat-host.ts';
import { floodFrame } from '../../public-chat/flood.ts';
import type { ReadyHost } from '../../session-control/session-host.ts';
import { connectToPage } from './devtools.ts';
import type { HostAnswers } from './host-probe.ts';

async function fillStores({ ask, chooseFile, desktop }: ReadySeller): Promise<void> {
  // `reply` is already under way when this is called: the argument is evaluated first, and the
  // file is written before the dialog gets its path. Each call overwrites the same file, so
  // imports must be awaited one by one.
  async function withFile<Reply>(content: object, reply: Promise<Reply>): Promise<Reply> {
    const path = join(desktop.folder, 'import.json');
    writeFileSync(path, JSON.stringify(content));
    return (await Promise.all([reply, chooseFile(path)]))[0];
  }
  // 498 numbered terms and two real ones make 500. The check below fails if the import drops or
  // merges any of them.
  const terms = [...manyTerms(498), term('直播间', 'live stream'), term('保温杯', 'thermos')];
  await withFile(fileOf(terms), ask('importMemory'));
  assert.equal((await ask('getMemory')).entries.length, terms.length);

  // The fields of `cup` are spread last and win, its id among them, by which the product is
  // approved and chosen below.
  const products = { schemaVersion: 1, source: fileSource, entries: [{ ...numberedProduct(1, 20, 40), ...cup }] };
  const plan = await withFile(products, ask('preflightProductKnowledgeImport', { actor: admin }));
  // A refused import has no token, and the message then shows the whole reply.
  assert.ok('token' in plan, JSON.stringify(plan));
  const change = { actor: admin, confirmed: true };
  // The steps cannot change places: the commit needs the token of the preflight and expects
  // revision 0, and the approval expects the revision 1 that the commit leaves.
  await ask('commitProductKnowledgeImport', { ...change, token: plan.token, expectedRevision: 0 });
  await ask('approveProductKnowledge', { ...change, id: cup.id, expectedRevision: 1 });
  await ask('setCurrentProduct', cup.id);
}

/** Returns on the home screen. `pageScript` is a file that runs in the main page before its own script. */
export async function prepareSale(
  started: AsyncDisposableStack,
  road: Road,
  speech: StandInsOptions['speech'],
  pageScript?: string,
) {
  // The harness registers its clean-ups through `after`. Here they go to the caller's stack, which
  // runs them in reverse order when it is disposed.
  const scope = { after: (cleanUp: () => void | Promise<void>) => started.defer(cleanUp) };
  // The host's probe listens on this path, and `askHost` below calls it there.
  const socketPath = join(temporaryFolder(scope), 'probe');
  const environment = {
    NODE_OPTIONS: `--import=${import.meta.resolve('./host-probe.ts')}`,
    HOST_PROBE_SOCKET: socketPath,
  };
  const forgetful = { remember: false };
  // `forgetful` comes last, so it overrides any `remember` in the caller's `speech`.
  const standIns = { speech: { ...speech, ...forgetful }, text: { timeScale: 1, ...forgetful }, chatRelay: forgetful };
  const seller = await startReadySeller(scope, standIns, { environment });
  const { ask, main, pressDialogButton } = seller;
  seller.audio.addRoomNoise();
  await fillStores(seller);
  await setUpChat(ask as ReadyHost['ask']);
  // The request and the press run together, because the button belongs to the dialog that the
  // request opens. Awaited in turn, the request would wait for a press that never comes.
  await Promise.all([ask('saveContextMemoryConnection', CONNECTION), pressDialogButton('加密保存')]);
  await Promise.all([ask('setContextMemoryEnabled', true), pressDialogButton('启用')]);
  // Read only now, so that `prepare` is handed settings in which the chat and the context memory
  // are already set up.
  const { publicChat, providerConfigs, contextMemoryEnabled, contextMemoryOwnerHash } = (await ask('getBootstrap'))
    .settings;
  // Playwright runs such a script in documents loaded later, not in the one already open, so it is
  // added before `prepare`.
  if (pageScript) await main.addInitScript({ path: pageScript });
  await seller.prepare(road, { publicChat, providerConfigs, contextMemoryEnabled, contextMemoryOwnerHash });
  await main.getByRole('button', { name: '先进入本机翻译' }).click();
  await main.locator('[data-focus-key=primary-action]:enabled').waitFor();
  // Kept in the closure, so that `comment` needs no `this` and can be handed to a timer as it is.
  // The frames are numbered 0, 1, 2 and so on.
  let comments = 0;

  return {
    seller,

    /** Starts the session with the overlay open, and waits until the chat's room is joined. */
    async goLive(): Promise<void> {
      await seller.press('show-overlay-button');
      await seller.page('overlay');
      await seller.start();
      await main.locator('.tf-captions').waitFor();
      await until(async () => (await ask('getPublicChatStatus')).connectionState === 'connected');
      // With the memory off, the sale would be measured without part of its load.
      assert.ok((await ask('getContextMemoryConfiguration')).status.active, 'the context memory is off');
    },

    /** Every comment is a new question of a new viewer. */
    comment: () => seller.standIns.chatRelay.send(floodFrame(comments++)),

    /** Disconnects Playwright, and with it the seller's verbs that need a page. */
    async withoutPlaywright(): Promise<void> {
      // The last look at the problems gathered so far, while Playwright is still attached.
      assert.deepEqual(seller.takeProblems(), []);
      await main.context().browser()!.close();
    },

    connect(role: 'main' | 'overlay') {
      // Taken from the application's own output and not from Playwright, so it still works after
      // `withoutPlaywright`. The group captures the address up to the next space.
      const [, endpoint] = new RegExp(`${DEBUGGER_ANNOUNCEMENT} (\\S+)`).exec(seller.output())!;
      return connectToPage(endpoint!, `http://${role}.localhost/`);
    },

    async askHost<Question extends keyof HostAnswers>(
      question: Question,
      ...values: Parameters<HostAnswers[Question]>
    ) {
      // `longestStallMs` with 5000 becomes `/longestStallMs/5000`. The probe reads a single number
      // after the question. If the connection fails, `once` rejects instead of waiting for ever.
      const [response] = await once(get({ socketPath, path: `/${question}/${values.join()}` }), 'response');
      return (await json(response)) as Awaited<ReturnType<HostAnswers[Question]>>;
    },
  };
}

export type MeasuredSale = Awaited<ReturnType<typeof prepareSale>>;
