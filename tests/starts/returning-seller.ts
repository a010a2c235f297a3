// A seller who has sold before: starts of the host on copies of her folder, without a browser, each followed by a sale.
import assert from 'node:assert/strict';
import { cpSync, globSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { prepareHost, startedHost } from '../../desktop/src/host/testing/started-host.ts';
import { signIn } from '../../desktop/src/membership/testing/member.ts';
import { createMemoryStore } from '../../desktop/src/memory/terms/memory-store.ts';
import { fileOf, manyTerms, term } from '../../desktop/src/memory/terms/testing/opened-store.ts';
import { createProductKnowledgeStore } from '../../desktop/src/product-knowledge/store/product-knowledge.ts';
import { addApproved, numberedProduct } from '../../desktop/src/product-knowledge/testing/products.ts';
import { AlertsRecord } from '../../desktop/ui/state/records/alerts-record.ts';
import { STAND_IN_KEY } from '../../stand-ins/network/routes.ts';
import { startTestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';

export const MEMORY = 'memory-v1.sqlite';
export const PRODUCTS = 'product-knowledge-v1.sqlite';

const TERM_COUNT = 60;
const PRODUCT_COUNT = 12;
/** The device of the last save. An older save names the loudspeakers. */
const CABLE = 'the-cable';

interface Test {
  after(cleanUp: () => void | Promise<void>): void;
}
type Run = ReturnType<typeof prepareHost>;

export interface Start {
  /** What the seller is told: the alerts, and "agreement" when she is asked for it again. */
  readonly told: readonly string[];
  /** What she had and does not find. */
  readonly lacks: readonly string[];
}

/** A whole sale with her own key, as far as the host takes part in it. */
async function sell({ ask }: Run): Promise<void> {
  const languages = { sourceLanguage: 'zh', targetLanguage: 'en' };
  const request = { apiSource: 'byok', provider: 'qwen', outputMode: 'voice', ...languages };
  const { id: sessionId } = await ask('startRuntime', request);
  const entries = [{ id: '1', kind: 'source', text: '家人们晚上好', final: true, atMs: 1000 }];
  await ask('appendTranslationHistory', { sessionId, entries });
  await ask('stopRuntime');
  assert.ok((await ask('listTranslationHistory')).length > 0);
}

async function setUp(run: Run): Promise<void> {
  const { ask } = run;
  await signIn(ask);
  await ask('saveCredentials', 'qwen', { apiKey: STAND_IN_KEY });
  const { settings } = await ask('getBootstrap');
  const { providerConfigs } = settings;
  const own = {
    ...settings,
    apiSource: 'byok',
    provider: 'qwen',
    providerConfigs: { ...providerConfigs, qwen: { ...providerConfigs.qwen, workspaceId: 'any' } },
  };
  for (const outputDeviceId of ['the-loudspeakers', CABLE]) await ask('saveSettings', { ...own, outputDeviceId });
  await ask('savePresenterProfile', { name: '晚场', settings });
  await sell(run);
}

function fillStores(folder: string): void {
  const memory = createMemoryStore({ filePath: join(folder, MEMORY) });
  memory.importData(fileOf(manyTerms(TERM_COUNT), { candidates: manyTerms(20, { status: 'pending' }) }));
  memory.close();
  const products = createProductKnowledgeStore({ databasePath: join(folder, PRODUCTS) });
  for (let number = 0; number < PRODUCT_COUNT; number++) addApproved(products, numberedProduct(number, 2, 20));
  products.close();
}

export async function returningSeller(t: Test) {
  const standIns = await startTestStandIns();
  const options = { env: { MORVIK_MEMBERSHIP_URL: standIns.membership.url }, network: standIns.network };
  const sound = temporaryFolder(t);
  const first = await startedHost(t as TestContext, { ...options, userData: sound });
  await setUp(first);
  await first.quit();
  fillStores(sound);
  t.after(standIns.close);

  /** The receipt of the agreement lies in the folder already. */
  const prepare = (test: Test, userData: string) =>
    prepareHost(test as TestContext, { ...options, userData, firstStart: true });

  /** Starts on the folder, saves settings and a term, and sells. Fails if the start does not end at the home screen. */
  async function startAndSell(test: Test, userData: string): Promise<Start> {
    const run = prepare(test, userData);
    const { platform, ask } = run;
    let started = false;
    void run.start().then(() => (started = true));
    await until(() => started || platform.window('agreement'));
    if (!started) return { told: ['agreement'], lacks: [] };
    assert.deepEqual(platform.dialogs.errors, []);

    const reply = await ask('getBootstrap');
    const { settings, membership, memory, productKnowledge, presenterProfiles, credentialStatuses } = reply;
    const alerts = new AlertsRecord();
    alerts.noteStartUp(reply);
    const lacks = {
      settings: settings.outputDeviceId !== CABLE,
      'sign-in': !membership.authenticated,
      key: !credentialStatuses.qwen.configured,
      terms: memory.summary.total < TERM_COUNT,
      products: productKnowledge.entries.length < PRODUCT_COUNT,
      profiles: presenterProfiles.profiles.length === 0,
    };
    const alert = alerts.mostUrgent();
    const told: string[] = alert ? [alert] : [];
    if (memory.recovery.requiresAcknowledgement) told.push('memory');

    await ask('saveSettings', settings);
    const { entry } = await ask('upsertMemory', term('青松', 'Green Pine'));
    await ask('removeMemory', entry.id);
    if (memory.recovery.requiresAcknowledgement) await ask('acknowledgeMemoryRecovery', { confirmed: true });
    if (!lacks['sign-in'] && !lacks.key) await sell(run);
    await run.quit();
    return { told, lacks: Object.entries(lacks).flatMap(([what, lacking]) => (lacking ? [what] : [])) };
  }

  return {
    sound,
    files: globSync('**', { cwd: sound }).filter((file) => statSync(join(sound, file)).isFile()),
    /** A fresh copy of her folder. */
    copyFolder(test: Test): string {
      const userData = temporaryFolder(test);
      cpSync(sound, userData, { recursive: true });
      return userData;
    },
    prepare,
    startAndSell,
  };
}
