// The first-run agreement: nothing of the application starts before the user has accepted the current texts.
import { join } from 'node:path';
import { readJson, writeJsonAtomic } from '../../base/durable-json.ts';
import type { Lifecycle, PageWindow, Platform } from '../../platform/platform.ts';
import { smallerSize } from '../../shared/geometry.ts';
import {
  DOCUMENT_KINDS,
  PRIVACY_VERSION,
  privacyRequestKind,
  type PrivacyDocuments,
  type StartupPrivacyCalls,
} from '../../shared/host/agreements.ts';
import { isSha256Hex } from '../../shared/sha256.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';
import { pageFiles } from '../windows/page-files.ts';
import {
  createPrivacyReceipt,
  loadPrivacyDocuments,
  NOT_READY,
  privacyReceiptMatches,
  type PrivacyReceipt,
} from './privacy-documents.ts';

const PROFILE = 'startup-privacy';

/** The folder with the texts that the application ships. */
export const agreementTexts = ({ appPath }: Pick<Lifecycle, 'appPath'>) => join(appPath, 'desktop', 'src', 'legal');

export interface StartupPrivacyOptions {
  readonly platform: Pick<Platform, 'lifecycle' | 'profiles' | 'windows' | 'displays' | 'messaging'>;
  readonly receiptPath: string;
  readonly documentsPath: string;
  /** For a test run, which shows nobody a window. */
  readonly hidden?: boolean;
  /** Receives the agreement window, and null when it is gone. */
  readonly setWindow: (window: PageWindow | null) => void;
}

export interface StartupPrivacyDecision {
  readonly accepted: boolean;
  /** After an acceptance, call this only once another window exists: closing the last window ends the application. */
  readonly close: () => void;
}

function finishedDocuments(directory: string): PrivacyDocuments | null {
  try {
    return loadPrivacyDocuments(directory);
  } catch {
    // The window still opens, and says that there is nothing to accept yet.
    return null;
  }
}

function createAgreementWindow({ platform, hidden }: StartupPrivacyOptions): PageWindow {
  const { lifecycle, profiles, windows, displays } = platform;
  const { icon, agreementBridge } = pageFiles(lifecycle);
  // The buttons are at its foot, which a small display with large text would cut off.
  const { workArea } = displays.primary();
  profiles.setRules(PROFILE, { allowMicrophone: () => false, allowRequest: () => false });
  const window = windows.create({
    role: 'agreement',
    profile: PROFILE,
    title: '欢迎使用汀帆同传',
    icon,
    bridge: agreementBridge,
    bounds: smallerSize({ width: 680, height: 690 }, workArea),
    minimumSize: smallerSize({ width: 520, height: 560 }, workArea),
  });
  if (!hidden) window.on('readyToShow', () => window.show());
  return window;
}

/**
 * The first acceptance, refusal or window close is the decision. An acceptance counts only once its receipt is written.
 */
function awaitDecision(window: PageWindow, documents: PrivacyDocuments | null, options: StartupPrivacyOptions) {
  const decision = Promise.withResolvers<boolean>();
  let decided = false;
  function decide(accepted: boolean): void {
    decided = true;
    decision.resolve(accepted);
  }

  const calls: StartupPrivacyCalls = {
    documents: () => ({ version: PRIVACY_VERSION, ready: documents !== null, documents }),
    accept() {
      if (!documents || decided) throw new Error(NOT_READY);
      writeJsonAtomic(options.receiptPath, createPrivacyReceipt(documents));
      decide(true);
      window.hide();
      return { accepted: true };
    },
    decline() {
      decide(false);
      return { accepted: false };
    },
  };
  const removers = Object.entries(calls).map(([name, call]) =>
    options.platform.messaging.handle(privacyRequestKind(name), (from) => {
      if (from.window !== window || !from.topFrame || from.address !== window.address)
        throw new Error('PRIVACY_SENDER_DENIED');
      return call();
    }),
  );

  window.on('closed', () => decide(false));
  window.load(pageFiles(options.platform.lifecycle).agreementPage).catch(decision.reject);
  return decision.promise.finally(() => removers.forEach((remove) => remove()));
}

export async function ensureStartupPrivacy(options: StartupPrivacyOptions): Promise<StartupPrivacyDecision> {
  const documents = finishedDocuments(options.documentsPath);
  if (documents && privacyReceiptMatches(readJson(options.receiptPath, null), documents))
    return { accepted: true, close() {} };

  const window = createAgreementWindow(options);
  options.setWindow(window);
  window.on('closed', () => options.setWindow(null));
  return { accepted: await awaitDecision(window, documents, options), close: () => window.destroy() };
}

export interface PrivacyBoundarySteps {
  readonly documents: PrivacyDocuments;
  readonly readReceipt: () => unknown;
  /** Only `true`, or a promise of it, is consent. */
  readonly requestConsent: (documents: PrivacyDocuments) => unknown;
  readonly saveReceipt: (receipt: PrivacyReceipt) => unknown;
  readonly initialize: () => unknown;
}

/** The same flow without a window. False: declined, with nothing saved and nothing initialised. */
export async function runPrivacyBoundary({ documents, ...steps }: PrivacyBoundarySteps): Promise<boolean> {
  const isWhole = ({ body, sha256 }: PlainRecord) => Boolean(body) && isSha256Hex(sha256);
  if (!DOCUMENT_KINDS.every((kind) => isWhole(asRecord(asRecord(documents)[kind])))) throw new Error(NOT_READY);
  if (!privacyReceiptMatches(await steps.readReceipt(), documents)) {
    if ((await steps.requestConsent(documents)) !== true) return false;
    await steps.saveReceipt(createPrivacyReceipt(documents));
  }
  await steps.initialize();
  return true;
}
