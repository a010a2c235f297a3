// How both Volcengine services let a client in.
import { randomBytes } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';

/** An API key, or the access key of an application. Without a resource id neither counts. */
function keyOf(headers: IncomingHttpHeaders): string | undefined {
  if (!headers['x-api-resource-id']) return undefined;
  const application = headers['x-api-app-id'] ?? headers['x-api-app-key'];
  return (headers['x-api-key'] ?? (application && headers['x-api-access-key']))?.toString();
}

export const volcengineAccess = {
  keyOf,
  /** Sent twice, as by a gateway that repeats the header of the service behind it. */
  upgradeHeaders: () => Array<string>(2).fill(`X-Tt-Logid: ${randomBytes(17).toString('hex').toUpperCase()}`),
};
