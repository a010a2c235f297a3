// What the application says about itself.

export const appName = '汀帆同传';
/**
 * A fixed label. It is not derived from the flags in `capabilityBoundary`, so a change to one of
 * them leaves this text as it is, and the two have to be kept in step by hand.
 */
export const productMode = 'unified-live-translation-business-assistant-audio-mix';
/**
 * Written out in full and not built from `appName`, so a new display name leaves this identity
 * unchanged.
 */
export const applicationIdentity = 'com.morvik.live-translation-assistant';
/**
 * Computed once, when the module is first loaded. `process.arch` is the architecture that the
 * running binary was built for, not that of the machine: on Windows a 64-bit build gives
 * `win32-x64`, and a 32-bit build on the same computer gives `win32-ia32`.
 */
export const osName = `${process.platform}-${process.arch}`;

/** Data for the start-up record and the support report; nothing branches on it. */
export const capabilityBoundary = Object.freeze({
  transparentOverlay: true,
  localMicrophone: true,
  localDirectProviders: true,
  speechProviderPriorityPolicy: 'manual-selection',
  manualSpeechProviderSelectionImplemented: true,
  sequentialProviderPreflightImplemented: false,
  boundedRuntimeProviderFailoverImplemented: false,
  membershipLoginImplemented: true,
  membershipTranslationLeaseImplemented: true,
  membershipOfflineGraceMinutes: 30,
  membershipServerDeployed: false,
  concurrentSpeechProviderCallsAllowed: false,
  windowsEncryptedCredentials: true,
  secureProxy: true,
  sessionCorrectionQwen: true,
  publicChatAutomationImplemented: true,
  publicChatBidirectionalTranslationImplemented: true,
  publicChatManualReplyImplemented: true,
  publicChatTranslationProvider: 'qwen-mt-flash',
  publicChatProvider: 'vodivezi',
  publicChatProviderConnectionVerified: false,
  publicChatDeliveryVerified: false,
  localProductKnowledgeImplemented: true,
  standardProductImportAdapterImplemented: true,
  productMaintenanceAuditImplemented: true,
  productKnowledgeApprovalRequired: true,
  dynamicProductSourceConnected: false,
  authenticatedProductAdminConnected: false,
  localPresenterProfilesImplemented: true,
  localMarketComplianceRulesImplemented: true,
  marketRuleApprovalRequired: true,
  authoritativeMarketRuleContentBundled: false,
  automaticLegalComplianceClaim: false,
  virtualAudioRoutingImplemented: true,
  virtualMicrophoneVerified: false,
  tiktokVerified: false,
  mobileAudienceVerified: false,
});
