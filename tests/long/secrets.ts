// Plants keys, a password, tokens and a spoken sentence in the real application, and drives the roads that could leak
// them. Then it searches every file, export, report and log, and all that was sent to a page, a process or a peer.
import assert from 'node:assert/strict';
import { mkdirSync, rmSync } from 'node:fs';
import { join, matchesGlob } from 'node:path';
import { after, test } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { TOKEN_PREFIX } from '../../stand-ins/membership/state.ts';
import { pressClosingButton } from '../harness/pages.ts';
import { startReadySeller } from '../harness/ready-seller.ts';
import { withBridge } from '../harness/started-application.ts';
import { stepsIn } from '../harness/steps.ts';
import { Places } from '../secrets/places.ts';
import { CLEAN_PLACES, EXPECTATIONS, PLANTED, plantedScript } from '../secrets/planted.ts';
import { ROADS } from '../secrets/roads.ts';
import { finderOf } from '../secrets/search.ts';

/**
 * The steps run in order on one desktop folder and pour all they see into one shared collection,
 * which only the last test searches. The first run walks each road and exports in mid-sale until
 * it is killed; a second run then starts on the files it left. After each road, and around the
 * kill and the restart, the files are looked at again. The last test adds what the tap and the
 * peers received, and compares the places of each secret with its list of expected places.
 */
type Run = Awaited<ReturnType<typeof withBridge>>;

const tapFolder = temporaryFolder({ after });
/**
 * Every Node process that inherits these variables loads the tap before its own code. Both runs
 * get the same environment, so one tap folder serves both.
 */
const environment = {
  NODE_OPTIONS: `--import=${import.meta.resolve('../secrets/host-tap.ts')}`,
  TINGFAN_TAP_FOLDER: tapFolder,
};
const seller = await startReadySeller({ after }, { speech: { script: plantedScript() } }, { environment });
const { desktop, standIns } = seller;
const membershipRequests = standIns.membership.watchRequests();
/**
 * A recursive mkdirSync returns the first folder it had to create. Only "exports" is missing here,
 * so that is the exports folder itself; with a missing parent it would be the parent.
 */
const exportFolder = mkdirSync(join(desktop.folder, 'exports'), { recursive: true })!;
const gatewayTokens: string[] = [];
const places = new Places();
const step = stepsIn(seller.main);

/** The desktop's folder holds the user's folder, the home folder, the temporary folder and the exports. */
async function lookAtFiles(): Promise<void> {
  // Repeated after each road, because a later step may rewrite or remove a file that held a secret
  // for a while.
  places.addFiles(desktop.folder);
  await places.addDecrypted(desktop.userData);
}

async function exportEverything({ ask, chooseFile }: Run, runName: string): Promise<void> {
  // Sessions without entries are passed over. If none has any, the next line throws, so an empty
  // history cannot pass for an exported one.
  const [history] = (await ask('listTranslationHistory')).filter(({ entryCount }) => entryCount > 0);
  await ask('getTranslationHistory', history!.id);
  // These are functions, so that each export starts only in its turn and one file dialog is open
  // at a time.
  const exports = {
    history: () => ask('exportTranslationHistory', history!.id),
    terms: () => ask('exportMemory'),
    products: () => ask('exportProductKnowledge'),
    rules: () => ask('exportMarketCompliance'),
    acceptance: () => ask('exportLiveAcceptance', { tiktokAccountAvailable: true }),
    metrics: () => ask('exportSessionMetrics', 'recent'),
    log: () => ask('exportLogs'),
    report: () => ask('exportSupportReport'),
  };
  for (const [name, write] of Object.entries(exports)) {
    // The result tells whether the dialog was cancelled, so an export ends only after a file was
    // chosen. Awaiting it before choosing would wait forever.
    const [{ canceled }] = await Promise.all([write(), chooseFile(join(exportFolder, `${name}-${runName}`))]);
    assert.equal(canceled, false, name);
  }
  await ask('submitSupportReport');
  // The gateway token is not planted but read from the running application. It is collected in
  // both runs, so that the search covers the token of each.
  gatewayTokens.push((await ask('getBootstrap')).directGateway.gatewayToken);
}

for (const [name, walk] of Object.entries(ROADS))
  step(name, async () => {
    await walk(seller);
    await lookAtFiles();
    // A report holds only the last records of the log, so each road gets one.
    const report = join(exportFolder, `report after ${name}`);
    await Promise.all([
      seller.ask('exportSupportReport'),
      seller.chooseFile(report),
      seller.ask('submitSupportReport'),
    ]);
  });

step('every export in mid-sale, then a kill', async () => {
  await exportEverything(seller, 'live');
  await seller.kill();
  // The output is taken after the kill, when nothing more can be written to it.
  places.add('output', seller.output());
  await lookAtFiles();
});

step('a start with the agreement and all the secrets on disk, every export again, and a quit', async () => {
  // Without this file the next start has to ask for the agreement again, while the secrets of the
  // first run are already on disk.
  rmSync(join(desktop.userData, 'startup-privacy-consent.json'));
  const application = await desktop.launch({ standIns, environment });
  const agreement = await application.page('agreement');
  // This look comes before the agreement is accepted, and so catches what the start alone has
  // written.
  await lookAtFiles();
  await pressClosingButton(agreement, '同意');
  await exportEverything(await withBridge(application), 'restarted');
  assert.equal(await application.quit(), 0);
  places.add('output', application.output());
  await lookAtFiles();
});

/** The tokens of the service that arrived at that peer. */
const tokensIn = (requests: unknown) => [
  ...new Set(JSON.stringify(requests).match(RegExp(`${TOKEN_PREFIX}[\\w-]+`, 'g'))),
];

/**
 * Gives the patterns that match no name. It serves twice: for expected places that were never
 * seen, and for allowed places where a secret did not turn up.
 */
const unmatched = (patterns: readonly string[], names: readonly string[]) =>
  patterns.filter((pattern) => !names.some((name) => matchesGlob(name, pattern)));

test('each secret is found in all of its places, and in no other', async (t) => {
  // The tap and the peers are added last, once both runs have ended and nothing more can arrive.
  places.addFiles(tapFolder);
  places.addRequests(standIns);
  places.add('peer membership', ...membershipRequests);
  t.diagnostic(`${places.names().length} places are searched.`);
  // The issued tokens are known only from what the peers received. If none arrived, match gives
  // null and the set made from it is empty, so the list is empty and no error is thrown.
  const secrets = {
    ...PLANTED,
    membershipToken: tokensIn(membershipRequests),
    providerToken: tokensIn(standIns.qwen.connections.map(({ headers }) => headers)),
    anyIssuedToken: TOKEN_PREFIX,
    gatewayToken: gatewayTokens,
  };
  // A place that was never collected would have no hits and look free of secrets, so its presence
  // is checked first.
  await t.test('the places without a secret were seen', () =>
    assert.deepEqual(unmatched(CLEAN_PLACES, places.names()), []),
  );
  for (const [name, values] of Object.entries(secrets))
    await t.test(name, () => {
      const allowed = EXPECTATIONS[name as keyof typeof secrets];
      // A secret is one string or a list of them; flat turns both into one list.
      const hits = places.search(finderOf(...[values].flat()));
      const leaks = [...hits].filter(([place]) => !allowed.some((pattern) => matchesGlob(place, pattern)));
      // Both directions count. With "a*" and "b" allowed and hits in "a1" and "c", the leak is "c"
      // and "b" is missing.
      assert.deepEqual({ leaks, missingFrom: unmatched(allowed, [...hits.keys()]) }, { leaks: [], missingFrom: [] });
    });
});
