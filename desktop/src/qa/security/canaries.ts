// Markers of every sensitive kind. The gate stores and logs them, and the scan of its diagnostic file must find none.

const KINDS = {
  apiKey: ['API_KEY', '7c1e'],
  cookie: ['COOKIE', '42b9'],
  rawAudio: ['RAW_AUDIO', 'd05a'],
  transcript: ['TRANSCRIPT', '9e63'],
  translation: ['TRANSLATION', '18fd'],
  providerRawError: ['PROVIDER_ERROR', 'b7a4'],
} as const;

const PRIVATE_FOLDER = 'TingfanPrivateUser';

/** Joined at run time, so that a search of the shipped files for keys finds no whole one. */
const stemOf = (kind: string) => ['TINGFAN', kind, 'FORBIDDEN'].join('_');

/** The detail of the gate's log record. */
export function canaryDetail(): Record<string, string> {
  const markers = Object.entries(KINDS).map(([member, [kind, tail]]) => [member, `${stemOf(kind)}_${tail}`] as const);
  return { ...Object.fromEntries(markers), absolutePath: `C:\\Users\\${PRIVATE_FOLDER}\\capture.pcm` };
}

export const CANARY_RECORD = 'controlled.security.redaction_canary';

/** What no file may hold in the clear. */
export const credentialStems = () => [stemOf(KINDS.apiKey[0]), stemOf(KINDS.cookie[0])];

/** What the log must never hold, whereas it may hold text that was spoken. */
export const secretStems = () => [...credentialStems(), PRIVATE_FOLDER];

/** The texts by which a canary is recognised, even when its end was cut off. */
export const canaryStems = () => [...Object.values(KINDS).map(([kind]) => stemOf(kind)), PRIVATE_FOLDER];
