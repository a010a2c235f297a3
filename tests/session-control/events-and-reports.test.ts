// What a page's events become, and that nothing private reaches the metrics, the reports or the service.
import assert from 'node:assert/strict';
import fs, { mkdirSync, readFileSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256Digest } from '../../desktop/src/base/digest.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { progressPoint } from '../../desktop/src/session-control/metrics/testing/sample-events.ts';
import { TOKEN_PREFIX } from '../../stand-ins/membership/state.ts';
import { ROADS, sessionHost } from './session-host.ts';

/**
 * Lies directly in the user data folder. Tests read it there, or put a folder in its place to make
 * writing fail.
 */
const CHECKPOINT = 'session-metrics-latest.json';
const PROGRESS = 'translation.progress_snapshot';

test('a progress point counts only from the main page, for the open session, and in order', async (t) => {
  const { ask, start, platform, records } = await sessionHost(t, 'byok');
  const { id } = await start();
  const event = (sessionId: string, elapsedMs: number) => ({
    type: PROGRESS,
    detail: { ...progressPoint(elapsedMs), sessionId },
  });
  const accepted = async (value: object) => (await ask('recordEvent', value)).accepted;
  assert.equal(await accepted(event(id, 5000)), true);
  // The same elapsed time again is not progress, so a repeated point is refused.
  assert.equal(await accepted(event(id, 5000)), false);
  // From here on 10,000 is used where the order would be right, so that the refusal must come from
  // the foreign session or the wrong sender.
  assert.equal(await accepted(event('desktop-1-1', 10_000)), false);
  assert.equal(await accepted(event(id, -1)), false);
  const fromFrame = platform.window('main')!.requestFrom({ topFrame: false }, 'recordEvent', event(id, 10_000));
  assert.deepEqual(await fromFrame, { accepted: false });
  // A frame inside the main page gets a plain refusal, but another window gets an error.
  await assert.rejects(platform.window('overlay')!.request('recordEvent', event(id, 10_000)), /只允许由主控制窗口/);
  // Of all these attempts only the accepted one may leave a record.
  assert.equal((await records(/progress_snapshot/)).length, 1);
});

test('any other event is logged as sent, except the two that must not reach the log', async (t) => {
  const { ask, start, records } = await sessionHost(t, 'byok');
  await start();
  // Covers a missing type, one that is too long, one that plain objects inherit as a property
  // name, a detail that is no object, and the two types that are kept out of the log.
  const events = [
    {},
    { type: 'x'.repeat(120), detail: null },
    { type: 'constructor' },
    { type: 'provider.error', detail: 'no record' },
    { type: 'blind_test.segment_freeze_bound' },
    { type: 'local_analysis.transcript' },
  ];
  // None of the six is acknowledged, although four of them are logged: the answer does not tell
  // whether an event was written down.
  for (const event of events) assert.deepEqual(await ask('recordEvent', event), { accepted: false });
  // A missing type becomes event, 120 letters are cut to 80, and a missing or null detail becomes
  // an empty object, while a string stays as it was.
  assert.deepEqual(
    (await records(/^renderer\./)).map(({ type, detail }) => [type, detail]),
    [
      ['renderer.event', {}],
      [`renderer.${'x'.repeat(80)}`, {}],
      ['renderer.constructor', {}],
      ['renderer.provider.error', 'no record'],
    ],
  );
  // An unknown type alone does not count as malformed, or the figure would be higher than one.
  assert.equal((await ask('getSessionMetrics'))?.evidenceBoundary.malformedEventsIgnored, 1);
});

test('while the checkpoint cannot be written, the seller is warned and no progress point is acknowledged', async (t) => {
  const { ask, start, clock, pushed, userData } = await sessionHost(t, 'byok');
  // A folder under the file's name makes the write fail without any change of permissions, and
  // removing it later is enough to repair the path.
  mkdirSync(join(userData, CHECKPOINT));
  const { id: sessionId } = await start();
  const report = (elapsedMs: number) =>
    ask('recordEvent', { type: PROGRESS, detail: { ...progressPoint(elapsedMs), sessionId } });
  await until(() => pushed('onOperationalWarning').length);
  assert.partialDeepStrictEqual(pushed('onOperationalWarning'), [{ code: 'session-metrics-write' }]);
  // The page must not take a point for saved while it exists in memory only.
  assert.deepEqual(await report(5000), { accepted: false });
  rmdirSync(join(userData, CHECKPOINT));
  // Gives the host's timers half a second to try the checkpoint again, now that the path is free.
  await clock.advance(500);
  let elapsedMs = 5000;
  // Every try reports a later time, 10,000, then 15,000 and so on, because a repeated one would be
  // refused for its order even after the checkpoint has recovered.
  await until(async () => (await report((elapsedMs += 5000))).accepted);
});

