// The named states of the workbench, which the session, the account panels and the shell also speak of.

export const RUNTIME_STATES = ['idle', 'starting', 'running', 'error'] as const;
export const WORKSPACE_VIEWS = ['anchor', 'setup', 'ended'] as const;
export const SETTINGS_SECTIONS = ['membership', 'service', 'audio', 'public-chat', 'products'] as const;
export const LIVE_PANELS = ['translation', 'public-chat'] as const;
export const READINESS_STATES = [
  'needs-setup',
  'configured',
  'checking',
  'ready',
  'running',
  'error',
  'stopped',
] as const;

export type RuntimeState = (typeof RUNTIME_STATES)[number];
export type WorkspaceView = (typeof WORKSPACE_VIEWS)[number];
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number];
export type LivePanel = (typeof LIVE_PANELS)[number];
export type ReadinessState = (typeof READINESS_STATES)[number];

export type ProblemArea = 'runtime' | 'membership' | 'configuration' | 'public-chat' | 'chat-translation' | 'audio';
