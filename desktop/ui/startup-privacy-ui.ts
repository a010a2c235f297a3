// The script of the first-run agreement page.
import {
  DOCUMENT_KINDS,
  type DocumentKind,
  type PrivacyDocuments,
  type StartupPrivacyBridge,
} from '../src/shared/host/agreements.ts';
import { elementById } from './dom/element-by-id.ts';
import { ignoreHeldKeys } from './dom/held-keys.ts';
import { ignoreStrayClicks } from './dom/stray-clicks.ts';

/**
 * A global that must exist before this script runs, since the wiring below reads `decline` from it
 * at once.
 */
declare const startupPrivacy: StartupPrivacyBridge;

const NOT_READY = '正式协议尚未准备好，暂时无法同意并进入应用。';

const acceptButton = elementById('accept', HTMLButtonElement);
const documentButton = (kind: DocumentKind) => elementById(`open-${kind}`);
const onClick = (id: string, react: () => unknown) => elementById(id).addEventListener('click', () => void react());

/**
 * Stays null until the load has succeeded, and also when the host has no documents. Opening one
 * then only tells that they are not ready.
 */
let documents: PrivacyDocuments | null = null;
let lastOpened: DocumentKind = 'user';

function tell(message: string): void {
  elementById('status').textContent = message;
}

function showSection(id: 'welcome' | 'refusal' | 'reader', focused: HTMLElement): void {
  for (const section of document.querySelectorAll('section')) section.hidden = section.id !== id;
  // Focus comes last, because an element inside a hidden section cannot take it.
  focused.focus();
}

function openDocument(kind: DocumentKind): void {
  if (!documents) return tell(NOT_READY);
  const title = elementById('document-title');
  const text = elementById('document-text');
  lastOpened = kind;
  title.textContent = documents[kind].title;
  text.textContent = documents[kind].body;
  showSection('reader', title);
  // A section that is not displayed cannot be scrolled, so this follows its showing. Otherwise the
  // second document could begin where the first was left.
  text.scrollTop = 0;
}

async function loadDocuments(): Promise<void> {
  try {
    ({ documents } = await startupPrivacy.documents());
    // The one place that first enables the button: without documents, or after a failed read,
    // there is nothing to agree to.
    if (documents) acceptButton.disabled = false;
    else tell(NOT_READY);
  } catch {
    tell('协议读取失败，请退出后重试。');
  }
}

async function accept(): Promise<void> {
  // Disabled before the call, so that a second click cannot send another acceptance. Only a
  // failure enables it again.
  acceptButton.disabled = true;
  try {
    await startupPrivacy.accept();
  } catch {
    tell('同意记录未能保存，请重试。');
    acceptButton.disabled = false;
  }
}

for (const kind of DOCUMENT_KINDS) onClick(`open-${kind}`, () => openDocument(kind));
// Returns the focus to the button of the document just read, so that keyboard users continue where
// they left.
onClick('back', () => showSection('welcome', documentButton(lastOpened)));
onClick('refuse', () => showSection('refusal', elementById('review')));
onClick('review', () => showSection('welcome', documentButton('user')));
onClick('quit', startupPrivacy.decline);
onClick('accept', accept);
ignoreHeldKeys(document);
ignoreStrayClicks(document);
void loadDocuments();
