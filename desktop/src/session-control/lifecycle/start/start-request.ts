// A start request as the page sent it: its field names are known, its values are not.
import type { RequestOf } from '../../../shared/bridge/bridge-sides.ts';

export type StartRequest = NonNullable<RequestOf<'startRuntime'>>;

/** Original output needs no provider, so it runs on an own-key lease even when the platform is chosen. */
export const isPlatformStart = ({ apiSource, outputMode }: StartRequest) =>
  apiSource === 'platform' && outputMode !== 'original';
