// The elements of the workbench's frame, its readiness card and its operator tools.
import type { ElementTable } from './element-table.ts';

/**
 * A plain entry takes its id from its key: `headerMoreMenu` stands for `header-more-menu`. A pair
 * gives the id where that rule does not fit: `start` would become `start`, not `start-button`, and
 * `readinessTikTok` would become `readiness-tik-tok`. Renaming a key of a plain entry therefore
 * changes the id that is looked up, and the markup must change with it. `as const` keeps each tag
 * as a literal, from which `ElementsOf` derives the element's type, such as HTMLButtonElement for
 * "button"; `satisfies` checks the rows without widening them. `findElements` throws if an id is
 * missing or its tag differs.
 */
export const FRAME_ELEMENTS = {
  // Header and roots
  appName: 'any',
  productDescription: 'any',
  version: ['any', 'version-badge'],
  runtime: ['any', 'header-runtime'],
  legacyWorkbench: 'any',
  workbenchMain: 'any',
  shellLegacyDialogRoot: 'any',
  headerMoreMenu: 'details',
  audioRoutingButton: 'button',

  // Notices
  crash: ['any', 'crash-notice'],
  memoryRecovery: ['any', 'memory-recovery-notice'],
  memoryRecoveryDetail: 'any',
  memoryRecoveryConfirm: 'button',
  settingsRecovery: ['any', 'settings-recovery-notice'],
  settingsRecoveryDetail: 'any',
  operationsNotice: 'any',
  operationsNoticeDetail: 'any',
  supportReportNotice: 'any',
  supportReportStatus: 'any',
  supportReportRetry: 'button',
  supportReportExportFallback: 'button',

  // Settings actions
  settingsCancel: ['button', 'settings-cancel-button'],
  save: ['button', 'save-button'],
  settingsMessage: 'any',
  configurationTitle: 'any',
  configurationDescription: 'any',

  // Readiness card and start controls
  readiness: ['any', 'readiness-summary'],
  readinessKicker: 'any',
  readinessTitle: 'any',
  readinessDetail: 'any',
  readinessLocal: ['any', 'readiness-local-state'],
  readinessAudio: ['any', 'readiness-audio-state'],
  readinessTikTok: ['any', 'readiness-tiktok-state'],
  readinessAction: 'button',
  readinessDetailButton: 'button',
  readinessDetailPanel: 'any',
  readinessDetailBack: 'button',
  readinessDetailFull: 'any',
  readinessMembership: ['any', 'readiness-membership-state'],
  headerMembership: ['button', 'header-membership-button'],
  readinessDetailAction: 'button',
  readinessMember: ['button', 'readiness-member-button'],
  start: ['button', 'start-button'],
  preflight: ['button', 'preflight-button'],
  startBoundary: 'any',

  // Setup guide
  setupGuideProgress: 'any',

  // Command bar and header commands
  commandBar: ['any', 'live-command-bar'],
  commandStatus: ['any', 'live-command-status'],
  quickShowOverlay: ['button', 'quick-show-overlay-button'],
  quickHideOverlay: ['button', 'quick-hide-overlay-button'],
  quickCorrection: ['button', 'quick-live-correction-button'],
  quickStatus: ['button', 'quick-status-button'],
  quickStop: ['button', 'quick-safe-stop-button'],
  pauseTranslation: ['button', 'pause-translation-button'],
  stop: ['button', 'stop-button'],
  supportReport: ['button', 'support-report-button'],
  submitSupportReportButton: 'button',

  // Delivery boundary card
  exportMetrics: ['button', 'export-metrics-button'],
  exportLogs: ['button', 'export-log-button'],
  logLocation: 'any',

  // Acceptance card
  acceptanceSummary: 'any',
  acceptanceAccountAvailable: 'input',
  acceptanceList: ['any', 'acceptance-checkpoint-list'],
  acceptanceCheckpoint: ['select', 'acceptance-checkpoint-select'],
  acceptanceStatus: ['select', 'acceptance-status-select'],
  acceptanceTester: 'input',
  acceptanceEvidencePath: 'input',
  acceptanceEvidenceButton: 'button',
  acceptanceAttestation: ['input', 'acceptance-real-attestation'],
  acceptanceSave: 'button',
  acceptanceExport: 'button',
  abTemplate: ['button', 'ab-template-button'],
  abAnalyze: ['button', 'ab-analyze-button'],
} as const satisfies ElementTable;
