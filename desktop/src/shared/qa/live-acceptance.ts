// The checklist of a real live-stream set-up: what an operator has verified, and with which evidence.

export const LIVE_ACCEPTANCE_STATUSES = ['untested', 'passed', 'failed', 'blocked'] as const;
export type LiveAcceptanceStatus = (typeof LIVE_ACCEPTANCE_STATUSES)[number];

/** The operator's statement that the evidence comes from this real observation. */
export const REAL_OBSERVATION_ATTESTATION = 'operator-confirmed-real-observation';

export type LiveAcceptanceCheckpointId =
  | 'local_audio_route'
  | 'live_studio_local_recording'
  | 'tiktok_true_push'
  | 'mobile_audience_audio'
  | 'mobile_audience_subtitles'
  | 'public_chat_receive'
  | 'public_chat_send';

/** The texts are empty without evidence. The four optional fields are present all together or not at all. */
export interface LiveAcceptanceCheckpoint {
  readonly status: LiveAcceptanceStatus;
  readonly evidenceClass: '' | 'real-observation';
  readonly evidencePath: string;
  readonly observedAt: string;
  readonly tester: string;
  readonly evidenceSizeBytes?: number;
  readonly evidenceSha256?: string;
  readonly evidenceModifiedAt?: string;
  readonly evidenceAttestation?: typeof REAL_OBSERVATION_ATTESTATION;
  readonly updatedAt: string;
}

export interface LiveAcceptanceState {
  readonly schemaVersion: 1;
  readonly updatedAt: string;
  readonly checkpoints: Readonly<Record<LiveAcceptanceCheckpointId, LiveAcceptanceCheckpoint>>;
}

export interface LiveAcceptanceRecovery {
  readonly kind: 'missing' | 'oversized' | 'corrupt' | 'current' | 'repaired' | 'migrated';
  readonly performed: boolean;
  readonly warnings: readonly string[];
}

export interface SummarisedCheckpoint {
  readonly id: LiveAcceptanceCheckpointId;
  readonly label: string;
  readonly requiresTikTokAccount: boolean;
  readonly recordedStatus: LiveAcceptanceStatus;
  /** "blocked" while the checkpoint lacks its account, else the recorded status. */
  readonly status: LiveAcceptanceStatus;
  readonly accountBlocked: boolean;
}

export interface LiveAcceptanceSummary {
  readonly schemaVersion: 1;
  readonly tiktokAccountAvailable: boolean;
  readonly counts: Readonly<Record<LiveAcceptanceStatus, number>>;
  readonly total: number;
  readonly allPassed: boolean;
  readonly localReady: boolean;
  readonly tiktokReady: boolean;
  readonly pendingCheckpointIds: readonly LiveAcceptanceCheckpointId[];
  readonly blockedCheckpointIds: readonly LiveAcceptanceCheckpointId[];
  readonly checkpoints: readonly SummarisedCheckpoint[];
}

export interface LiveAcceptanceSnapshot {
  readonly state: LiveAcceptanceState;
  readonly recovery: LiveAcceptanceRecovery;
  readonly summary: LiveAcceptanceSummary;
}

export interface LiveAcceptanceOptions {
  readonly tiktokAccountAvailable: boolean;
}

export interface LiveAcceptanceUpdateRequest extends LiveAcceptanceOptions {
  readonly checkpointId: LiveAcceptanceCheckpointId;
  readonly status: LiveAcceptanceStatus;
  readonly evidencePath: string;
  readonly tester: string;
  readonly attestedRealObservation: boolean;
}
