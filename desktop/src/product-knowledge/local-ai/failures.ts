// The failures of the local AI. They carry only a code: the callers choose the words for the seller.
import { codedError, errorCode } from '../../shared/errors.ts';

const PREFIX = 'PRODUCT_LOCAL_AI_';

export type FailureKind =
  | 'ABORTED'
  | 'BUSY'
  | 'EXTRACTION_FAILED'
  | 'IMAGE_TOO_LARGE'
  | 'INPUT_BUDGET_EXCEEDED'
  | 'INPUT_INVALID'
  | 'INPUT_TOO_LARGE'
  | 'MODEL_START_FAILED'
  | 'OCR_FAILED'
  | 'OUTPUT_INVALID'
  | 'OUTPUT_TOO_LARGE'
  | 'OUTPUT_UNGROUNDED'
  | 'PROCESS_FAILED'
  | 'REQUEST_FAILED'
  | 'RUNTIME_INVALID'
  | 'RUNTIME_MISSING'
  | 'TIMEOUT';

export function failure(kind: FailureKind): Error {
  return Object.assign(codedError(PREFIX + kind), kind === 'ABORTED' && { name: 'AbortError' });
}

export const isFailure = (error: unknown, kind: FailureKind) => errorCode(error) === PREFIX + kind;

/** Returns a failure of the local AI as it is, and `kind` in place of any other error. */
export const asFailure = (error: unknown, kind: FailureKind) =>
  errorCode(error).startsWith(PREFIX) ? error : failure(kind);
