// The page's real session reports to the real host: the metrics must understand every event that is meant for them.
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { volcengineActualDialEvidence } from '../../desktop/src/providers/gateway/relays/volcengine-events.ts';
import { SAMPLE_EVENTS } from '../../desktop/src/session-control/metrics/testing/sample-events.ts';
import type { SessionPorts } from '../../desktop/ui/session/session-ports.ts';
import { VOICE_MS } from '../../desktop/ui/session/testing/qwen-turn.ts';
import { QWEN, SessionRig, VOLCENGINE } from '../../desktop/ui/session/testing/session-rig.ts';
import { sessionHost } from './session-host.ts';

type Road = typeof QWEN | typeof VOLCENGINE;

async function startSale(t: TestContext, road: Road) {
  const { ask, start, host } = await sessionHost(t, 'byok');
  const refusedTypes = new Set<string>();

  // Sends the page's event over the bridge and notes its type if it is turned down. Types without
  // a sample are not meant for the metrics, so their refusal is expected and not noted.
  // `Object.hasOwn` keeps out names that objects merely inherit.
  async function recordEvent(type: string, detail: unknown) {
    const reply = await ask('recordEvent', { type, detail });
    if (!reply.accepted && Object.hasOwn(SAMPLE_EVENTS, type)) refusedTypes.add(type);
    return reply;
  }

  /** The rig's sockets do not pass the gateway, which would report the dial. */
  function reportDial({ pathname, searchParams }: URL): void {
    if (pathname !== '/api/realtime/volcengine') return;
    const generation = Number(searchParams.get('connection_generation'));
    host.log('direct.volcengine.actual_dial_observed', volcengineActualDialEvidence('wss://example.com', generation));
  }

  // The rig's own ports with two replaced: events go to the real host, and a socket's address is
  // reported as a dial before the socket is opened. The class stands inside the function because
  // it needs this host's `recordEvent`.
  class ReportingRig extends SessionRig {
    override get ports(): SessionPorts {
      const ports = super.ports;
      const openSocket = (address: string) => {
        reportDial(new URL(address));
        return ports.media.openSocket(address);
      };
      return { ...ports, host: { ...ports.host, recordEvent }, media: { ...ports.media, openSocket } };
    }
  }

  // The host session must exist first, because its id goes to each rig. A further `resume` makes a
  // new page session on the same host session.
  const { id } = await start(road);
  const resume = () => new ReportingRig(road, { memorySessionId: id }).start();
  return { rig: await resume(), resume, ask, refusedTypes };
}

/** Four sentences, with a lost connection in the third. */
async function sell(t: TestContext, road: Road) {
  const { rig, ask, refusedTypes } = await startSale(t, road);
  await rig.say(2);
  // Speech begins, and the line drops before the sentence is done. With two sentences before it
  // and one after the wait that makes 2 + 1 + 1 = 4, the number of speech bursts expected below.
  await rig.speak();
  rig.provider.socket.hangUp();
  await rig.wait(4000);
  await rig.say();
  await rig.stop();
  await ask('stopRuntime');

  // After the stop there is no current session, so the figures come from the recent one.
  const snapshot = (await ask('getSessionMetrics', 'recent'))!;
  assert.partialDeepStrictEqual(snapshot, {
    connection: { disconnections: 1, reconnectAttempts: 1, recoveries: 1 },
    audio: { speechBurstEndedEvents: 4, inputQualityLevel: 'good', dataPathDiagnosis: 'provider-response-observed' },
    rendererStopRequested: { connectionGeneration: 2 },
    aiConfigurationFingerprint: { provider: road.provider, endpointClass: 'official' },
    evidenceBoundary: { collectorState: 'completed', malformedEventsIgnored: 0 },
  });
  assert.equal(snapshot.translationProgress?.history.length, 2);
  // The two figures must agree at 32 bytes a millisecond: 1,000 ms sent mean 32,000 bytes.
  assert.equal(snapshot.audio.sentProviderPcmBytes, snapshot.audio.sentProviderAudioMs * 32);
  return { snapshot, refusedTypes: [...refusedTypes] };
}

