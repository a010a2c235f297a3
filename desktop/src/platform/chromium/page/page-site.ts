// What one window's origin serves: its document, the files in that document's folder and the bridge's long messages.
import { readFile, realpath } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { dirname, extname, join, sep } from 'node:path';
import { sha256Digest } from '../../../base/digest.ts';
import { isOneOf } from '../../../shared/values.ts';

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.wav': 'audio/wav',
};

/** Left out on purpose: new windows, downloads, and navigation of the window by a frame. */
const SANDBOX = 'sandbox allow-scripts allow-same-origin allow-forms allow-modals';

/** The browser has no permission for these: it would show its own chooser, or allow them without asking. */
const REFUSED_FEATURES = ['display-capture', 'usb', 'serial', 'hid', 'fullscreen', 'picture-in-picture', 'payment'];

export type PageSource = { readonly file: string } | { readonly markup: string };

export interface PageSite {
  readonly source: PageSource;
  readonly scripts: boolean;
  /** Nothing is served before this succeeds, or the page could run before its bridge is there. */
  readonly prepared: Promise<unknown>;
  longMessageAt(pathname: string): string | undefined;
}

/** Links are followed before the path is judged, so that none leads out of the folder. */
async function fileWithin(folder: string, pathname: string): Promise<Buffer | null> {
  try {
    const [root, file] = await Promise.all([realpath(folder), realpath(join(folder, decodeURIComponent(pathname)))]);
    return file.startsWith(root + sep) ? await readFile(file) : null;
  } catch {
    // A missing file, a folder or a malformed name: to the page all are "not found".
    return null;
  }
}

async function contentAt({ source, longMessageAt }: PageSite, pathname: string): Promise<Buffer | string | null> {
  const message = longMessageAt(pathname);
  if (message !== undefined) return message;
  if ('file' in source) return fileWithin(dirname(source.file), pathname);
  return pathname === '/' ? source.markup : null;
}

export async function servePage(site: PageSite, url: URL, request: IncomingMessage, response: ServerResponse) {
  const [preparation] = await Promise.allSettled([site.prepared]);
  // "No content" leaves the window blank; the host gets the error from `load`.
  if (preparation.status === 'rejected') return void response.writeHead(204).end();
  const ownRequest = isOneOf(request.headers['sec-fetch-site'], ['none', 'same-origin']);
  const content = ownRequest ? await contentAt(site, url.pathname) : null;
  // The browser asks for an icon by itself, and would report a missing one as an error of the page.
  if (content === null) return void response.writeHead(url.pathname === '/favicon.ico' ? 204 : 404).end();
  const extension = extname(url.pathname) || '.html';
  // The browser keeps the compiled form only of a script that it may store. It still asks at every load.
  const etag = extension === '.js' ? `"${sha256Digest(content)}"` : null;
  if (request.headers['if-none-match'] === etag) return void response.writeHead(304).end();
  response.writeHead(200, {
    'content-type': CONTENT_TYPES[extension] ?? 'application/octet-stream',
    'content-security-policy': site.scripts ? SANDBOX : `${SANDBOX}; script-src 'none'`,
    'permissions-policy': REFUSED_FEATURES.map((feature) => `${feature}=()`).join(', '),
    ...(etag ? { 'cache-control': 'no-cache', etag } : { 'cache-control': 'no-store' }),
  });
  response.end(content);
}
