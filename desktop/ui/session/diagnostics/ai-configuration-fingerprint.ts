// Records what a session runs with, so that two sessions can be compared. Terms, product and rules appear only as hashes.
import { defaultQwenRealtimeAddress, defaultQwenTtsAddress } from '../../../src/shared/providers/provider-configs.ts';
import type { ProviderConfigs } from '../../../src/shared/providers/provider-types.ts';
import { canonicalJsonSha256 } from '../../../src/shared/sorted-json.ts';
import { endpointIdentity } from '../routes/endpoint-identity.ts';
import type { SessionContext } from '../session-context.ts';
import { audioIngressPolicy, inputQualityPolicy, speechDetectorPolicy } from '../session-policy.ts';
import type { WindowFacts } from '../session-ports.ts';

/** The settings' configurations, with that of the planned connection in its provider's place. */
function configsFor(
  { settings, apiConnectionPlan }: SessionContext,
  purpose: 'translation' | 'voice',
): ProviderConfigs {
  // The plan may hold no connection for this purpose. Spreading a missing value adds nothing, so
  // the settings' own configurations then come back unchanged.
  const connection = apiConnectionPlan[purpose];
  return { ...settings.providerConfigs, ...(connection && { [connection.provider]: connection.config }) };
}

/**
 * The voice reuses this result when the provider speaks for itself, so `provider`, `model` and
 * `endpoint` must be filled on each path. A session that does not translate gets the word "none"
 * and a null endpoint.
 */
function translationFacts(ctx: SessionContext) {
  if (!ctx.translates) return { provider: 'none', model: 'none', endpoint: null };
  const { provider } = ctx;
  const { qwen, volcengine } = configsFor(ctx, 'translation');
  // An empty address in the settings falls back to the default that belongs to the Qwen
  // configuration, so the hash describes the address in effect and not an empty field.
  const [model, address] =
    provider === 'qwen'
      ? [qwen.realtimeModel, qwen.realtimeWsUrl || defaultQwenRealtimeAddress(qwen)]
      : ['seed-liveinterpret-2.0', volcengine.realtimeWsUrl];
  return { provider, model, endpoint: endpointIdentity(provider, address) };
}

/**
 * There are three cases: the translation's provider speaks itself, nobody speaks, or a separate
 * voice service does. In the first the endpoint is that of the translation, since no second
 * address is read.
 */
function voiceFacts(ctx: SessionContext, translation: ReturnType<typeof translationFacts>) {
  if (ctx.usesProviderVoice)
    return { ...translation, model: `${translation.model}-integrated-audio`, voice: 'provider-default' };
  if (!ctx.splitTtsEnabled) return { provider: 'none', model: 'none', endpoint: null, voice: 'none' };
  const { voiceProvider: provider } = ctx;
  const { qwen, volcengine } = configsFor(ctx, 'voice');
  // Only the Qwen voice comes from the general settings; the other provider keeps its voice in its
  // own configuration.
  const [model, address, voice] =
    provider === 'qwen'
      ? [qwen.ttsModel, qwen.ttsWsUrl || defaultQwenTtsAddress(qwen), ctx.settings.voice]
      : [volcengine.ttsResourceId, volcengine.ttsWsUrl, volcengine.ttsVoice];
  return { provider, model, endpoint: endpointIdentity(provider, address), voice };
}

/**
 * Looks up the full entry of the current product, so that a change in its content changes the hash
 * even if id and version stay the same.
 */
function currentProduct({ currentProductKnowledge: knowledge }: WindowFacts) {
  const current = knowledge?.context.currentProduct ?? null;
  // Both id and version must match. Without such an entry the bare reference is hashed, and
  // without any product null is.
  return knowledge?.entries.find(({ id, version }) => id === current?.id && version === current.version) ?? current;
}

/**
 * Rules that are not approved must not affect the hash.
 */
function approvedRules({ currentMarketCompliance: compliance }: WindowFacts) {
  const approved = compliance?.rules.filter(({ status }) => status === 'approved') ?? [];
  // The order by id, then version, makes the hash independent of the order in which the rules
  // arrive. `filter` has made a new array, so sorting in place leaves the window's own list alone.
  return approved.sort((a, b) => a.id.localeCompare(b.id) || a.version - b.version);
}

/**
 * Policies are given both in full and as hashes; phrases, product and rules are given as hashes
 * only. Whoever adds a field changes `configurationHash` for all sessions, so old and new records
 * no longer compare.
 */
function describeConfiguration(ctx: SessionContext) {
  const { settings, splitTtsEnabled } = ctx;
  const facts = ctx.window.facts();
  const translation = translationFacts(ctx);
  const voice = voiceFacts(ctx, translation);
  return {
    fingerprintVersion: 'ai-session-config-v2',
    translationTuning: ctx.translationTuning ?? null,
    provider: translation.provider,
    voiceProvider: voice.provider,
    translationModel: translation.model,
    ttsModel: voice.model,
    officialEndpointHost: translation.endpoint?.officialHost ?? null,
    endpointClass: translation.endpoint?.endpointClass ?? null,
    advancedEndpointIdentityHash: translation.endpoint?.advancedIdentityHash ?? null,
    ttsOfficialEndpointHost: voice.endpoint?.officialHost ?? null,
    advancedTtsEndpointIdentityHash: voice.endpoint?.advancedIdentityHash ?? null,
    voice: voice.voice,
    speechRate: splitTtsEnabled ? settings.speechRate : null,
    presenterStyle: splitTtsEnabled ? settings.presenterStyle : 'provider-controlled',
    stylePolicyVersion: 'voice-style-policy-v1',
    speechDetectorPolicy,
    speechDetectorPolicyHash: canonicalJsonSha256(speechDetectorPolicy),
    audioIngressPolicy,
    audioIngressPolicyHash: canonicalJsonSha256(audioIngressPolicy),
    inputQualityPolicy,
    inputQualityPolicyHash: canonicalJsonSha256(inputQualityPolicy),
    terminologyHash: canonicalJsonSha256(ctx.memoryContext.phrases),
    productHash: canonicalJsonSha256(currentProduct(facts)),
    ruleHash: canonicalJsonSha256(approvedRules(facts)),
  };
}

/** Fails only when not even the failure can be recorded: the bridge is dead then. */
export async function recordAiConfigurationFingerprint(ctx: SessionContext): Promise<void> {
  // Describing can fail as well as sending: an endpoint with a query in its address, for example,
  // ends in the catch. Both therefore stand inside the try.
  try {
    // The description is finished before it is hashed, so `configurationHash` covers each field
    // except itself.
    const configuration = describeConfiguration(ctx);
    await ctx.events.ask('runtime.ai_configuration_fingerprint', {
      ...configuration,
      configurationHash: canonicalJsonSha256(configuration),
    });
  } catch {
    // The error is dropped and the event carries no detail, so an address in an error text cannot
    // reach the log this way.
    await ctx.events.ask('runtime.ai_configuration_fingerprint_unavailable');
  }
}
