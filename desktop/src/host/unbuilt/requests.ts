// The members of the bridge whose feature is not built yet. They pass their guards and refusals, and then say so.
import type { BridgeMember } from '../../shared/bridge/bridge-sides.ts';
import { recordOf } from '../../shared/values.ts';

export const NOT_BUILT = '此版本尚未提供该功能';

const unbuilt = <Member extends BridgeMember>(...members: Member[]) =>
  recordOf(members, () => (): never => {
    throw new Error(NOT_BUILT);
  });

const sessionControl = unbuilt(
  'exportLogs',
  'exportSupportReport',
  'submitSupportReport',
  'probeConnection',
  'probeProxy',
  'startRuntime',
  'stopRuntime',
  'completeSourceWitnessStop',
  'recordEvent',
  'getSessionMetrics',
  'exportSessionMetrics',
);

const memory = unbuilt(
  'listTranslationHistory',
  'getTranslationHistory',
  'removeTranslationHistory',
  'exportTranslationHistory',
  'appendTranslationHistory',
  'getMemory',
  'acknowledgeMemoryRecovery',
  'upsertMemory',
  'setMemoryEntryEnabled',
  'setMemoryEnabled',
  'removeMemory',
  'clearMemory',
  'getMemorySessionContext',
  'recallMemoryForSentence',
  'updateMemoryWorkingContext',
  'addSessionCorrection',
  'getMemoryUsage',
  'createMemoryCandidate',
  'resolveMemoryCandidate',
  'getMemoryVersions',
  'rollbackMemory',
  'exportMemory',
  'importMemory',
  'getTranslationMaterials',
  'addTranslationMaterial',
  'cancelTranslationMaterial',
  'removeTranslationMaterial',
  'getContextMemoryConfiguration',
  'saveContextMemoryConnection',
  'removeContextMemoryConnection',
  'setContextMemoryEnabled',
  'testContextMemoryConnection',
);

const productKnowledge = unbuilt(
  'getProductKnowledge',
  'getProductKnowledgeVersions',
  'preflightProductKnowledgeImport',
  'reviewProductKnowledgeImport',
  'cancelProductKnowledgeImport',
  'getProductImportRuntimeStatus',
  'setupProductImportRuntime',
  'commitProductKnowledgeImport',
  'writeProductKnowledgeCsvTemplate',
  'exportProductKnowledge',
  'approveProductKnowledge',
  'disableProductKnowledge',
  'rollbackProductKnowledge',
  'rollbackProductKnowledgeImport',
  'setCurrentProduct',
  'clearCurrentProduct',
);

const business = unbuilt(
  'getMarketCompliance',
  'preflightMarketComplianceImport',
  'commitMarketComplianceImport',
  'setMarketComplianceRuleStatus',
  'rollbackMarketComplianceImport',
  'exportMarketCompliance',
  'getBusinessAssistantDashboard',
  'analyzeBusinessTranslation',
);

const publicChat = unbuilt(
  'getPublicChatConfiguration',
  'getPublicChatStatus',
  'probePublicChat',
  'setPublicChatPaused',
  'preparePublicChatReply',
  'sendPreparedPublicChatReply',
);

const qa = unbuilt(
  'submitPackagedCuePlannerSmoke',
  'submitPackagedCandidateSoak',
  'freezeBlindTestSegment',
  'getLiveAcceptance',
  'chooseLiveAcceptanceEvidence',
  'updateLiveAcceptanceCheckpoint',
  'exportLiveAcceptance',
  'writeAbExperimentTemplate',
  'analyzeAbExperiment',
);

export const unbuiltRequests = { ...sessionControl, ...memory, ...productKnowledge, ...business, ...publicChat, ...qa };
