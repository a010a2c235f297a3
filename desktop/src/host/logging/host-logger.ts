// The host's one logger: each record is built once, redacted once, and goes to the log and to the session metrics.
import { join } from 'node:path';
import { redactForLog } from '../../base/redaction.ts';
import type { LoggingHealth, OperationalLogRecord } from '../../shared/host/operations.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';
import { localAnalysisDetail } from './local-analysis-record.ts';
import { createOperationalLogger } from './operational-logger.ts';
import { createProviderGatewayMetricsBridge } from './provider-gateway-metrics-bridge.ts';

const LOCAL_ANALYSIS_LIMITS = {
  maxFileBytes: 2 * 1024 * 1024,
  maxQueueBytes: 256 * 1024,
  maxFiles: 3,
  retentionDays: 3,
};

const MINUTE_MS = 60_000;
const MOST_OF_A_FREQUENT_TYPE = 30;
/** A comment that the assistant cannot group, such as a bare emoji, leaves a record too. */
const CHAT = String.raw`public_chat\.|business_assistant\.comment_`;
/** Each piece of the provider's voice leaves all three. The progress snapshots count them. */
const VOICE_PIECES = String.raw`renderer\.provider\.integrated_audio_(?:received|scheduled|node_ended)$`;
const FREQUENT_TYPE = new RegExp(`^(?:${CHAT}|${VOICE_PIECES})`);

/**
 * Admits only the first records of each frequent type in every minute. A lively room, or three hours of speech, would push
 * the seller's own problem out of the log and the reports.
 */
function createFrequencyLimit(now: () => number) {
  const counts = new Map<string, number>();
  let minute = 0;
  return function isAdmitted({ type }: OperationalLogRecord): boolean {
    if (!FREQUENT_TYPE.test(type)) return true;
    const current = Math.floor(now() / MINUTE_MS);
    if (current !== minute) counts.clear();
    minute = current;
    const count = (counts.get(type) ?? 0) + 1;
    counts.set(type, count);
    return count <= MOST_OF_A_FREQUENT_TYPE;
  };
}

export interface LoggerOptions {
  readonly userData: string;
  readonly packaged: boolean;
  /** Null while no live session runs. */
  readonly liveSessionId: () => string | null;
  /** Puts the source-witness tag on the lifecycle records; other details pass unchanged. */
  readonly stampDetail: (type: string, detail: unknown) => unknown;
  /** True when the session metrics applied the record. */
  readonly recordMetrics: (record: OperationalLogRecord) => boolean;
  readonly onWarning: (health: LoggingHealth) => void;
  readonly onRecovered: () => void;
  readonly now?: () => number;
}

/** The start and end records of a session are written while it is not live, so their detail carries its id. */
function sessionNamedBy(type: string, { id }: PlainRecord): string | null {
  const marksSession = type === 'runtime.started' || type === 'runtime.stopped';
  return marksSession && typeof id === 'string' ? id.slice(0, 120) : null;
}

export function createLogger(options: LoggerOptions) {
  const { userData, liveSessionId, recordMetrics, onWarning, onRecovered, now = Date.now } = options;
  const openSink = (folder: string, limits = {}) =>
    createOperationalLogger({ directory: join(userData, folder), onWarning, onRecovered, now, ...limits });
  const operations = openSink('logs');
  const analysis = options.packaged ? null : openSink('local-analysis', LOCAL_ANALYSIS_LIMITS);

  function datedRecord(type: string, sessionId: string | null, detail: unknown): OperationalLogRecord {
    return { at: new Date(now()).toISOString(), type, ...(sessionId && { sessionId }), detail };
  }

  function buildRecord(givenType: string, detail: unknown): OperationalLogRecord {
    const type = (givenType || 'event').slice(0, 100);
    const sessionId = liveSessionId() ?? sessionNamedBy(type, asRecord(detail));
    return datedRecord(type, sessionId, redactForLog(options.stampDetail(type, detail)));
  }

  const isAdmitted = createFrequencyLimit(now);
  const write = createProviderGatewayMetricsBridge({
    buildRecord,
    enqueueRecord(record) {
      if (isAdmitted(record)) operations.enqueue(record);
    },
    recordMetrics,
  });

  // Only a write prunes the folder, and old transcripts must be deleted even when nobody speaks in this run.
  const retentionCheck = { rawTextPersisted: false, cleanupTriggeredOnDevelopmentStart: true };
  analysis?.enqueue(datedRecord('local_analysis.retention_check', null, retentionCheck));

  return Object.freeze({
    write,
    writeWithMetricsAcceptance: write.writeWithMetricsAcceptance,
    providerGatewayMetricsBridge: write,

    /** Writes unredacted text, separately from the operations log and the metrics. `event` is unchecked page input. */
    writeLocalAnalysisTranscript(event: unknown): boolean {
      if (!analysis) return false;
      const detail = localAnalysisDetail(asRecord(event));
      return detail !== null && analysis.enqueue(datedRecord('local_analysis.transcript', liveSessionId(), detail));
    },

    async flush(): Promise<void> {
      await Promise.all([operations.flush(), analysis?.flush()]);
    },
    async close(): Promise<void> {
      await Promise.all([operations.close(), analysis?.close()]);
    },
    health: operations.health,
    get file(): string {
      return operations.file;
    },
  });
}

export type Logger = ReturnType<typeof createLogger>;
