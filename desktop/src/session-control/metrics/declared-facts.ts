// Reads what others declare about a session: its call plan, its AI configuration and its blind-test segment.
import { OUTPUT_MODES, PRESENTER_STYLE_IDS } from '../../shared/host/settings.ts';
import { OFFICIAL_PROVIDER_ENDPOINTS } from '../../shared/providers/provider-endpoints.ts';
import { PROVIDERS } from '../../shared/providers/provider-types.ts';
import type {
  BlindTestSegmentFreeze,
  ExternalCallPlan,
  RecordedFingerprint,
} from '../../shared/session-control/metrics/metrics-snapshot.ts';
import {
  allowedString,
  safeBoolean,
  safeCount,
  safeHash,
  safeModelIdentifier,
  safeRawSha256,
  safeSpeechRate,
  safeTimestamp,
} from '../../shared/session-control/metrics/value-rules.ts';
import { SESSION_PROVIDERS, type SessionProvider } from '../../shared/session-control/metrics/vocabulary.ts';
import { sha256Hex } from '../../shared/sha256.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';
import { allPresent, hasOnlyKeysOf } from './exact-shapes.ts';

/** A workspace host would identify the customer, so the page reports it in the wildcard form. */
const OFFICIAL_ENDPOINT_HOSTS = Object.values(OFFICIAL_PROVIDER_ENDPOINTS).flatMap(({ exact, suffixes }) => [
  ...exact,
  ...suffixes.map((suffix) => `*${suffix}`),
]);

/**
 * Picks the fields by name, so an extra key in the event does not reach the snapshot. The time
 * comes from the caller, not from the detail. Each value is checked by itself, and a bad one does
 * not cause the whole plan to be refused.
 */
export function externalCallPlan(detail: PlainRecord, observedAt: string): ExternalCallPlan {
  return {
    observedAt,
    speechProvider: allowedString(detail.speechProvider, SESSION_PROVIDERS),
    speechProviderSelection: allowedString(detail.speechProviderSelection, ['single']),
    outputMode: allowedString(detail.outputMode, OUTPUT_MODES),
    publicChatEnabled: safeBoolean(detail.publicChatEnabled),
    publicChatTranslationProvider: allowedString(detail.publicChatTranslationProvider, ['qwen-mt-flash', 'none']),
    publicChatTransportProvider: allowedString(detail.publicChatTransportProvider, ['vodivezi', 'none']),
    crossVendorCallsExpected: safeBoolean(detail.crossVendorCallsExpected),
    automaticCrossProviderFailover: safeBoolean(detail.automaticCrossProviderFailover),
  };
}

/** The page sends each policy as a whole table, of which only the version is kept. */
export function aiConfigurationFingerprint(detail: PlainRecord, observedAt: string): RecordedFingerprint {
  // A detail with `speechDetectorPolicy: { version: 'detector-v7', ... }` becomes the flat
  // `speechDetectorPolicyVersion: 'detector-v7'`. The policy hashes already arrive flat and need
  // no such step.
  const versions = {
    speechDetectorPolicyVersion: asRecord(detail.speechDetectorPolicy).version,
    audioIngressPolicyVersion: asRecord(detail.audioIngressPolicy).version,
    inputQualityPolicyVersion: asRecord(detail.inputQualityPolicy).version,
  };
  // The versions are spread last, so they win over flat fields of the same name in the event. The
  // policy tables are still in the merged record, but `readFingerprint` does not pick them up.
  return readFingerprint({ ...detail, ...versions }, observedAt);
}

/** Takes the fingerprint in the flat form in which it is stored. */
export function readFingerprint(fields: PlainRecord, observedAt: string): RecordedFingerprint {
  // Serves the live event as well as the stored form, so both pass the same checks. A workspace
  // host has to arrive as `*` plus its suffix, since the full host name is not in the allowed
  // list. The two `contains...` flags are set here and not read from the fields, so a caller
  // cannot change them.
  return {
    observedAt,
    fingerprintVersion: allowedString(fields.fingerprintVersion, ['ai-session-config-v1', 'ai-session-config-v2']),
    provider: allowedString(fields.provider, SESSION_PROVIDERS),
    translationModel: safeModelIdentifier(fields.translationModel),
    ttsModel: safeModelIdentifier(fields.ttsModel),
    officialEndpointHost: allowedString(fields.officialEndpointHost, OFFICIAL_ENDPOINT_HOSTS),
    ttsOfficialEndpointHost: allowedString(fields.ttsOfficialEndpointHost, OFFICIAL_ENDPOINT_HOSTS),
    endpointClass: allowedString(fields.endpointClass, ['official', 'advanced-custom']),
    advancedEndpointIdentityHash: safeHash(fields.advancedEndpointIdentityHash),
    advancedTtsEndpointIdentityHash: safeHash(fields.advancedTtsEndpointIdentityHash),
    voice: safeModelIdentifier(fields.voice),
    speechRate: safeSpeechRate(fields.speechRate),
    presenterStyle: allowedString(fields.presenterStyle, PRESENTER_STYLE_IDS),
    stylePolicyVersion: safeModelIdentifier(fields.stylePolicyVersion),
    speechDetectorPolicyVersion: safeModelIdentifier(fields.speechDetectorPolicyVersion),
    speechDetectorPolicyHash: safeHash(fields.speechDetectorPolicyHash),
    audioIngressPolicyVersion: safeModelIdentifier(fields.audioIngressPolicyVersion),
    audioIngressPolicyHash: safeHash(fields.audioIngressPolicyHash),
    inputQualityPolicyVersion: safeModelIdentifier(fields.inputQualityPolicyVersion),
    inputQualityPolicyHash: safeHash(fields.inputQualityPolicyHash),
    terminologyHash: safeHash(fields.terminologyHash),
    productHash: safeHash(fields.productHash),
    ruleHash: safeHash(fields.ruleHash),
    configurationHash: safeHash(fields.configurationHash),
    containsPlaintextBusinessContent: false,
    containsCredentials: false,
  };
}

/** Returns null unless the freeze has exactly its six members and belongs to this session. */
export function normalizeBlindTestSegmentFreeze(
  value: unknown,
  session: { readonly sessionId: string; readonly provider: SessionProvider | null },
): BlindTestSegmentFreeze | null {
  // Unlike the two readers above, this one takes `observedAt` from the value itself, as one of the
  // six members, and one bad member discards the whole freeze. A `segmentIndex` of 0 is valid and
  // counts as present.
  const detail = asRecord(value);
  const freeze = allPresent({
    freezeSha256: safeRawSha256(detail.freezeSha256),
    aggregateSha256: safeRawSha256(detail.aggregateSha256),
    sessionIdSha256: safeRawSha256(detail.sessionIdSha256),
    segmentIndex: safeCount(detail.segmentIndex),
    effectiveProvider: allowedString(detail.effectiveProvider, PROVIDERS),
    observedAt: safeTimestamp(detail.observedAt),
  });
  // The key check refuses a seventh member even when the six are good. A session whose provider is
  // still null cannot match, because the freeze must name a provider from the list.
  if (!freeze || !hasOnlyKeysOf(detail, freeze) || freeze.effectiveProvider !== session.provider) return null;
  // The hash covers the JSON form of the id, quotation marks included: for the id abc it is taken
  // over five characters, not three. Hashing the bare id would refuse every genuine freeze.
  return freeze.sessionIdSha256 === sha256Hex(JSON.stringify(session.sessionId)) ? freeze : null;
}
