// Keeping secrets out of the texts that the gateway shows or logs.
import { errorCode } from '../../shared/errors.ts';
import type { Credentials } from '../../shared/providers/provider-types.ts';
import { textOf } from '../../shared/values.ts';

const BEARER = /bearer\s+\S+/gi;
const NAMED_SECRET = /((?:(?:api|access|app)[ _-]?(?:key|token|id)|secret|password)\s*(?:(?:=|:|is)\s*)?)[^\s,;]+/gi;

/** Shorter values could also match harmless text or Base64 audio. */
const MIN_SECRET_LENGTH = 8;

/**
 * Returns only the code when the line itself failed. The text of such an error may hold any number, or the names in the
 * certificate of a portal ("auth.…"), and would pass for a refused key.
 */
function textOfError(error: Error): string {
  const code = errorCode(error);
  return 'syscall' in error || /CERT|UNABLE_TO_VERIFY/.test(code) ? `socket ${code}` : error.message;
}

export function safeError(error: unknown, fallback: string): string {
  const text = error instanceof Error ? textOfError(error) : textOf(error);
  return text.replace(BEARER, 'Bearer [REDACTED]').replace(NAMED_SECRET, '$1[REDACTED]').slice(0, 500) || fallback;
}

/** Removes credentials from provider text that goes to the page: a provider may quote the key that it rejects. */
export function withoutCredentials(text: string, { apiKey, appId, appKey, accessKey }: Credentials): string {
  return [apiKey, accessKey, appKey, appId].reduce<string>(
    (rest, secret = '') => (secret.length < MIN_SECRET_LENGTH ? rest : rest.replaceAll(secret, '[REDACTED]')),
    text,
  );
}
