// What the start-up smoke reads off the main page. It is built as a script of its own, which no page loads: the host
// evaluates its text.

import { STARTED_MARK } from '../../src/shared/host/started-mark.ts';

const ANSWER_PREFIX = 'public-chat-answer-';

/**
 * `Kind` is only the caller's word: nothing checks at run time that the element found is of that
 * kind.
 */
const one = <Kind extends HTMLElement>(selector: string) => document.querySelector<Kind>(selector);
const all = <Kind extends HTMLElement>(selector: string) => Array.from(document.querySelectorAll<Kind>(selector));
/**
 * Asks whether the elements are in the page, not whether they can be seen. Several selectors come
 * as separate arguments because all must match; joined by commas in one string, a single match
 * would do.
 */
const exist = (...selectors: string[]) => selectors.every((selector) => one(selector) !== null);
/**
 * A missing element reads as empty text, so a search for a phrase in it gives false instead of
 * throwing. `textContent` includes hidden descendants, so a phrase that is found need not be
 * visible.
 */
const textIn = (selector: string) => one(selector)?.textContent ?? '';
/**
 * The suffix is added once, so pass a single selector: in a comma list only the last part would
 * get it. Options inside an `optgroup` are found too.
 */
const options = (selector: string) => all<HTMLOptionElement>(`${selector} option`);
const optionValues = (selector: string) => options(selector).map(({ value }) => value);

/**
 * Gives the ids without their prefix, in page order: `public-chat-answer-x` becomes `x`. An input
 * with no `type` attribute counts as `text`; one of another type, such as `number`, is in neither
 * list.
 */
function answerFields(type: 'text' | 'hidden'): string[] {
  return all<HTMLInputElement>(`#public-chat-config-panel input[id^="${ANSWER_PREFIX}"]`)
    .filter((input) => input.type === type)
    .map(({ id }) => id.slice(ANSWER_PREFIX.length));
}

/**
 * Takes one snapshot of the page as it stands and waits for nothing, so it must run after the
 * parts it looks for have been drawn. A missing element never makes it throw: it reads as false,
 * zero, an empty string or an empty list. The exceptions are `stylePanelHidden` and
 * `speechProviderSelectDisabled`, which are then true, so a true there does not prove that the
 * element exists.
 */
export function readProductUi() {
  // Four of the `BoundaryPresent` fields look for exact wording, so rewording that text in the
  // page turns them false. For Seed TTS the text is read from the parent of
  // `#volcengine-direct-config`, because the phrase may stand beside that element and not inside
  // it.
  return {
    windowStarted: performance.getEntriesByName(STARTED_MARK).length > 0,
    shellShown: exist('#shell-root button'),
    title: document.title,
    stylePanelHidden: one('#style-panel')?.classList.contains('hidden') ?? true,
    description: textIn('#product-description'),
    presenterStyle: one<HTMLSelectElement>('#presenter-style-select')?.value ?? '',
    styleOptions: optionValues('#presenter-style-select'),
    styleSelectCount: all('#style-panel select').length,
    unifiedServiceSelectPresent: exist('#api-unified-connection-select'),
    speechProviderSelectCount: all('#provider-select').length,
    speechProviderOptions: optionValues('#provider-select'),
    speechProviderOptionLabels: options('#provider-select').map(({ label }) => label),
    speechProviderSelectDisabled: one<HTMLSelectElement>('#provider-select')?.disabled ?? true,
    providerPolicyStatus: textIn('#provider-policy-status'),
    volcenginePrimaryConfigPresent: exist('#volcengine-direct-config'),
    qwenStandbyConfigPresent: exist('#qwen-direct-config'),
    sessionMetricsExportPresent: exist('#export-metrics-button'),
    subtitleDisplayModePresent: exist('#subtitle-display-mode'),
    volcengineSeedTtsBoundaryPresent: textIn(':has(> #volcengine-direct-config)').includes('Seed TTS 2.0'),
    publicChatPanelPresent: exist('#public-chat-config-panel'),
    publicChatAnswerFields: answerFields('text'),
    publicChatLegacyAnswerFields: answerFields('hidden'),
    publicChatPausePresent: exist('#public-chat-pause'),
    publicChatAutoTogglePresent: exist('#public-chat-auto-reply-enabled'),
    publicChatReplyComposerPresent: exist('#public-chat-reply-composer'),
    publicChatTranslateButtonPresent: exist('#public-chat-translate-reply'),
    publicChatConfirmedSendButtonPresent: exist('#public-chat-send-reply'),
    publicChatSafetyConfirmationPresent: exist('#public-chat-safety-confirmation'),
    publicChatStatusCountersPresent: exist(
      '#public-chat-waiting-count',
      '#public-chat-spoken-count',
      '#public-chat-auto-replied-count',
      '#public-chat-no-reply-count',
    ),
    liveMixTogglePresent: exist('#live-mix-enabled'),
    sourceVolumePresent: exist('#source-volume'),
    translatedVolumePresent: exist('#translated-volume'),
    businessAssistantPanelPresent: exist('.business-assistant-card'),
    businessMarketOptionCount: options('#business-market-select').length,
    businessHighFrequencyMetricPresent: exist('#business-high-frequency-count'),
    businessTranslationCheckPresent: exist('#business-translation-state'),
    productKnowledgePanelPresent: exist('.product-knowledge-panel'),
    productKnowledgeSelectPresent: exist('#product-knowledge-select'),
    productKnowledgeApprovalBoundaryPresent: textIn('.product-knowledge-panel').includes('必须人工审批'),
    productKnowledgeDynamicBoundaryPresent: textIn('.product-knowledge-panel').includes(
      '并非已连接 ERP/PIM 或动态库存',
    ),
    marketCompliancePanelPresent: exist('.market-compliance-panel'),
    marketComplianceImportPresent: exist('#market-compliance-import'),
    marketComplianceRollbackPresent: exist('#market-compliance-rollback'),
    marketComplianceBoundaryPresent: textIn('.market-compliance-panel').includes('无命中不等于合规'),
    acceptancePanelPresent: exist('#acceptance-checkpoint-list'),
    acceptanceEditorPresent: exist('#acceptance-save'),
    acceptanceAttestationPresent: exist('#acceptance-real-attestation'),
    setupGuidePresent: exist('#setup-guide'),
    setupGuideStepIds: all('#setup-guide [data-guide-step]').map((step) => step.dataset.guideStep),
    setupGuideProgressPresent: exist('#setup-guide-progress'),
    presenterProfilePanelPresent: exist('.presenter-profile-panel'),
    presenterProfileControlsPresent: exist(
      '#presenter-profile-select',
      '#presenter-profile-name',
      '#presenter-profile-save',
      '#presenter-profile-apply',
      '#presenter-profile-remove',
    ),
    boundaryHelpCount: all('details.boundary-help').length,
  };
}
