// What the main page learns of an update check.

export interface UpdateStatus {
  readonly status: 'available' | 'latest' | 'unavailable';
  readonly currentVersion: string;
  /** Null when the check failed. */
  readonly latestVersion: string | null;
  /** Milliseconds since the epoch. */
  readonly checkedAt: number;
  readonly releaseNotes: readonly string[];
}
