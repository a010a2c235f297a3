// What the seller and support can still learn about a session whose host was killed, in the real application.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { readJson } from '../../desktop/src/base/durable-json.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { prepareHost } from '../../desktop/src/host/testing/started-host.ts';
import { createProtectedStrings } from '../../desktop/src/platform/chromium/protected-strings.ts';
import type { SessionMetricsSnapshot } from '../../desktop/src/shared/session-control/metrics/metrics-snapshot.ts';
import { startReadySeller } from '../harness/ready-seller.ts';
import { listed, SALE, savedOnDisk } from './sale.ts';

test('the next start knows of the kill, and has the transcript, the witness chain and the reconnect', async (t) => {
  const seller = await startReadySeller(t);
  const { userData } = seller.desktop;
  // Reads the file anew on each call, because the running host keeps replacing it.
  const checkpoint = () =>
    readJson(join(userData, 'session-metrics-latest.json'), null) as { snapshot: SessionMetricsSnapshot };
  await seller.prepare('volcengine', { outputMode: 'subtitles' });
  await seller.start();
  await seller.say(0);
  await listed(seller, SALE.slice(0, 1));
  // The drop comes after the first sentence is listed, so the session has a finished translation
  // before it has to reconnect.
  seller.standIns.volcengineAst.connections.at(-1)!.strike({ kind: 'drop' });
  // A killed host writes nothing more, so the reconnect must already be in the checkpoint file
  // before the kill.
  await until(() => checkpoint().snapshot.connection.recoveries > 0);
  // The same holds for the transcript: a sentence shown in the list may not have reached the disk
  // yet.
  await savedOnDisk(seller, SALE[0]!.translation);
  await seller.kill();

  const env = { MORVIK_MEMBERSHIP_URL: seller.standIns.membership.url };
  // The second host starts on the folder that the killed one left, with the membership service
  // still at the same address.
  const { ask, platform, start, quit } = prepareHost(t, { userData, env });
  // Set before `start`, so that the new host works from its first read with Chromium's protected
  // strings on that same folder.
  Object.assign(platform, { protectedStrings: createProtectedStrings(() => userData) });
  await start();
  assert.equal((await ask('getBootstrap')).previousRunUnclean, true);
  const [record] = await ask('listTranslationHistory');
  const transcript = await ask('getTranslationHistory', { id: record!.id });
  // The session never came to its end, so its status is `interrupted`, yet the finished sentence
  // is there.
  assert.partialDeepStrictEqual(transcript, { status: 'interrupted', entries: [{ text: SALE[0]!.translation }] });
  // One path serves twice: the save dialog answers with it, and the test reads the export from it.
  const filePath = (platform.dialogs.chosenFile = join(userData, 'exported.json'));
  await ask('exportSessionMetrics', 'recent');
  // Before the desktop removes the folder.
  await quit();
  // The numbers follow from the single drop: one disconnection, one recovery, and two handshakes,
  // for the first connection and the one that replaced it. `endedAt` is null because no stop was
  // ever recorded.
  assert.partialDeepStrictEqual(readJson(filePath, null), {
    endedAt: null,
    connection: { disconnections: 1, recoveries: 1 },
    providerActualDial: { connectionGeneration: 1 },
    providerIngressWhileOutputGateClosed: { connectionGeneration: 1 },
    audio: { providerHandshakeResponseEvents: 2, firstProviderPostIngressResponseGeneration: 1 },
    evidenceBoundary: { collectorState: 'recovered-incomplete', malformedEventsIgnored: 0 },
  });
});
