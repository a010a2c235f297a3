// `npm run long -- slow-uplink`: the seller talks on through an outage of 90 seconds, and then all of it has to go up a line
// of 2 Mbit/s. The transcript must have every sentence, and the viewers must hear each of them once, whole and in order.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { until } from '../../desktop/src/base/testing/until.ts';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { durationMs } from '../../stand-ins/wav.ts';
import { heardSentences, withPilot } from '../audio/voices/pilot-tones.ts';
import { startReadySeller } from '../harness/ready-seller.ts';
import type { Recording } from '../harness/virtual-audio.ts';
import { listed } from '../live/sale.ts';

const UPLINK = 2_000_000 / 8;
const OUTAGE_MS = 90_000;
const TONES = 8;
/** A backlog is spoken up to 1.5 times faster, with shorter pauses. */
const LEAST_SHARE_HEARD = 0.6;

const script = saleScript();
const sale = script.sentences.map((sentence, index) => ({
  ...sentence,
  sound: withPilot(sentence.sound, index % TONES),
}));

/** Waits until the cable has been silent for three seconds. */
async function untilSilent(cable: Recording): Promise<void> {
  const isSilent = ({ samples, sampleRate }: ReturnType<Recording['sound']>) =>
    samples.subarray(-3 * sampleRate).every((sample) => Math.abs(sample) < 300);
  do await sleep(1000);
  while (!isSilent(cable.sound()));
}

for (const road of ['qwen', 'volcengine'] as const)
  test(`an outage of 90 seconds over a slow uplink loses nothing (${road})`, async (t) => {
    const speech = { timeScale: 1, script: { ...script, sentences: sale } };
    const seller = await startReadySeller(t, { uplink: UPLINK, speech });
    await seller.prepare(road, { outputMode: 'voice' });
    seller.audio.addRoomNoise();
    const cable = await seller.audio.recordCable(48_000);
    await seller.start();
    await seller.say(0);
    await listed(seller, sale.slice(0, 1));
    await untilSilent(cable);

    const lines = Object.values(seller.standIns.lines!);
    for (const line of lines) line.cut();
    const backAtMs = performance.now() + OUTAGE_MS;
    let said = 1;
    for (; performance.now() < backAtMs; said++) await seller.say(0);
    for (const line of lines) line.restore();

    const rows = seller.main.locator('#translation-history-list .sentence-row');
    await until(async () => (await rows.count()) >= said, 180_000);
    console.log(
      `${said} sentences in the transcript ${Math.round((performance.now() - backAtMs) / 1000)} s after the outage`,
    );
    await listed(seller, sale.slice(0, said));
    await untilSilent(cable);
    const heard = heardSentences(await cable.stop(), TONES).filter(({ soundingMs }) => soundingMs > 50);
    assert.deepEqual(
      heard.map(({ sentence }) => sentence),
      Array.from({ length: said }, (_, index) => index % TONES),
    );
    for (const [index, { soundingMs }] of heard.entries())
      assert.ok(soundingMs > LEAST_SHARE_HEARD * durationMs(sale[index]!.sound), `sentence ${index}: ${soundingMs} ms`);
    await seller.stop();
  });
