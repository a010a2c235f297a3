// The planted secrets, and for each the only places where it may be.
import { VERIFICATION_CODE } from '../../stand-ins/membership/state.ts';
import { saleScript, type Script } from '../../stand-ins/speech/script.ts';
import { FACT_MODEL } from '../../stand-ins/text/fact-model.ts';
import { TRANSLATION_MODEL } from '../../stand-ins/text/translation-model.ts';

/** No secret has a word such as "key" in it, by which a redaction rule could know it. */
export const PLANTED = {
  qwenKey: 'stand-in-q7c1f5b9e2d4',
  volcengineKey: 'stand-in-v3a8e6d0c7b1',
  relayKey: 'stand-in-r9b2c4f7a5e8',
  relayLogin: 'l5d3e9a1b6c2f8',
  contextKey: 'stand-in-c4e7b1d8f3a6',
  password: 'Heron-8f2a6c4e',
  verificationCode: VERIFICATION_CODE,
  /** One word of every sentence, because a subtitle or a voice gets only a part of one. */
  spoken: '紫砚鹭汀',
  translated: 'Quillmarsh',
};

/** The risky claim in each sentence opens the reminder. */
export function plantedScript(): Script {
  const sentences = saleScript().sentences.map(({ source, translation, sound }) => ({
    source: `${PLANTED.spoken}绝对好用，${source}`,
    translation: `${PLANTED.translated}: ${translation}`,
    sound,
  }));
  return { ...saleScript(), sentences };
}

const VAULT = 'decrypted credentials.vault.json';
const SIGN_IN = 'decrypted membership-session.vault.json';

const TRANSCRIPT = [
  'gateway to main',
  'page main',
  'page overlay',
  'decrypted translation-history/**',
  'exports/history-*',
  // Only a development build, such as this one, writes it.
  'user-data/local-analysis/*',
];

/** Each secret must also be found in every one of its places, so that the search cannot pass blind. */
export const EXPECTATIONS = {
  qwenKey: [VAULT, 'peer qwen', `peer ${TRANSLATION_MODEL}`],
  volcengineKey: [VAULT, 'peer volcengineAst', 'peer seedTts'],
  relayKey: [VAULT, 'peer chatRelay'],
  relayLogin: [VAULT, 'peer chatRelay'],
  contextKey: [VAULT, `peer ${FACT_MODEL}`],
  password: ['peer membership'],
  verificationCode: ['peer membership'],
  membershipToken: [SIGN_IN, 'peer membership'],
  providerToken: ['peer qwen'],
  anyIssuedToken: [SIGN_IN, 'peer membership', 'peer qwen'],
  gatewayToken: ['page main'],
  spoken: [...TRANSCRIPT, `peer ${FACT_MODEL}`],
  translated: [...TRANSCRIPT, 'peer seedTts', 'peer qwen'],
};

/** Places that hold no secret at all. Each must have been seen, or nothing was searched there. */
export const CLEAN_PLACES = [
  'page agreement',
  'page reminder',
  'page dialog',
  'child processes',
  'output',
  'user-data/logs/*',
  'user-data/memory-v1.sqlite-wal',
  'user-data/pages/Default/*',
  'tmp/tingfan-pages-*/Default/*',
];
