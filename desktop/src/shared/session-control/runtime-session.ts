// The host's record of the one live session.

export interface RuntimeSessionRecord {
  readonly id: string;
  readonly startedAt: string;
  readonly provider: 'qwen' | 'volcengine' | 'none';
  /**
   * Narrower than `provider`, which can also name the standby: `qwen` is possible there and in
   * `standbyProvider`, but not here.
   */
  readonly primaryProvider: 'volcengine' | 'none';
  readonly standbyProvider: 'qwen' | 'none';
  readonly providerSelectionPolicy: 'primary-standby-sequential' | 'none';
  readonly fallbackUsed: boolean;
  readonly failoverReasonCode: string | null;
  readonly targetLanguage: string;
  readonly outputMode: 'voice' | 'subtitles' | 'original';
  readonly proxyKind: 'https' | 'local' | 'unset';
}

/**
 * Keeps all fields of the live record and adds the end.
 */
export interface EndedRuntimeSession extends RuntimeSessionRecord {
  readonly stoppedAt: string;
  readonly reason: string;
}
