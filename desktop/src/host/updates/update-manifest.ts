// The manifest of the latest release: fetched within fixed limits, and accepted only in its exact format.
import type { ClientRequest, IncomingMessage } from 'node:http';
import https from 'node:https';
import { backgroundTimers } from '../../base/background-timers.ts';
import { readAtMost } from '../../base/bounded-request.ts';
import { buildConfig } from '../../base/build-config.ts';
import { withDeadline } from '../../shared/async.ts';
import { codedError } from '../../shared/errors.ts';
import type { Timers } from '../../shared/timers.ts';
import { asRecord, isCount } from '../../shared/values.ts';

export const MANIFEST_URL = `${buildConfig.webOrigin}/downloads/windows/latest.json`;
/**
 * Inclusive: a body of exactly 65,536 bytes passes.
 */
const MAX_RESPONSE_BYTES = 64 * 1024;
/**
 * One limit for connecting, the headers and the whole body together.
 */
const REQUEST_TIMEOUT_MS = 8000;

/**
 * The checker logs only these codes as they are; it replaces any other with 'unavailable'.
 */
export const FAILURE_REASONS = [
  'timeout',
  'network',
  'http_status',
  'response_too_large',
  'invalid_manifest',
  'invalid_version',
] as const;

type FailureReason = (typeof FAILURE_REASONS)[number];
const failure = (reason: FailureReason) => codedError(reason, 'Update check unavailable');

export interface UpdateManifest {
  readonly platform: 'windows';
  readonly version: string;
  readonly fileName: string;
  readonly bytes: number;
  readonly sha256: string;
  readonly url: string;
  readonly releaseNotes: readonly string[];
}

const VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)$/;

export function parseVersion(version: unknown): number[] {
  const numbers = typeof version === 'string' && VERSION.exec(version)?.slice(1).map(Number);
  // Beyond the safe integers two different versions could round to the same number and compare as
  // equal.
  if (!numbers || !numbers.every(Number.isSafeInteger)) throw failure('invalid_version');
  return numbers;
}

/** 1, -1 or 0. */
export function compareVersions(left: string, right: string): number {
  const others = parseVersion(right);
  const differences = parseVersion(left).map((number, place) => number - others[place]!);
  // The first differing place decides: 1.10.0 against 1.9.9 gives the differences 0, 1 and -9, so
  // the result is 1.
  return Math.sign(differences.find((difference) => difference !== 0) ?? 0);
}

const matches = (value: unknown, pattern: RegExp): value is string => typeof value === 'string' && pattern.test(value);

function isOnWebHost(address: string): boolean {
  // `URL.parse` gives null for a malformed address, which then fails the origin comparison. The
  // origin covers scheme, host and port, but not a user name, password or fragment, so these are
  // checked separately.
  const url = URL.parse(address);
  return (
    url?.origin === buildConfig.webOrigin && url.protocol === 'https:' && !url.username && !url.password && !url.hash
  );
}

/**
 * The `Record` type demands a rule for each field of `UpdateManifest`, so a new field cannot be
 * added without one.
 */
const FIELD_RULES: Record<keyof UpdateManifest, (value: unknown) => boolean> = {
  platform: (value) => value === 'windows',
  // A bad version does not give false: `parseVersion` throws 'invalid_version', which passes
  // through `validateManifest`.
  version: (value) => parseVersion(value).length === 3,
  // Refuses path separators, the other characters that Windows forbids, and a dot or space at the
  // end, which also rules out '..'.
  fileName: (value) => matches(value, /^[^<>:"/\\|?*\x00-\x1f\x7f]{1,255}(?<![. ])$/),
  bytes: (value) => isCount(value) && value > 0,
  sha256: (value) => matches(value, /^[0-9a-f]{64}$/i),
  // The raw text is checked first, because URL parsing would quietly drop line breaks and encode
  // spaces.
  url: (value) => matches(value, /^[^\x00-\x20\x7f]{1,2048}$/) && isOnWebHost(value),
  // The `s` flag lets a note contain line breaks.
  releaseNotes: (value) =>
    Array.isArray(value) && value.length <= 10 && value.every((note) => matches(note, /^.{0,200}$/s)),
};

export const MANIFEST_KEYS = Object.keys(FIELD_RULES);

export function validateManifest(value: unknown): UpdateManifest {
  const fields = asRecord(value);
  const keys = Object.keys(fields);
  // Equal counts and only known keys together mean that no field is missing or extra.
  const valid =
    keys.length === MANIFEST_KEYS.length &&
    keys.every((key) => MANIFEST_KEYS.includes(key)) &&
    Object.entries(FIELD_RULES).every(([key, holds]) => holds(fields[key]));
  if (!valid) throw failure('invalid_manifest');
  return structuredClone(value) as UpdateManifest;
}

function refusalOf({ statusCode, headers }: IncomingMessage): FailureReason | null {
  if (statusCode !== 200) return 'http_status';
  // A missing length counts as 0 and passes here; the limit is then enforced while the body is
  // read.
  const declared = headers['content-length'] ?? '0';
  return /^\d+$/.test(declared) && Number(declared) <= MAX_RESPONSE_BYTES ? null : 'response_too_large';
}

export interface FetchManifestOptions {
  readonly get?: (address: string, options: https.RequestOptions) => ClientRequest;
  readonly timers?: Timers;
}

function networkFailure(): never {
  throw failure('network');
}

/** Uses a separate connection, which `fetch` cannot promise: no cookies, account, proxy or redirects. */
function download({ get = https.get, timers = backgroundTimers }: FetchManifestOptions): Promise<string> {
  // Kept outside `exchange`, so that the request can be destroyed when the deadline ends first.
  let request: ClientRequest | undefined;

  async function exchange(): Promise<string> {
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      request = get(MANIFEST_URL, { agent: false, headers: { Accept: 'application/json' } });
      request.on('response', resolve).on('error', reject);
    }).catch(networkFailure);
    const refusal = refusalOf(response);
    if (refusal) throw failure(refusal);
    const body = await readAtMost(response, MAX_RESPONSE_BYTES).catch(networkFailure);
    if (!body) throw failure('response_too_large');
    // It removes the byte order mark, with which Windows' own tools save the file.
    return new TextDecoder().decode(body);
  }

  const deadline = { timeoutMs: REQUEST_TIMEOUT_MS, timers, timeoutError: () => failure('timeout') };
  // Runs after success, failure and timeout alike. The request is still undefined if `get` itself
  // threw.
  return withDeadline(exchange, deadline).finally(() => request?.destroy());
}

/** Fails with one of `FAILURE_REASONS` as the error's code. */
export async function fetchManifest(options: FetchManifestOptions = {}): Promise<UpdateManifest> {
  // Outside the `try`, so that codes such as 'timeout' and 'network' reach the caller unchanged.
  const text = await download(options);
  try {
    return validateManifest(JSON.parse(text));
  } catch {
    // Broken JSON and a bad version both end as this one code.
    throw failure('invalid_manifest');
  }
}
