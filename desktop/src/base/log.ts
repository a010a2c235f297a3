// How a module of the host writes to the operations log.
import type { PlainRecord } from '../shared/values.ts';

/** Takes a dotted lower-case type and its detail. It redacts the detail, never throws and never waits. */
export type Log = (type: string, detail?: PlainRecord) => void;
