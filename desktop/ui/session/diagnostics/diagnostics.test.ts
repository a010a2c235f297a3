/*
 * Runs whole sessions on a simulated rig and checks what they record and what the seller is told.
 * The first tests compare configuration fingerprints, the middle ones let text or voice stay away
 * and return, and the last counts the evidence for each connection. Time passes through the rig's
 * `wait`, so the lengths of the waits matter: they have to reach the thresholds of the code under
 * test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_PROVIDER_CONFIGS } from '../../../src/shared/providers/provider-configs.ts';
import { platformTextRig, QWEN, ROADS, SessionRig, VOLCENGINE } from '../testing/session-rig.ts';

/**
 * Gives undefined when no fingerprint was recorded, which the test of the unusable address relies
 * on.
 */
async function fingerprintOf(rig: SessionRig) {
  await rig.until(rig.begin());
  await rig.stop();
  return rig.recorded('runtime.ai_configuration_fingerprint')[0];
}

test('other terms change only their hash and that of the whole configuration', async () => {
  const memoryContext = { enabled: false, appliedCount: 1, phrases: { 特价: 'on offer' } };
  const usual = (await fingerprintOf(new SessionRig(QWEN)))!;
  const other = (await fingerprintOf(new SessionRig(QWEN, { memoryContext })))!;
  // The comparison is by identity, so a policy object counts as unchanged only if both records
  // hold the very same object.
  const changed = Object.keys(usual).filter((field) => usual[field] !== other[field]);
  assert.deepEqual(changed, ['terminologyHash', 'configurationHash']);
});

test('an address with a query is kept out of the log, and the session starts without a fingerprint', async () => {
  // The query could carry a secret, as the token here stands for.
  const qwen = { ...DEFAULT_PROVIDER_CONFIGS.qwen, realtimeWsUrl: 'wss://relay.example/realtime?token=1' };
  const rig = new SessionRig({ ...QWEN, providerConfigs: { ...DEFAULT_PROVIDER_CONFIGS, qwen } });
  assert.equal(await fingerprintOf(rig), undefined);
  assert.equal(rig.recorded('runtime.ai_configuration_fingerprint_unavailable').length, 1);
});

test('the seller is told once when speech stays untranslated, and once when it flows again', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.onlyWrites = true;
  await rig.speak();
  // 20 seconds is more than the 15 after which a stage counts as stuck.
  await rig.wait(20_000);
  rig.provider.onlyWrites = false;
  await rig.say(3);
  const notices = rig.messages.filter((message) => message.includes('翻译进度'));
  // One notice for the halt and one for the recovery; repeated checks in between must not add
  // more.
  assert.equal(notices.length, 2);
  assert.match(notices.join(), /暂未更新.*恢复/);
  await rig.stop();
});

test('the seller is told of a voice that stays away, until it comes again, but not of one odd sentence', async () => {
  const rig = await new SessionRig(QWEN).start();
  const say = async (sentences: number, voice: boolean) => {
    for (let said = 0; said < sentences; said++) {
      rig.provider.withoutVoice = !voice;
      await rig.say();
      await rig.wait(3000);
    }
    return rig.session.standingFault;
  };
  // One sentence without a voice followed by a long silence is not enough: the monitor wants two
  // such sentences, however much time passes.
  await say(1, false);
  await rig.wait(30_000);
  assert.equal(await say(1, true), null);
  // The five waits of 3 seconds alone add up to the monitor's default 15 seconds, and five
  // sentences are more than the two it needs.
  assert.equal(await say(5, false), 'voiceStopped');
  assert.equal(await say(1, true), null);
  await rig.stop();
});

test('the seller is told of a voice that stays away, also after one that could not be played', async () => {
  const rig = await new SessionRig(QWEN).start();
  const [graph] = rig.graphs;
  graph!.refusesToStart = true;
  await rig.say();
  graph!.refusesToStart = false;
  rig.provider.socket.hangUp();
  await rig.wait(3000);
  await rig.say();
  // Only the second sentence was played; the first met a graph that refused to start.
  assert.deepEqual(rig.spoken, [2]);
  assert.equal(rig.session.standingFault, null);
  rig.provider.withoutVoice = true;
  for (let sentence = 0; sentence < 5; sentence++) {
    await rig.say();
    await rig.wait(3000);
  }
  assert.equal(rig.session.standingFault, 'voiceStopped');
  await rig.stop();
});

// The function itself serves as the mark of the second case, so it must be passed as it is and not
// wrapped like the first.
for (const makeRig of [() => new SessionRig(ROADS['Qwen with subtitles']), platformTextRig])
  test(`text without a voice is as it should be when ${makeRig === platformTextRig ? 'another speaks' : 'nobody asked for one'}`, async () => {
    const rig = await makeRig().start();
    if (makeRig === platformTextRig) rig.provider.down.voice = true;
    rig.provider.voiceSockets[0]?.hangUp();
    await rig.say(10);
    assert.notEqual(rig.session.standingFault, 'voiceStopped');
    await rig.stop();
  });

// Two sentences are said on each connection, yet each generation may appear only once in either
// list.
test('each Volcengine connection gives its two pieces of evidence once', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  await rig.say(2);
  rig.provider.socket.hangUp();
  await rig.say(2);
  await rig.stop();
  assert.deepEqual(rig.column('provider.ingress_while_output_gate_closed_observed', 'connectionGeneration'), [1, 2]);
  assert.deepEqual(rig.column('provider.post_ingress_input_response_observed', 'connectionGeneration'), [1, 2]);
});
