// What every member of the bridge must refuse, listed independently of the table that the host uses.

const UNKNOWN = '拒绝未知窗口请求';
/**
 * The refusal for a page whose request is known but reserved for the main window. The overlay is
 * answered with it throughout the second and largest main-only group, for `updateOverlay`, and for
 * the five history members. A foreign page gets it in that second group alone; in each of the
 * other groups it gets `UNKNOWN`. So the two texts are not interchangeable for a foreign page:
 * moving a member between groups changes the expected words even where the request stays refused.
 * Members with a more specific sentence, such as `confirmOverlayRendered`, spell it out in their
 * own row, so an edit here does not reach them.
 */
const MAIN_ONLY = '该操作只允许由主控制窗口发起';

/**
 * A string is the whole expected text, not a code or a fragment. Null only says that the guard
 * lets the request through, not that the handler then grants it: `saveSettings` is null for the
 * main page and the overlay, yet `expectedLiveRefusals` holds a text for it during a live session.
 * Because `undefined` is not part of the type, a group has to state an outcome for all three
 * senders. Where two reasons apply at once, the row fixes which one is heard: signed out, the
 * overlay asking for `listTranslationHistory` is told `MAIN_ONLY`, and only the main page is told
 * to sign in.
 */
type Refusal = string | null;

/**
 * Turns one group into a row per member, all with the same three outcomes. `refusals(null,
 * MAIN_ONLY, UNKNOWN, 'updateOverlay')` gives a single row with `main: null`, `overlay: MAIN_ONLY`
 * and `foreign: UNKNOWN`. The split takes any run of whitespace as one separator, so a list may
 * wrap over indented lines, but it must begin and end with a name: a blank at either edge would
 * add a row whose member is an empty string. The compiler does not notice swapped outcomes, which
 * share a type, nor a misspelt member, which is plain text. A name put in two groups yields two
 * rows, as nothing removes duplicates.
 */
const refusals = (main: Refusal, overlay: Refusal, foreign: Refusal, members: string) =>
  members.split(/\s+/).map((member) => ({ member, main, overlay, foreign }));

/** By sending page, while signed out. Null: the request reaches its handler. */
export const expectedGuards = [
  ...refusals(
    null,
    null,
    UNKNOWN,
    `getBootstrap exportLogs exportSupportReport saveSettings getPresenterProfiles savePresenterProfile
    applyPresenterProfile removePresenterProfile requestAdvancedEndpointConsent nativeVoiceSample showOverlay
    hideOverlay setOverlayClickThrough speechRiskReminder noSpeechReminder getMembershipStatus saveCredentials
    removeCredentials getCredentialStatuses probeConnection probeProxy startRuntime stopRuntime recordEvent
    getSessionMetrics exportSessionMetrics getMemory acknowledgeMemoryRecovery upsertMemory setMemoryEntryEnabled
    setMemoryEnabled removeMemory clearMemory recallMemoryForSentence updateMemoryWorkingContext
    addSessionCorrection getMemoryUsage createMemoryCandidate resolveMemoryCandidate getMemoryVersions
    rollbackMemory exportMemory importMemory getProductKnowledge getProductKnowledgeVersions
    preflightProductKnowledgeImport reviewProductKnowledgeImport getProductImportRuntimeStatus
    commitProductKnowledgeImport writeProductKnowledgeCsvTemplate exportProductKnowledge approveProductKnowledge
    disableProductKnowledge rollbackProductKnowledge rollbackProductKnowledgeImport setCurrentProduct
    clearCurrentProduct getMarketCompliance preflightMarketComplianceImport commitMarketComplianceImport
    setMarketComplianceRuleStatus rollbackMarketComplianceImport exportMarketCompliance
    getBusinessAssistantDashboard analyzeBusinessTranslation getPublicChatConfiguration getPublicChatStatus
    setPublicChatPaused preparePublicChatReply sendPreparedPublicChatReply getLiveAcceptance
    chooseLiveAcceptanceEvidence updateLiveAcceptanceCheckpoint exportLiveAcceptance writeAbExperimentTemplate
    analyzeAbExperiment`,
  ),
  ...refusals(
    null,
    MAIN_ONLY,
    MAIN_ONLY,
    `getUpdateStatus checkForUpdates openUpdateDownload installVirtualAudio submitSupportReport
    getMembershipRegistrationPolicy openMembershipRegistrationDocument requestMembershipVerification
    registerMembership resetMembershipPassword loginMembership refreshMembership logoutMembership
    getMembershipProfile bindMembershipEmail cancelMembershipAccount getMembershipNotificationPreferences
    updateMembershipNotificationPreferences getAccountAgreements acceptAccountAgreements getComplianceResource
    getSeparateConsents setSeparateConsent getMembershipPlans openMembershipAgreement listMembershipOrders
    openPaymentOrder createMembershipOrder getMembershipOrder refreshMembershipOrder previewMembershipRefund
    listMembershipRefunds getMembershipRefund submitMembershipRefund withdrawMembershipRefund
    listMembershipTickets createMembershipTicket getMembershipTicket replyMembershipTicket closeMembershipTicket
    uploadMembershipTicketAttachment getMembershipTicketAttachment getHostedCatalog confirmHostedQuote
    confirmHostedOpeningPlayed getHostedStatus hostedWallet openModelAgreement getApiConnections
    getClientServiceTemplates openProviderConsole saveApiConnection selectApiConnections
    saveApiConnectionCredentials removeApiConnectionCredentials removeApiConnection probeApiConnection
    openApiRecharge completeSourceWitnessStop freezeBlindTestSegment getMemorySessionContext
    getTranslationMaterials addTranslationMaterial cancelTranslationMaterial removeTranslationMaterial
    getContextMemoryConfiguration saveContextMemoryConnection removeContextMemoryConnection
    setContextMemoryEnabled testContextMemoryConnection cancelProductKnowledgeImport setupProductImportRuntime
    probePublicChat`,
  ),
  ...refusals(null, '包内短字幕规划烟测只能由主窗口提交', UNKNOWN, 'submitPackagedCuePlannerSmoke'),
  ...refusals(null, '候选长稳证据只能由主窗口 renderer 提交', UNKNOWN, 'submitPackagedCandidateSoak'),
  ...refusals('字幕区域只允许由字幕主框架更新', null, UNKNOWN, 'setOverlayInteractiveBounds'),
  ...refusals(null, MAIN_ONLY, UNKNOWN, 'updateOverlay'),
  ...refusals('字幕显示确认只允许字幕窗口发起', null, UNKNOWN, 'confirmOverlayRendered'),
  ...refusals(
    '请先登录账号。',
    MAIN_ONLY,
    UNKNOWN,
    `listTranslationHistory getTranslationHistory removeTranslationHistory exportTranslationHistory
    appendTranslationHistory`,
  ),
];

