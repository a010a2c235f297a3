/*
 * Runs the priority check against scripted providers, with no network and no real keys. Each row
 * of the table gives the behaviour of Volcengine and Qwen, then the expected choice, the overall
 * reason and the reason of each provider. The two stubs turn those words into a key status, a
 * probe result or a thrown error. The comparison is partial, so fields of the result that a row
 * does not mention are free to change.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { codedError } from '../../shared/errors.ts';
import { probeProviderPriority } from './provider-priority.ts';

/** "passes", "mute" (no separate voice), "no key", "locked" (the key cannot be read), or a probe's failure code. */
const cases = [
  ['passes', 'network', 'volcengine', 'none', ['none', 'none']],
  ['mute', 'passes', 'qwen', 'provider_rejected', ['provider_rejected', 'none']],
  ['authentication', 'passes', 'qwen', 'probe_auth_rejected', ['probe_auth_rejected', 'none']],
  ['no key', 'no key', null, 'all_providers_unavailable', ['credentials_missing', 'credentials_missing']],
  ['locked', 'timeout', null, 'all_providers_unavailable', ['provider_rejected', 'probe_timeout']],
] as const;
for (const [volcengine, qwen, activeProvider, reasonCode, reasonCodes] of cases)
  test(`Volcengine "${volcengine}" and Qwen "${qwen}" choose ${activeProvider}`, async () => {
    // The keys must equal the provider ids, because the stubs look up their behaviour by the id
    // they are given.
    const script = { volcengine, qwen };
    const result = await probeProviderPriority({
      async getCredentialStatus(provider) {
        if (script[provider] === 'locked') throw new Error('locked');
        return { configured: script[provider] !== 'no key' };
      },
      async probeProvider(provider) {
        const behaviour = script[provider];
        // Any other word is thrown as a failure code. In the first row Qwen would fail with
        // "network", yet its expected reason is "none", which shows that it was not asked.
        if (behaviour !== 'passes' && behaviour !== 'mute') throw codedError(behaviour);
        return { ok: true, actualProviderCall: true, latencyMs: 5, splitTtsReady: behaviour === 'passes' };
      },
    });
    const fallbackUsed = activeProvider === 'qwen';
    assert.partialDeepStrictEqual(result, { activeProvider, reasonCode, reasonCodes, fallbackUsed });
  });