test('a session that was paused, and could not resume at first, is counted whole', async (t) => {
  const { rig, resume, ask } = await startSale(t, QWEN);
  const counted = async (scope?: 'recent') => (await ask('getSessionMetrics', scope))!.audio;
  await rig.say(4);
  await rig.until(rig.session.pause());
  const first = await counted();

  // This page session is paused again before a word is said. It must neither reset the counts nor
  // replace the diagnosis from the first part; `>=` allows for chunks that it may have added
  // itself.
  const failed = await resume();
  await failed.until(failed.session.pause('user_resume_failed'));
  assert.equal((await counted()).dataPathDiagnosis, 'provider-response-observed');
  assert.ok((await counted()).capturedProviderPcmChunks >= first.capturedProviderPcmChunks);

  const last = await resume();
  await last.say(1);
  await last.stop();
  await ask('stopRuntime');
  const whole = await counted('recent');
  assert.ok(whole.capturedProviderPcmChunks > first.capturedProviderPcmChunks);
  assert.ok(whole.inputQualityObservedChunks! > first.inputQualityObservedChunks!);
});

test("a Qwen session's own voice is counted from its packets to its end", async (t) => {
  const { snapshot, refusedTypes } = await sell(t, QWEN);
  // Only Volcengine sessions have a witness chain for that link.
  assert.deepEqual(refusedTypes, ['provider.translation_socket_close_requested']);
  assert.partialDeepStrictEqual(snapshot, {
    firstProviderAudioPacket: { provider: 'qwen', latencyMs: 800 },
    firstAudioScheduled: { latencyMs: 825 },
    audio: { integratedScheduledAudioMs: 4 * VOICE_MS, integratedSentenceDoneEvents: 4, integratedDroppedChunks: 0 },
  });
});

test('a Volcengine session has all three latencies, and the complete chain of its last connection', async (t) => {
  const { snapshot, refusedTypes } = await sell(t, VOLCENGINE);
  assert.deepEqual(refusedTypes, []);
  // The figures hang together: the first text at 800 ms and the first audio scheduled at 865 ms
  // give the 65 ms of `firstVisibleToAudioScheduledMs`. Dial, close request and closed socket all
  // name generation 2, the connection made after the line dropped.
  assert.partialDeepStrictEqual(snapshot, {
    firstText: { latencyMs: 800 },
    firstProviderAudioPacket: { provider: 'volcengine', latencyMs: 840 },
    firstAudioScheduled: { latencyMs: 865 },
    playbackTiming: { firstVisibleToAudioScheduledMs: 65, completedSegments: 4, outputAudioMs: 4 * VOICE_MS },
    providerActualDial: { connectionGeneration: 2 },
    providerTranslationSocketCloseRequested: { connectionGeneration: 2 },
    audio: { lastTranslationSocketClosedGeneration: 2 },
  });
});

test('the samples taken during an outage are kept, so the seller is not told that diagnostics were lost', async (t) => {
  const { rig, ask, refusedTypes } = await startSale(t, QWEN);
  await rig.wait(6000);
  // The service must be down before the socket drops, or the page could reconnect at once and
  // there would be no outage to sample.
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.wait(6000);
  rig.provider.down.translation = false;
  await rig.wait(20_000);

  assert.equal(refusedTypes.has('translation.progress_snapshot'), false);
  const { history } = (await ask('getSessionMetrics', 'current'))!.translationProgress!;
  // A sample from the outage carries generation 0, and must be accepted and kept like the others.
  assert.partialDeepStrictEqual(history[1], { generation: 0, reconnecting: true, phase: 'suppressed' });
  assert.equal(history.length, 6);
  await rig.stop();
});