/** During a live session, with arguments that name no session. Every other member is served. */
export const expectedLiveRefusals: Readonly<Record<string, string>> = {
  saveSettings:
    '真实同传运行中不能修改设备、混音、接口或业务设置；请先安全停止。公屏固定自动回复可用本场暂停按钮单独控制',
  savePresenterProfile: '真实同传运行中不能保存或覆盖主播方案；请先安全停止',
  applyPresenterProfile: '真实同传运行中不能切换主播方案；请先安全停止',
  removePresenterProfile: '真实同传运行中不能删除主播方案；请先安全停止',
  requestAdvancedEndpointConsent: '真实同传运行中不能授权或更换高级接口；请先安全停止',
  appendTranslationHistory: '本场已结束，旧片段不会保存到新场。',
  loginMembership: '直播翻译运行中不能更换会员账号；请先停止本场翻译',
  logoutMembership: '直播翻译运行中不能退出会员账号；请先停止本场翻译',
  cancelMembershipAccount: '请先停止翻译，再注销账号',
  confirmHostedQuote: '请先完成当前操作或停止翻译',
  saveApiConnection: '直播翻译运行中不能修改 API 连接；请先安全停止',
  selectApiConnections: '直播翻译运行中不能切换 API 连接；请先安全停止',
  saveApiConnectionCredentials: '直播翻译运行中不能更换 API 密钥；请先安全停止',
  removeApiConnectionCredentials: '直播翻译运行中不能删除 API 密钥；请先安全停止',
  removeApiConnection: '直播翻译运行中不能删除 API 连接；请先安全停止',
  probeApiConnection: '直播翻译运行中不能执行接口测试；请先安全停止',
  saveCredentials: '直播运行中不能更换公屏登录凭证；请先安全停止',
  removeCredentials: '直播运行中不能删除公屏登录凭证；请先安全停止',
  acknowledgeMemoryRecovery: '真实同传运行中不能确认记忆库恢复状态；请先安全停止',
  upsertMemory: '真实同传运行中不能修改记忆；请先安全停止，避免本场规则中途变化',
  setMemoryEntryEnabled: '真实同传运行中不能修改记忆；请先安全停止',
  setMemoryEnabled: '真实同传运行中不能切换记忆；请先安全停止',
  removeMemory: '真实同传运行中不能删除记忆；请先安全停止',
  clearMemory: '真实同传运行中不能清空记忆；请先安全停止',
  addSessionCorrection: '当前没有可接收纠错的直播会话',
  createMemoryCandidate: '真实同传运行中不能新增待确认记忆；请先安全停止',
  resolveMemoryCandidate: '真实同传运行中不能处理候选记忆；请先安全停止',
  rollbackMemory: '真实同传运行中不能恢复历史版本；请先安全停止',
  importMemory: '真实同传运行中不能导入记忆；请先安全停止',
  addTranslationMaterial: '请先停止翻译，再添加资料',
  removeTranslationMaterial: '开始或运行同传期间不能修改资料，请先停止同传',
  saveContextMemoryConnection: '请先安全停止同传，并完成当前本场记忆操作',
  removeContextMemoryConnection: '请先安全停止同传，并完成当前本场记忆操作',
  setContextMemoryEnabled: '请先安全停止同传，并完成当前本场记忆操作',
  testContextMemoryConnection: '请先安全停止同传，并完成当前本场记忆操作',
  preflightProductKnowledgeImport: '直播中不能导入商品资料；请先安全停止，避免本场依据中途变化',
  reviewProductKnowledgeImport: '直播中不能修改或预检商品资料；请先安全停止，避免本场依据变化',
  setupProductImportRuntime: '请先停止同传，再准备本地商品识别资源',
  commitProductKnowledgeImport: '直播中不能提交商品资料导入；请先安全停止',
  approveProductKnowledge: '直播中不能审批商品资料；请先安全停止',
  disableProductKnowledge: '直播中不能停用商品资料；请先安全停止',
  rollbackProductKnowledge: '直播中不能回滚商品资料；请先安全停止',
  rollbackProductKnowledgeImport: '直播中不能撤销商品导入批次；请先安全停止',
  preflightMarketComplianceImport: '直播中不能导入市场规则；请先安全停止，避免本场判断依据中途变化',
  commitMarketComplianceImport: '直播中不能提交市场规则导入；请先安全停止',
  setMarketComplianceRuleStatus: '直播中不能审批或停用市场规则；请先安全停止',
  rollbackMarketComplianceImport: '直播中不能回滚市场规则；请先安全停止',
  probePublicChat: '直播翻译运行中不能执行公屏开播前检查',
};
