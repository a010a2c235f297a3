// What the start-up smoke requires of the main page, by the fields that `ui/release/product-ui.ts` reads off it.
import { isDeepStrictEqual } from 'node:util';
import { numberOf, textOf, type PlainRecord } from '../../shared/values.ts';

/**
 * Every condition is handed the app name, but only `title` reads it.
 */
type Condition = (value: unknown, appName: string) => boolean;

/**
 * Strict and deep: a list must agree in length and order, and the text '1' is not the number 1. A
 * field that the page lacks is undefined and so fails.
 */
const is =
  (wanted: unknown): Condition =>
  (value) =>
    isDeepStrictEqual(value, wanted);

/**
 * Each key is both the field that is read and the name that is reported, so renaming a field on
 * one side alone makes it count as unmet.
 */
const conditions: Readonly<Record<string, Condition>> = {
  windowStarted: is(true),
  shellShown: is(true),
  // Compared with the name that the caller gives, so a renamed app needs no change here.
  title: (title, appName) => title === appName,
  stylePanelHidden: is(false),
  presenterStyle: is('gentle'),
  // The number is fixed but the order is not: two styles are required by name, and the check does
  // not look at what the other five are.
  styleOptions: (styles) =>
    Array.isArray(styles) && styles.length === 7 && styles.includes('natural') && styles.includes('gentle'),
  styleSelectCount: is(1),
  unifiedServiceSelectPresent: is(true),
  speechProviderSelectCount: is(1),
  speechProviderOptions: is(['volcengine', 'qwen']),
  speechProviderOptionLabels: is(['豆包兼容接口', '千问兼容接口']),
  speechProviderSelectDisabled: is(false),
  // Looks only for the statement that there is no automatic switching; the words around it may
  // change.
  providerPolicyStatus: (status) => textOf(status).includes('不自动切换'),
  volcenginePrimaryConfigPresent: is(true),
  qwenStandbyConfigPresent: is(true),
  sessionMetricsExportPresent: is(true),
  subtitleDisplayModePresent: is(true),
  volcengineSeedTtsBoundaryPresent: is(true),
  publicChatPanelPresent: is(true),
  publicChatAnswerFields: is([
    'order',
    'size',
    'origin',
    'product',
    'model',
    'color',
    'material',
    'function',
    'use',
    'packaging',
  ]),
  publicChatLegacyAnswerFields: is(['shipping', 'stock', 'price']),
  publicChatPausePresent: is(true),
  publicChatAutoTogglePresent: is(true),
  publicChatReplyComposerPresent: is(true),
  publicChatTranslateButtonPresent: is(true),
  publicChatConfirmedSendButtonPresent: is(true),
  publicChatSafetyConfirmationPresent: is(true),
  publicChatStatusCountersPresent: is(true),
  liveMixTogglePresent: is(true),
  sourceVolumePresent: is(true),
  translatedVolumePresent: is(true),
  businessAssistantPanelPresent: is(true),
  businessMarketOptionCount: is(4),
  businessHighFrequencyMetricPresent: is(true),
  businessTranslationCheckPresent: is(true),
  productKnowledgePanelPresent: is(true),
  productKnowledgeSelectPresent: is(true),
  productKnowledgeApprovalBoundaryPresent: is(true),
  productKnowledgeDynamicBoundaryPresent: is(true),
  marketCompliancePanelPresent: is(true),
  marketComplianceImportPresent: is(true),
  marketComplianceRollbackPresent: is(true),
  marketComplianceBoundaryPresent: is(true),
  acceptancePanelPresent: is(true),
  acceptanceEditorPresent: is(true),
  acceptanceAttestationPresent: is(true),
  setupGuidePresent: is(true),
  setupGuideStepIds: is(['membership', 'connection', 'credential', 'device', 'language', 'probe']),
  setupGuideProgressPresent: is(true),
  presenterProfilePanelPresent: is(true),
  presenterProfileControlsPresent: is(true),
  // A minimum, unlike the exact counts above: 3 and 5 pass, 2 does not.
  boundaryHelpCount: (count) => numberOf(count) >= 3,
};

/** The names of the fields that are not as required. */
export function unmetProductConditions(productUi: PlainRecord, appName: string): string[] {
  // Goes by the table, not by the page: further fields of the page are ignored, and the names come
  // in the table's order. An empty list means that every condition holds.
  return Object.entries(conditions).flatMap(([field, holds]) => (holds(productUi[field], appName) ? [] : [field]));
}
