// The elements of a running session and its summary.
import type { ElementTable } from './element-table.ts';

/**
 * Maps the key by which code reaches an element to the tag it must have, or to a pair of tag and
 * id: `message` stands for the element `#runtime-message`. `UI_ELEMENTS` spreads this table among
 * others, and `createUiElements` looks the entries up in the page, so a key must not recur in
 * another table, where the later spread would win. A missing element or a wrong tag makes that
 * creation fail, hence an id or tag changed in the markup must change here too. `as const` keeps
 * the literal keys and tags for the types, while `satisfies` checks the shape.
 */
export const LIVE_ELEMENTS = {
  // Status strip and live tuning line
  proxySummary: 'any',
  proxyDetail: 'any',
  micSummary: 'any',
  micDetail: 'any',
  sessionSummary: 'any',
  sessionDetail: 'any',
  liveTuningStatus: 'any',
  bindingSummary: 'any',
  bindingDetail: 'any',

  // Live translation card
  source: ['any', 'source-text'],
  translation: ['any', 'translation-text'],
  preview: ['any', 'overlay-preview-text'],
  message: ['any', 'runtime-message'],
  translationHistoryCount: 'any',
  translationHistoryNewItems: 'button',
  translationHistoryNewItemsCount: 'any',
  translationHistoryList: 'any',
  translationHistoryEmpty: 'any',
  translationHistoryDetail: ['button', 'translation-history-detail-button'],
  translationMainView: 'any',
  translationMainHeader: 'any',
  translationDetailView: 'any',
  translationDetailBack: 'button',
  translationDetailCount: 'any',
  translationDetailList: 'any',
  metricProxy: 'any',
  metricSession: 'any',
  metricFirstText: 'any',
  metricEvents: 'any',

  // Subtitle window card and technical state
  showOverlay: ['button', 'show-overlay-button'],
  hideOverlay: ['button', 'hide-overlay-button'],
  overlayState: 'any',
  subtitleDisplayMode: 'select',
  clickThrough: ['input', 'click-through-toggle'],
  latencyProfile: ['any', 'latency-profile-state'],
  prewarm: ['input', 'prewarm-toggle'],
  adaptive: ['input', 'adaptive-toggle'],
  softThreshold: 'any',
  hardThreshold: 'any',

  // Live correction
  liveCorrectionPanel: 'details',
  liveCorrectionState: 'any',
  liveCorrectionSource: 'input',
  liveCorrectionTarget: 'input',
  liveCorrectionButton: 'button',

  // Session end
  sessionEndPanel: 'any',
  sessionEndSummary: 'any',
  sessionEndTitle: 'any',
  sessionEndCounts: 'any',
  sessionEndFinish: 'button',
  sessionEndRestart: 'button',
  sessionEndDetail: ['button', 'session-end-detail-button'],
  sessionEndDetailView: 'any',
  sessionEndDetailBack: 'button',
  sessionEndDetailCount: 'any',
  sessionEndDetailList: 'any',
} as const satisfies ElementTable;
