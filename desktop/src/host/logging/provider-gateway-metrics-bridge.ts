// The record writer, which passes the same record to the log and the session metrics, and the gateway options that use
// it.
import type { OperationalLogRecord } from '../../shared/host/operations.ts';
import type { PlainRecord } from '../../shared/values.ts';

export interface RecordWriterOptions {
  readonly buildRecord: (type: string, detail: unknown) => OperationalLogRecord;
  readonly enqueueRecord: (record: OperationalLogRecord) => void;
  /** True when the session metrics applied the record. */
  readonly recordMetrics: (record: OperationalLogRecord) => boolean;
}

export interface RecordWriter {
  (type: string, detail?: PlainRecord): OperationalLogRecord;
  /** The detail may be a page's, which need not be a record. */
  writeWithMetricsAcceptance(type: string, detail?: unknown): boolean;
}

function requireFunctions(code: string, candidates: readonly unknown[]): void {
  if (!candidates.every((candidate) => typeof candidate === 'function')) throw new TypeError(code);
}

export function createProviderGatewayMetricsBridge(options: RecordWriterOptions): RecordWriter {
  const { buildRecord, enqueueRecord, recordMetrics } = options;
  requireFunctions('PROVIDER_GATEWAY_METRICS_BRIDGE_INVALID', [buildRecord, enqueueRecord, recordMetrics]);

  function write(type: string, detail: unknown = {}) {
    const record = buildRecord(type, detail);
    enqueueRecord(record);
    return { record, metricsAccepted: recordMetrics(record) };
  }

  return Object.assign((type: string, detail?: PlainRecord) => write(type, detail).record, {
    writeWithMetricsAcceptance: (type: string, detail?: unknown) => write(type, detail).metricsAccepted,
  });
}

type Reader = (...values: never[]) => unknown;

interface GatewayReaders {
  readonly getSettings: Reader;
  readonly getCredentials: Reader;
  readonly isEndpointConsentGranted: Reader;
  readonly getApiConnection?: Reader;
  readonly getConnectionCredentials?: Reader;
}

/** The gateway must log through the record writer, or the session metrics would miss its connection attempts. */
export function createProviderGatewayRuntimeOptions<Readers extends GatewayReaders>({
  providerGatewayMetricsBridge: logger,
  ...readers
}: Readers & { readonly providerGatewayMetricsBridge: RecordWriter }) {
  const { getSettings, getCredentials, isEndpointConsentGranted, getApiConnection, getConnectionCredentials } = readers;
  const optional = [getApiConnection, getConnectionCredentials].filter((reader) => reader !== undefined);
  const required = [getSettings, getCredentials, isEndpointConsentGranted, logger];
  requireFunctions('PROVIDER_GATEWAY_RUNTIME_OPTIONS_INVALID', [...required, ...optional]);
  return Object.freeze({ ...readers, logger });
}
