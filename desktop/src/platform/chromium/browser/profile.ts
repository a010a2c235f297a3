// One running page profile: its browser, and the page server through which all of that browser's requests go.
import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { PageRules } from '../../platform.ts';
import { startPageServer } from '../page/page-server.ts';
import type { PageSite } from '../page/page-site.ts';
import type { BrowserSettings } from './browser-process.ts';
import { startBrowser, type Browser } from './browser.ts';

export interface ProfileOptions {
  readonly settings: BrowserSettings;
  /** Null: a temporary folder, removed at the end. */
  readonly folder: string | null;
  rules(): PageRules | undefined;
}

export interface Profile extends Pick<ProfileOptions, 'rules'> {
  readonly browser: Promise<Browser>;
  /** By origin. Each window has its own, and with it its own storage and permissions. */
  readonly sites: Map<string, PageSite>;
  close(): Promise<void>;
}

export function startProfile({ settings, folder, rules }: ProfileOptions): Profile {
  const sites = new Map<string, PageSite>();
  const server = startPageServer({
    siteAt: (origin) => sites.get(origin),
    allowRequest: (address) => rules()?.allowRequest(address) ?? false,
  });

  async function start(): Promise<Browser> {
    const { port } = await server;
    if (folder) return startBrowser(settings, folder, port);
    const temporary = mkdtempSync(join(settings.environment.TMPDIR ?? tmpdir(), 'tingfan-pages-'));
    const started = await startBrowser(settings, temporary, port);
    const remove = () => rm(temporary, { recursive: true, force: true, maxRetries: 10 });
    return { ...started, close: () => started.close().then(remove) };
  }

  const browser = start();
  // A failed start is reported to those who await `browser`; `close` need not report it again.
  const started = browser.catch(() => null);
  return {
    browser,
    sites,
    rules,
    async close() {
      await (await started)?.close();
      (await server).close();
    },
  };
}
