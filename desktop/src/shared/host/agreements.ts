// The three agreements, as the host loads them and as the first-run window asks for them.

export const PRIVACY_VERSION = '2026-10-08-beta-v1';

export const DOCUMENT_NAMES = Object.freeze({
  user: '用户协议',
  privacy: '隐私政策',
  membership: '会员与充值服务协议',
});

export type DocumentKind = keyof typeof DOCUMENT_NAMES;
export const DOCUMENT_KINDS = Object.keys(DOCUMENT_NAMES) as readonly DocumentKind[];

export interface PrivacyDocument {
  readonly kind: DocumentKind;
  readonly title: string;
  readonly version: string;
  readonly body: string;
  readonly sha256: string;
}

export type PrivacyDocuments = Readonly<Record<DocumentKind, PrivacyDocument>>;

/** The requests of the agreement page, which finds them under the global name `startupPrivacy`. */
export interface StartupPrivacyCalls {
  documents(): { version: string; ready: boolean; documents: PrivacyDocuments | null };
  accept(): { accepted: true };
  decline(): { accepted: false };
}

export type StartupPrivacyBridge = {
  readonly [Name in keyof StartupPrivacyCalls]: () => Promise<ReturnType<StartupPrivacyCalls[Name]>>;
};

export const privacyRequestKind = (name: string) => `startupPrivacy.${name}`;