test('an uncaught exception saves the latest figures before anything else can run', async (t) => {
  const { ask, start, process, userData } = await sessionHost(t, 'byok');
  await start();
  await ask('recordEvent', { type: 'provider.error' });
  // Node emits this event synchronously, ahead of the handlers for the exception. The file is read
  // in the same turn, without an await, so a save that was merely scheduled would not be there
  // yet.
  process.emit('uncaughtExceptionMonitor', new Error('broken'));
  assert.partialDeepStrictEqual(JSON.parse(readFileSync(join(userData, CHECKPOINT), 'utf8')), {
    snapshot: { audio: { providerErrorEvents: 1 } },
  });
});

/**
 * Each value is searched for literally in the finished texts, so it must be distinctive and
 * contain nothing that JSON would escape.
 */
const PLANTED = {
  key: 'sk-planted0key0123456789',
  channel: 'planted_channel',
  device: 'planted-device-id',
  path: 'planted-folder',
  shop: '种下的店名',
  sentence: '这件衣服今天只要九十九',
};

for (const road of ROADS)
  test(`nothing planted in a ${road} session reaches the metrics, the report or the service`, async (t) => {
    const { ask, start, services, platform, service, userData } = await sessionHost(t, road);
    const { key, channel, device, shop, sentence } = PLANTED;
    // Only the folder name is planted. The whole path would never be found, as JSON doubles its
    // backslashes.
    const path = `C:\\Users\\${PLANTED.path}\\a.txt`;
    await ask('saveCredentials', 'qwen', { apiKey: key });
    await ask('saveSettings', {
      ...services.settings.current(),
      microphoneId: device,
      outputDeviceId: device,
      memoryScope: { shop },
      publicChat: { channel, answers: { price: sentence } },
    });
    // The shop travels with the start request as well as in the settings, so both ways into a
    // session are covered.
    const { id } = await start({ memoryScope: services.settings.current().memoryScope });
    const { gatewayToken } = services.directGatewayConnection;
    const detail = { apiKey: key, note: `token=${gatewayToken}`, where: path, sourceText: sentence, message: sentence };
    // The private fields come along with a valid provider and code, so the event cannot be dropped
    // as a whole for being malformed.
    await ask('recordEvent', {
      type: 'provider.error',
      detail: { ...detail, provider: 'qwen', code: 'DIRECT_NOT_ENABLED' },
    });
    // The same private fields hang on an otherwise valid progress point, which is logged and so
    // must lose them on the way.
    await ask('recordEvent', { type: PROGRESS, detail: { ...progressPoint(5000), sessionId: id, ...detail } });
    await ask('recordEvent', { type: 'local_analysis.transcript', detail: { sourceText: sentence } });
    await ask('stopRuntime');

    async function exported(member: 'exportSupportReport' | 'exportSessionMetrics'): Promise<string> {
      // The file has to be chosen before the request, since the export asks the dialog for it.
      const filePath = (platform.dialogs.chosenFile = join(userData, `${member}.json`));
      assert.partialDeepStrictEqual(await ask(member, 'recent'), { canceled: false, filePath });
      return readFileSync(filePath, 'utf8');
    }
    assert.equal((await ask('submitSupportReport')).ticketNo, 'T000001');
    const { report: cloud } = service.state.tickets[0]!;
    const files = {
      checkpoint: readFileSync(join(userData, CHECKPOINT), 'utf8'),
      metrics: await exported('exportSessionMetrics'),
      report: await exported('exportSupportReport'),
      cloud: JSON.stringify(cloud),
    };
    // Six planted values, the gateway's token and the prefix of the service's tokens are looked
    // for in four texts, which makes 32 checks on each road.
    for (const [name, text] of Object.entries(files))
      for (const secret of [...Object.values(PLANTED), gatewayToken, TOKEN_PREFIX])
        assert.equal(text.includes(secret), false, `${secret} is in the ${name}`);

    // Keeps the test from passing on an empty report. Names, counts and digests stand in for the
    // values: the shop appears as a field that is set, the one answer as a count, and the session
    // as the digest of its id.
    assert.partialDeepStrictEqual(JSON.parse(files.report), {
      currentConfiguration: { microphoneSelected: true, memoryScopeFieldsSet: ['shop'], publicChatAnswerCount: 1 },
      credentials: { qwen: { configured: true, presentFields: ['apiKey'] } },
      sessionDiagnostics: { current: null, recent: { lifecycleComplete: true, sessionReference: sha256Digest(id) } },
      recentEvents: [{ type: `renderer.${PROGRESS}`, sessionReference: sha256Digest(id) }],
    });
    // The cloud report does not pass the provider's code on as it came: DIRECT_NOT_ENABLED arrives
    // as HOSTED_UNAVAILABLE.
    assert.partialDeepStrictEqual(cloud, {
      recentEvents: [{ type: 'runtime.started' }, { type: 'provider.error', detail: { code: 'HOSTED_UNAVAILABLE' } }],
    });
  });

