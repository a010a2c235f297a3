// Which outside services a session intends to call. It is a declaration for the metrics, not proof of any call.
import type { RuntimeSessionRecord } from '../../../shared/session-control/runtime-session.ts';

export function externalCallPlanOf(record: RuntimeSessionRecord, publicChatEnabled: boolean) {
  return {
    speechProvider: record.provider,
    primaryProvider: record.primaryProvider,
    standbyProvider: record.standbyProvider,
    speechProviderSelection: record.providerSelectionPolicy,
    fallbackUsed: record.fallbackUsed,
    failoverReasonCode: record.failoverReasonCode,
    outputMode: record.outputMode,
    publicChatEnabled,
    publicChatTranslationProvider: publicChatEnabled ? 'qwen-mt-flash' : 'none',
    publicChatTransportProvider: publicChatEnabled ? 'vodivezi' : 'none',
    crossVendorCallsExpected: record.provider === 'volcengine' && publicChatEnabled,
    automaticCrossProviderFailover: record.fallbackUsed,
    runtimeFailoverEnabled: record.outputMode !== 'original',
    concurrentSpeechProviderCallsAllowed: false,
  };
}
