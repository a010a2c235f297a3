// What support can still learn about a session whose host was killed, in the real application.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { readJson } from '../../desktop/src/base/durable-json.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { startedHost } from '../../desktop/src/host/testing/started-host.ts';
import type { SessionMetricsSnapshot } from '../../desktop/src/shared/session-control/metrics/metrics-snapshot.ts';
import { startReadySeller } from '../harness/ready-seller.ts';
import { listed, SALE } from './sale.ts';

test('the next start exports the witness chain and the reconnect of a killed Volcengine session', async (t) => {
  const seller = await startReadySeller(t);
  const { userData } = seller.desktop;
  const checkpoint = () =>
    readJson(join(userData, 'session-metrics-latest.json'), null) as { snapshot: SessionMetricsSnapshot };
  await seller.prepare('volcengine', { outputMode: 'subtitles' });
  await seller.start();
  await seller.say(0);
  await listed(seller, SALE.slice(0, 1));
  seller.standIns.volcengineAst.connections.at(-1)!.strike({ kind: 'drop' });
  await until(() => checkpoint().snapshot.connection.recoveries > 0);
  await seller.kill();

  const { ask, platform, quit } = await startedHost(t, { userData });
  const filePath = (platform.dialogs.chosenFile = join(userData, 'exported.json'));
  await ask('exportSessionMetrics', 'recent');
  // Before the desktop removes the folder.
  await quit();
  assert.partialDeepStrictEqual(readJson(filePath, null), {
    endedAt: null,
    connection: { disconnections: 1, recoveries: 1 },
    providerActualDial: { connectionGeneration: 1 },
    providerIngressWhileOutputGateClosed: { connectionGeneration: 1 },
    audio: { providerHandshakeResponseEvents: 2, firstProviderPostIngressResponseGeneration: 1 },
    evidenceBoundary: { collectorState: 'recovered-incomplete', malformedEventsIgnored: 0 },
  });
});
