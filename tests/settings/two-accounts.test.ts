/*
 * Fills one settings folder for two accounts, opens it again and checks that neither account gets
 * what the other saved. The stores share the folder and one `getScope`, and `member.account` says
 * whose data they work on, so it has to be set before each use. Every secret begins with
 * "planted", which lets the last step search the files for it.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { readFiles } from '../../desktop/src/base/testing/folder-files.ts';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { openStoredSettings } from '../../desktop/src/host/testing/stored-settings.ts';
import { normalizeLiveContextTextConfig } from '../../desktop/src/memory/live-context/live-context-text-config.ts';
import { createMemoryProtectedStrings } from '../../desktop/src/platform/testing/memory-platform.ts';
import { createApiConnectionStore } from '../../desktop/src/providers/access/api-connection-store.ts';
import { createCredentialVault } from '../../desktop/src/providers/access/credential-vault.ts';
import { validateVodIveziCredentials } from '../../desktop/src/public-chat/relay/vodivezi-credentials.ts';
import { buildQwenRealtimeUrl } from '../../desktop/src/shared/providers/provider-configs.ts';

const protocolKind = 'qwen-livetranslate-realtime';

/**
 * Calling this twice on one folder stands for a restart: only the folder is handed on, so the
 * second set of stores depends on the files.
 */
function start(folder: string) {
  const opened = openStoredSettings(folder);
  const { getScope } = opened;
  return {
    ...opened,
    connections: createApiConnectionStore({ filePath: join(folder, 'api-connections.json'), getScope }),
    vault: createCredentialVault({
      filePath: join(folder, 'credentials.vault.json'),
      codec: createMemoryProtectedStrings(),
      getScope,
      validateVodIveziCredentials,
      normalizeLiveContextTextConfig,
    }),
  };
}

async function furnish(
  { member, consents, connections, vault, change }: ReturnType<typeof start>,
  account: string,
  config: object,
) {
  member.account = account;
  const { input, endpointDecisions } = await consents.prepareApiConnectionForSave({
    name: '主连接',
    protocolKind,
    config,
  });
  // The consents can be stored only after the save, because they belong to the saved connection.
  // Taking the first entry relies on the account having had no connection before.
  const connection = connections.save(input).connections[0]!;
  consents.replaceApiConnectionConsents(connection, endpointDecisions);
  await vault.saveConnection(connection.id, protocolKind, { apiKey: `planted-connection-${account}` });
  await vault.save('volcengine', { apiKey: `planted-provider-${account}` });
  change({ targetLanguage: 'ja' });
  return connection;
}

test('after a restart each of two accounts has only its own keys, connections and consents', async (t) => {
  const folder = temporaryFolder(t);
  const firstRun = start(folder);
  const annas = await furnish(firstRun, 'anna@shop', { realtimeWsUrl: 'wss://gateway.test/live' });
  const bens = await furnish(firstRun, 'ben@shop', { workspaceId: 'w1' });
  // Two connections but one question: a gateway address of the user's own needs consent, a
  // workspace id does not.
  assert.equal(firstRun.dialogs.questions.length, 1);

  const { member, connections, vault, consents } = start(folder);
  const customDial = {
    provider: 'qwen',
    purpose: 'translation',
    url: buildQwenRealtimeUrl(annas.config),
    connectionId: annas.id,
  } as const;
  for (const [account, own, foreign] of [
    ['anna@shop', annas, bens],
    ['ben@shop', bens, annas],
  ] as const) {
    member.account = account;
    assert.deepEqual(connections.snapshot().connections, [own]);
    assert.deepEqual(await vault.get('volcengine'), { apiKey: `planted-provider-${account}` });
    assert.deepEqual(await vault.getConnection(own.id, protocolKind), { apiKey: `planted-connection-${account}` });
    // The foreign id does exist in the same vault file, so null comes from the scope and not from
    // an unknown id.
    assert.equal(await vault.getConnection(foreign.id, protocolKind), null);
    // The address and connection id stay the same for both accounts, so the consent must hold for
    // the first and not for the second.
    assert.equal(consents.isEndpointConsentGranted(customDial), own === annas);
  }

  const files = readFiles(folder);
  const everything = JSON.stringify(files);
  // Also finds secrets that were merely encoded: `planted-provider-anna@shop` has 26 bytes, which
  // gives 35 base64 characters before the padding, well over the 16 that the pattern asks for.
  const base64Decoded = everything.replace(/[\w+/]{16,}/g, (run) => Buffer.from(run, 'base64').toString('latin1'));
  assert.doesNotMatch(everything + base64Decoded, /planted|@shop/);
  assert.doesNotMatch(JSON.stringify(files['provider-endpoint-consents.json']), /gateway/);
});
