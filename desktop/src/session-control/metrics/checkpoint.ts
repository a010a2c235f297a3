// The file in which the newest session's metrics survive a restart or a crash, and when it is written.
import { rename, rm } from 'node:fs/promises';
import { readJsonWithBackup, replaceJsonWithBackup, writeJsonAtomic } from '../../base/durable-json.ts';
import { SerialQueue } from '../../shared/async.ts';
import { Generation } from '../../shared/generation.ts';
import type { SessionMetricsSnapshot } from '../../shared/session-control/metrics/metrics-snapshot.ts';
import type { Timer, Timers } from '../../shared/timers.ts';
import { asRecord } from '../../shared/values.ts';
import { normalizePersistedSnapshot } from './restore.ts';

/** Of the file's wrapper; the snapshot inside has its own. */
const CHECKPOINT_SCHEMA_VERSION = 1;

export interface PersistenceFailure {
  readonly phase: 'load' | 'write' | 'crash-checkpoint';
  readonly message: string;
}

export interface CheckpointOptions {
  readonly filePath: string;
  readonly delayMs: number;
  readonly timers: Timers;
  readonly timestamp: () => string;
  /** Returns null when there is nothing to save. */
  readonly snapshot: () => SessionMetricsSnapshot | null;
  readonly onFailure: (failure: PersistenceFailure) => void;
}

function snapshotIn(content: unknown): SessionMetricsSnapshot | null {
  const { schemaVersion, snapshot } = asRecord(content);
  return schemaVersion === CHECKPOINT_SCHEMA_VERSION ? normalizePersistedSnapshot(snapshot) : null;
}

/** The reader replaces a damaged file by null. If that counted as damage too, every later start would warn again. */
const isReadable = (content: unknown) => content === null || snapshotIn(content) !== null;

const messageOf = (error: unknown, fallback: string) =>
  error instanceof Error ? error.message.slice(0, 240) : fallback;

export class Checkpoint {
  readonly #options: CheckpointOptions;
  readonly #writes = new SerialQueue();
  /** Only the latest snapshot in the queue is written: a busy disk may take longer than the next change. */
  readonly #saves = new Generation();
  /** Advanced by a write at a crash, so that no older snapshot overwrites it. */
  readonly #crashes = new Generation();
  /** Set while a change waits for the delay. */
  #timer: Timer | null = null;
  #failure: PersistenceFailure | null = null;

  constructor(options: CheckpointOptions) {
    this.#options = options;
  }

  /** Null after a successful write. */
  get failure(): PersistenceFailure | null {
    return this.#failure;
  }

  load(): SessionMetricsSnapshot | null {
    try {
      const { value, recovery } = readJsonWithBackup<unknown>(this.#options.filePath, null, { validate: isReadable });
      const snapshot = snapshotIn(value);
      const damaged = recovery.kind !== 'none' && recovery.kind !== 'missing';
      if (damaged && !snapshot) this.#fail('load', '指标主文件和备份均无法读取，已安全忽略损坏快照');
      return snapshot;
    } catch (error) {
      this.#fail('load', messageOf(error, '指标恢复文件无法读取'));
      return null;
    }
  }

  /** Writes once the changes pause. */
  saveLater(): void {
    this.#cancelDelay();
    this.#timer = this.#options.timers.setTimer(() => this.save(), this.#options.delayMs);
  }

  /** Takes the snapshot now, and writes it without blocking the thread that relays the sound. */
  save(): void {
    this.#cancelDelay();
    const snapshot = this.#options.snapshot();
    if (!snapshot) return;
    const latest = this.#saves.advance();
    const sinceLastCrash = this.#crashes.mark();
    const renameFile = (from: string, to: string) => (sinceLastCrash.isCurrent() ? rename(from, to) : rm(from));
    void this.#writes.run(async () => {
      if (!latest.isCurrent() || !sinceLastCrash.isCurrent()) return;
      try {
        await replaceJsonWithBackup(this.#options.filePath, this.#contentOf(snapshot), { renameFile });
        this.#failure = null;
      } catch (error) {
        this.#failWrite('write', error);
      }
    });
  }

  /** Resolves when every change so far has been written or has failed. Never rejects. */
  flush(): Promise<void> {
    if (this.#timer !== null) this.save();
    return this.#writes.idle();
  }

  /** Returns whether the file was written. */
  saveAtCrash(): boolean {
    this.#cancelDelay();
    const snapshot = this.#options.snapshot();
    if (!snapshot) return false;
    this.#crashes.advance();
    try {
      writeJsonAtomic(this.#options.filePath, this.#contentOf(snapshot), { backup: true });
      this.#failure = null;
      return true;
    } catch (error) {
      this.#failWrite('crash-checkpoint', error);
      return false;
    }
  }

  #cancelDelay(): void {
    this.#options.timers.clearTimer(this.#timer);
    this.#timer = null;
  }

  #contentOf(snapshot: SessionMetricsSnapshot) {
    return { schemaVersion: CHECKPOINT_SCHEMA_VERSION, savedAt: this.#options.timestamp(), snapshot };
  }

  #failWrite(phase: PersistenceFailure['phase'], error: unknown): void {
    this.#fail(phase, messageOf(error, '指标快照写入失败'));
  }

  #fail(phase: PersistenceFailure['phase'], message: string): void {
    this.#failure = { phase, message };
    this.#options.onFailure(this.#failure);
  }
}