test('a start that the membership service refuses is in the report, with its code', async (t) => {
  const { ask, start, service } = await sessionHost(t, 'platform');
  // Applies to the next request on this route. The start fails before there is a session, so the
  // report has to take the code from the failed start itself.
  service.state.next['POST platform-sessions'] = { code: 'WALLET_INSUFFICIENT', status: 402 };
  await assert.rejects(start());
  await ask('submitSupportReport');
  assert.partialDeepStrictEqual(service.state.tickets[0]!.report, {
    recentEvents: [{ type: 'runtime.start_failed', detail: { code: 'WALLET_INSUFFICIENT' } }],
  });
});

test('a key that belongs to a saved connection is in the report, without the key', async (t) => {
  const { ask, platform, userData } = await sessionHost(t, 'byok');
  const request = { name: '豆包', protocolKind: 'seed-liveinterpret-2.0-ast-v4' } as const;
  // A new connection is added at the end of the list, which is how its id is found.
  const connectionId = (await ask('saveApiConnection', request)).connections.at(-1)!.id;
  await ask('saveApiConnectionCredentials', { connectionId, credentials: { apiKey: PLANTED.key } });
  platform.dialogs.chosenFile = join(userData, 'report.json');
  await ask('exportSupportReport');
  const report = readFileSync(platform.dialogs.chosenFile, 'utf8');
  // The key was saved for the connection and not for the provider, yet the provider it belongs to
  // must count as configured and ready.
  assert.partialDeepStrictEqual(JSON.parse(report), {
    credentials: { volcengine: { configured: true, presentFields: ['apiKey'] } },
    providers: { volcengine: { credentialReady: true } },
  });
  assert.equal(report.includes(PLANTED.key), false);
});

test('an export needs something to export and a chosen file, and the log is copied before its own record', async (t) => {
  const { ask, platform, userData, services, records } = await sessionHost(t, 'byok');
  // No session has been started in this test, so neither a current nor a recent one exists.
  await assert.rejects(ask('exportSessionMetrics'), { message: '当前没有正在运行的直播会话' });
  await assert.rejects(ask('exportSessionMetrics', 'recent'), { message: '当前没有最近一场直播指标' });
  await assert.rejects(ask('getSessionMetrics', 'all'), { message: '指标范围只允许 current 或 recent' });
  // No file has been chosen yet, which the host treats as a cancelled dialog and not as an error.
  for (const member of ['exportLogs', 'exportSupportReport'] as const)
    assert.deepEqual(await ask(member), { canceled: true });

  platform.dialogs.chosenFile = join(userData, 'copy.jsonl');
  await ask('exportLogs');
  // A single record, so the cancelled attempts above have left none.
  assert.deepEqual(
    (await records(/exported/)).map(({ detail }) => detail),
    [{ filename: 'copy.jsonl' }],
  );
  const copy = readFileSync(platform.dialogs.chosenFile, 'utf8');
  // Taking the copy out of the log must leave exactly one line, the record of this export. Had the
  // record been written first, it would be in the copy and nothing would remain.
  assert.match(readFileSync(services.logger.file, 'utf8').replace(copy, ''), /^[^\n]*logs\.exported[^\n]*\n$/);
});

test('an export onto a slow disk or share does not hold up the host, whose sound would stop', async (t) => {
  const { ask, start, platform, userData } = await sessionHost(t, 'byok');
  await start();
  // Without a replacement the mock still calls the real function, so the host works as usual and
  // each blocking write is merely noted.
  const blocking = t.mock.method(fs, 'writeFileSync');
  for (const member of ['exportLogs', 'exportSupportReport', 'exportSessionMetrics'] as const) {
    const filePath = (platform.dialogs.chosenFile = join(userData, member));
    assert.partialDeepStrictEqual(await ask(member), { canceled: false, filePath });
    const written = blocking.mock.calls.map((call) => String(call.arguments[0]));
    // The calls add up over the three exports, and blocking writes to other files are allowed, so
    // only paths that begin with the chosen one count. That also catches a temporary file whose
    // name extends it.
    assert.deepEqual(
      written.filter((path) => path.startsWith(filePath)),
      [],
    );
  }
});
