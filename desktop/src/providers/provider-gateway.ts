// The gateway as the rest of the host sees it. Its parts lie in `gateway/`.
export { newEventId as eventId } from '../shared/identifiers.ts';
export { configuredCredentials } from './credentials.ts';
export { isLoopback, secureTokenEqual } from './gateway/admission.ts';
export { directStatus } from './gateway/context.ts';
export { normalizeProviderTraceId, qwenHeaders, volcengineHeaders } from './gateway/headers.ts';
export type { GatewayUpgrade, ProviderGatewayOptions } from './gateway/options.ts';
export {
  classifyProviderProbeFailure,
  classifyQwenProbeFrame,
  markProbeFailureObservation,
  ProviderProbeError,
  qwenLegacyProbeError,
} from './gateway/probe-failures.ts';
export { runProbePhase } from './gateway/probe-phase.ts';
export {
  queuedQwenOpeningReplayUnsafe,
  qwenOpeningFailureCategory,
  shouldRetryQwenTranslationOpening,
} from './gateway/qwen-opening-retry.ts';
export { createQwenRelay, describeProviderSocketClose, type QwenRelayOptions } from './gateway/qwen-relay.ts';
export { safeError } from './gateway/safe-error.ts';
export { probeVolcengineTts } from './gateway/seed-tts-probe.ts';
export { createProviderGateway, type ProviderGateway } from './gateway/server.ts';
export { probeQwen, probeQwenTts, probeVolcengine } from './gateway/socket-probes.ts';
export { closeSocket, sendJson } from './gateway/sockets.ts';
export { mapVolcengineAstResponse, volcengineActualDialEvidence } from './gateway/volcengine-events.ts';
export { createVolcengineRelay } from './gateway/volcengine-relay.ts';
export { createVolcengineTtsRelay } from './gateway/volcengine-tts-relay.ts';
