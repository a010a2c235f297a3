// Whether a build of this source may be given to a seller, as far as its files and settings tell.
import { existsSync, globSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { buildConfig } from '../../src/base/build-config.ts';
import { loadPrivacyDocuments } from '../../src/host/agreement/privacy-documents.ts';
import { pageFiles } from '../../src/host/windows/page-files.ts';
import { readTokenizerFiles } from '../../src/memory/live-context/live-context-tokenizer.ts';
import { QWEN38_VOICE_IDS, qwen38VoiceSampleFile } from '../../src/providers/catalog/qwen38-voices.ts';
import { errorMessage } from '../../src/shared/errors.ts';
import { SHELL_TEXT } from '../../ui/messages/shell-text.ts';
import { monthlyPurchaseEnabled, paymentsUiEnabled } from '../../ui/state/payment-flags.ts';

/** The header takes 44 bytes. */
const WAV = /^RIFF.{4}WAVE.{33}/s;

/** Alibaba's and Volcengine's keys, private keys, and signed tokens. */
const KEY = /\bsk-[a-z0-9]{16,}|\b(?:LTAI|AKLT)[a-z0-9]{12,}|BEGIN [A-Z ]*PRIVATE KEY|\beyJ[\w-]{10,}\.eyJ/i;
const LOCAL_HOST = String.raw`\b(?:localhost|127\.0\.0\.1|0\.0\.0\.0|192\.168\.\d+\.\d+|10\.\d+\.\d+\.\d+)`;
/** With a port, or with a scheme and without one. The pages' policies and the gateway's own address have neither. */
const LOCAL_ADDRESS = new RegExp(String.raw`${LOCAL_HOST}:\d{2,5}\b|(?:http|ws)s?://${LOCAL_HOST}(?![\w.:-])`, 'g');

const isFilled = (path: string | undefined) => path !== undefined && existsSync(path) && statSync(path).size > 0;

function failureOf(what: string, load: () => unknown): string[] {
  try {
    load();
    return [];
  } catch (error) {
    return [`${what}: ${errorMessage(error)}`];
  }
}

/** The files that a page's markup or script names, beside it. */
const filesNamedIn = (page: string) =>
  [
    ...readFileSync(page, 'utf8').matchAll(
      /<(?:link|script|img)[^>]* (?:href|src)="([^"]+)"|["'`](assets\/[\w./-]+\.svg)["'`]/g,
    ),
  ].map(([, inMarkup, inScript]) => join(dirname(page), (inMarkup ?? inScript)!));

function missingFiles(appPath: string): string[] {
  const pages = Object.values(pageFiles({ appPath }));
  const markups = pages.filter((path) => path.endsWith('.html') && existsSync(path));
  const besideMarkups = markups.flatMap(filesNamedIn);
  const scripts = besideMarkups.filter((path) => path.endsWith('.js') && existsSync(path));
  const reader = join(appPath, 'document-reader');
  const voices = QWEN38_VOICE_IDS.filter((id) => {
    const sample = qwen38VoiceSampleFile(id, appPath);
    return !isFilled(sample) || !WAV.test(readFileSync(sample!, 'latin1'));
  });
  const libraries = ['@img', '@napi-rs'].filter(
    (scope) => globSync(`node_modules/${scope}/**/*.node`, { cwd: reader }).length === 0,
  );
  return [
    ...[...pages, ...besideMarkups, ...scripts.flatMap(filesNamedIn), join(reader, 'reader-process.mjs')]
      .filter((path) => !isFilled(path))
      .map((path) => `missing or empty: ${path.slice(appPath.length + 1)}`),
    ...(voices.length > 0 ? [`no voice sample: ${voices.join(', ')}`] : []),
    ...libraries.map((scope) => `the document reader lacks its native library of ${scope}`),
    ...failureOf('the agreements', () => loadPrivacyDocuments(join(appPath, 'desktop/src/legal'))),
    ...failureOf('the tokenizer', () => readTokenizerFiles(appPath)),
  ];
}

function secretsIn(path: string): string[] {
  const text = readFileSync(path, 'utf8');
  const addresses = [...(text.match(LOCAL_ADDRESS) ?? [])].filter(
    (address) => !buildConfig.developmentMembershipUrl.endsWith(address),
  );
  return [
    ...(KEY.test(text) ? [`a key stands in ${basename(path)}`] : []),
    ...addresses.map((address) => `a local address stands in ${basename(path)}: ${address}`),
  ];
}

function forbiddenContent(appPath: string, host: string): string[] {
  // `*` alone leaves out names like ".env".
  const files = globSync('**/{*,.*}', { cwd: appPath, exclude: ['**/node_modules'] });
  const foreign = files.filter((file) => /\.(ts|map|env|pem|key)$|testing|stand-in/.test(file));
  // The tokenizer's files are large, and pinned.
  const texts = files.filter((file) => /\.(js|mjs|json|html|css|txt)$/.test(file) && !/tokenizer/.test(file));
  return [
    ...foreign.map((file) => `not for a seller: ${file}`),
    ...[host, ...texts.map((file) => join(appPath, file))].flatMap(secretsIn),
  ];
}

interface ReleaseSettings {
  readonly webOrigin: string;
  readonly membershipUrl: string;
  readonly chatRelayHost: string;
  readonly payments: boolean;
}

export function settingProblems({ webOrigin, membershipUrl, chatRelayHost, payments }: ReleaseSettings): string[] {
  const unsafe = Object.entries({ webOrigin, membershipUrl, chatRelayHost: `https://${chatRelayHost}` }).filter(
    // No capitals: an update's address is compared with this text.
    ([, address]) => !/^https:\/\/[a-z\d.-]+\.[a-z]+(:\d+)?$/.test(address),
  );
  return [
    ...unsafe.map(([name, address]) => `${name} is no public address such as https://www.name.cn: ${address}`),
    ...(payments ? ['payments are switched on'] : []),
  ];
}

const { webOrigin, membershipUrl, chatRelayHost } = buildConfig;
const { complaintAddress } = SHELL_TEXT;

/** The maker's addresses that are still to be set. A build for tests may keep them; no seller could sign in to one. */
export const reservedAddresses = (
  addresses: Readonly<Record<string, string>> = { webOrigin, membershipUrl, chatRelayHost, complaintAddress },
) =>
  Object.entries(addresses).flatMap(([name, address]) =>
    address.endsWith('.example') ? `${name} is still to be set: ${address}` : [],
  );

/** Returns one line for each problem. `appPath` is a build's folder, and `host` the host's script. */
export const contentProblems = (appPath: string, host: string) => [
  ...missingFiles(appPath),
  ...forbiddenContent(appPath, host),
  ...settingProblems({ ...buildConfig, payments: paymentsUiEnabled() || monthlyPurchaseEnabled() }),
];
