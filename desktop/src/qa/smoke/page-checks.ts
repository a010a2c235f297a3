// What the start-up smoke demands of each page besides its controls: exactly its own bridge, a strict content policy, a
// style sheet, and that it does the one thing that nobody can sell without.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { PageWindow } from '../../platform/platform.ts';
import { waitAtMost } from '../../shared/async.ts';
import { bridgeRequests } from '../../shared/bridge/bridge-contract.ts';
import { bridgeEvents } from '../../shared/bridge/bridge-events.ts';
import { sleep } from '../../shared/timers.ts';
import { asRecord, textOf } from '../../shared/values.ts';
import type { StartupSmokePorts } from './smoke-ports.ts';

const MORVIK_HOST = [...Object.keys(bridgeRequests), ...bridgeEvents];
const STARTUP_PRIVACY = ['documents', 'accept', 'decline'];

const POLL_MS = 80;
const POLL_LIMIT_MS = 10_000;
const SUBTITLE = { active: true, source: '字幕烟测', translation: 'Subtitle smoke' };

const readingOf = (bridge: string) => `({
  members: Object.keys(globalThis.${bridge} ?? {}),
  reachesNode: typeof require !== 'undefined' || typeof process !== 'undefined',
  policy: document.querySelector('head meta[http-equiv="Content-Security-Policy"]')?.content ?? '',
  styled: getComputedStyle(document.body).marginTop === '0px',
})`;

/** The screens have a sheet of their own, and get their layout when the shell is mounted. */
const SCREENS_LAID_OUT = "getComputedStyle(document.getElementById('shell-root')).display === 'grid'";

/** A transition would still show what soon is invisible, and the line's padding gives it a height without any letters. */
const SUBTITLE_DRAWN = `(() => {
  for (const transition of document.getAnimations()) transition.cancel();
  const line = document.getElementById('overlay-translation');
  const { top, bottom, width } = line.getBoundingClientRect();
  const { fontSize, color } = getComputedStyle(line);
  const inSight = width > 0 && bottom - top >= parseFloat(fontSize) && top >= 0 && bottom <= innerHeight;
  const opaque = line.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  return line.textContent === '${SUBTITLE.translation}' && inSight && opaque && !/, 0\\)$/.test(color);
})()`;

const MAY_AGREE = "document.getElementById('accept')?.disabled === false";
const AGREE = "document.getElementById('accept').click()";

/** The port is of no interest: only a refusal by the policy raises the event. */
const MAY_REACH_GATEWAY = `new Promise((resolve) => {
  addEventListener('securitypolicyviolation', () => resolve(false), { once: true });
  new WebSocket('ws://127.0.0.1:9').onerror = () => setTimeout(() => resolve(true), 20);
})`;

/** The policy must name the page's own files as the only source of scripts. */
function isStrict(policy: string): boolean {
  const directives = Object.fromEntries(
    policy.split(';').map((directive) => {
      const [name, ...sources] = directive.trim().split(/\s+/);
      return [name, sources.join(' ')];
    }),
  );
  const { 'default-src': others, 'script-src': scripts = others, 'object-src': objects, 'base-uri': base } = directives;
  return scripts === "'self'" && objects === "'none'" && base === "'none'";
}

const without = (names: readonly string[], others: readonly string[]) => names.filter((name) => !others.includes(name));

async function pageProblems(page: string, window: PageWindow, bridge: string, expected: readonly string[]) {
  // A page that was never loaded has none of all this.
  const { members, reachesNode, policy, styled } = asRecord(await window.evaluate(readingOf(bridge)).catch(() => null));
  const found = Array.isArray(members) ? members.map(textOf) : [];
  const [extra, missing] = [without(found, expected), without(expected, found)];
  return [
    extra.length > 0 && `${page}的接口多出 ${extra.join('、')}`,
    missing.length > 0 && `${page}的接口缺少 ${missing.length === expected.length ? '全部成员' : missing.join('、')}`,
    reachesNode !== false && `${page}能直接使用 Node`,
    !isStrict(textOf(policy)) && `${page}的内容安全策略缺失或过宽`,
    styled !== true && `${page}没有样式`,
  ].filter((problem) => problem !== false);
}

/** Whether the script's value becomes true before the limit. It fails as long as the page is still loading. */
async function becomesTrue(window: PageWindow, script: string, { timers }: StartupSmokePorts): Promise<boolean> {
  for (let waitedMs = 0; waitedMs < POLL_LIMIT_MS; waitedMs += POLL_MS) {
    if ((await window.evaluate(script).catch(() => false)) === true) return true;
    await sleep(POLL_MS, timers);
  }
  return false;
}

/** Agrees as a new customer does, behind a hidden window and into a receipt of its own. */
async function agreementProblems(ports: StartupSmokePorts): Promise<string[]> {
  const receiptPath = join(ports.lifecycle.userData(), `agreement-smoke-${process.pid}.json`);
  const agreement = ports.openAgreement(receiptPath);
  const decision = agreement.decision.then(
    ({ accepted }) => accepted,
    // The page could not be loaded.
    () => false,
  );
  const window = await agreement.window;
  try {
    const ready = await becomesTrue(window, MAY_AGREE, ports);
    const problems = await pageProblems('协议窗口', window, 'startupPrivacy', STARTUP_PRIVACY);
    if (ready) await window.evaluate(AGREE);
    const accepted = ready && (await waitAtMost(decision, POLL_LIMIT_MS, ports.timers));
    return accepted ? problems : [...problems, '新用户无法在协议窗口点击“同意”进入应用'];
  } finally {
    window.destroy();
    rmSync(receiptPath, { force: true });
  }
}

async function subtitleIsDrawn(overlay: PageWindow, ports: StartupSmokePorts): Promise<boolean> {
  const { timers, updateOverlay } = ports;
  // Repeatedly, because the main page clears the subtitle once more when it has started.
  const showing = timers.setRepeatingTimer(() => updateOverlay(SUBTITLE), 5 * POLL_MS);
  try {
    return await becomesTrue(overlay, SUBTITLE_DRAWN, ports);
  } finally {
    timers.clearTimer(showing);
    updateOverlay({});
  }
}

/** Returns one sentence for each problem. */
export async function examinePages(ports: StartupSmokePorts): Promise<string[]> {
  const main = await ports.waitForLoad(ports.mainWindow());
  const overlay = await ports.waitForLoad(ports.overlayWindow());
  const [ofPages, reachesGateway, drawsSubtitle, laysOutScreens] = await Promise.all([
    Promise.all([
      pageProblems('主窗口', main, 'morvikHost', MORVIK_HOST),
      pageProblems('字幕窗口', overlay, 'morvikHost', MORVIK_HOST),
      agreementProblems(ports),
    ]),
    main.evaluate(MAY_REACH_GATEWAY),
    subtitleIsDrawn(overlay, ports),
    becomesTrue(main, SCREENS_LAID_OUT, ports),
  ]);
  return [
    ...ofPages.flat(),
    ...(reachesGateway === true ? [] : ['主窗口的内容安全策略挡住了翻译连接']),
    ...(laysOutScreens ? [] : ['主窗口的界面没有样式']),
    ...(drawsSubtitle ? [] : ['字幕窗口没有画出字幕']),
  ];
}
