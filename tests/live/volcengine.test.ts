// Volcengine's translation with a separate voice, in the real application.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { startReadySeller } from '../harness/ready-seller.ts';
import { listed, microphoneReleased, SALE, sayAndHear, sayAndRead } from './sale.ts';

// Plays one sale in three stages: the voice works, is down, and is back. Each stage sends one
// sentence, which must be heard in the first and last stage and only read in the middle one. The
// closing checks cover the whole sale: all three sentences are listed, and the translation has
// kept its one connection throughout.
test('while the voice service is away the subtitles go on, and the voice returns by itself', async (t) => {
  const seller = await startReadySeller(t);
  const { seedTts, volcengineAst } = seller.standIns;
  await seller.prepare('volcengine');
  await seller.press('show-overlay-button');
  await seller.start();
  await sayAndHear(seller, SALE[0]!);

  seedTts.faults.push(...Array.from({ length: 20 }, () => ({ kind: 'refuse', status: 503 }) as const));
  // The refusals are queued before this drop, so that a reconnect right after it already meets a
  // 503.
  seedTts.connections.at(-1)!.strike({ kind: 'drop' });
  await sayAndRead(seller, SALE[1]!);
  await seller.shows('#header-runtime', '直播继续 · 译音');
  seedTts.faults.length = 0;
  await seller.shows('#header-runtime', '真实同传中');
  await sayAndHear(seller, SALE[2]!);
  await listed(seller, SALE.slice(0, 3));

  await seller.stop();
  await microphoneReleased(seller);
  await until(() => volcengineAst.connections.every(({ closed }) => closed));
  assert.equal(volcengineAst.connections.length, 1);
  assert.deepEqual(seller.pageErrors, []);
});
