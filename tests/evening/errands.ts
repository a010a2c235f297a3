// What a seller does on more than one evening.
import assert from 'node:assert/strict';
import { VERIFICATION_CODE } from '../../stand-ins/membership/state.ts';
import { STAND_IN_KEY } from '../../stand-ins/network/routes.ts';
import { DEVICE_LABELS } from '../harness/virtual-audio.ts';
import { listen, readAlong, MARKED_SALE } from './audience.ts';
import type { Seller } from './seller.ts';

const PHONE = '13712345678';

/** More refused dials than an outage in these walks can use up. */
export const refusals = () => Array.from({ length: 50 }, () => ({ kind: 'refuse', status: 503 }) as const);

export async function register({ press, write, sees, field, hands, main }: Seller): Promise<void> {
  await press('注册账号');
  const form = main().getByRole('dialog');
  await hands.write(form.getByLabel('手机号'), PHONE);
  await press('获取验证码');
  await sees('验证码已发送');
  await write('短信验证码', VERIFICATION_CODE);
  await write('设置密码', 'first-password-1');
  await hands.tick(field('我已阅读并同意以上三份协议'));
  await press('注册并登录');
  await sees('想翻译成哪种语言？');
}

/** The set-up's second and third steps, up to the page about the streaming software. */
export async function prepareSound({ press, sees, speak }: Seller): Promise<void> {
  await press('继续', '开始准备');
  await sees('请对着麦克风说句话');
  await speak(0);
  await press('继续');
}

export async function chooseCable({ press, button }: Seller): Promise<void> {
  await press(/^译音输出 · /, `${DEVICE_LABELS.cable} · 直播软件`);
  await button(`译音输出 · ${DEVICE_LABELS.cable}`).waitFor();
}

/** Does something in the workbench, and returns to the shell's first screen. */
export async function inSupportMode({ press, hands, button }: Seller, work: () => Promise<void>): Promise<void> {
  await press('我的');
  await hands.press(button(/^版本 /), 5);
  await work();
  await press('退出支持模式', '汀帆同传');
}

export async function saveSettings({ press, button }: Seller): Promise<void> {
  await press('保存设置');
  await button('保存设置').waitFor({ state: 'hidden' });
}

/** In support mode, as the README tells it. */
export async function enterOwnKey(seller: Seller, provider: '千问' | '豆包'): Promise<void> {
  const { press, write, hands, field } = seller;
  await press('设置', '翻译服务');
  await hands.choose(field('服务来源'), '自备 API');
  await hands.choose(field('要设置的服务'), provider);
  if (provider === '千问') await write('业务空间 ID', 'ws-demo');
  await write(`${provider} API Key`, STAND_IN_KEY);
  await saveSettings(seller);
}

export async function goLive({ press, button }: Seller): Promise<void> {
  await press('开始翻译');
  await button('结束翻译').waitFor();
}

/** Speaks, and the stand-in answers with this sentence of its script: the viewers read it. */
export async function sayAndBeRead({ speak, desktop, window }: Seller, sentence: number): Promise<void> {
  const overlay = await readAlong(desktop.screen, await window('overlay'));
  await Promise.all([speak(sentence % 2), overlay.showed(sentence)]);
}

/** The same, and they hear it. */
export async function sayAndBeHeard(seller: Seller, sentence: number): Promise<void> {
  const cable = await listen(seller.audio);
  await sayAndBeRead(seller, sentence);
  await cable.carried(sentence);
}

/** Returns the summary's figures after the duration: sentences, recoveries and reminders. */
export async function summaryFigures({ sees, main }: Seller): Promise<string[]> {
  await sees('这场辛苦了');
  return (await main().locator('.tf-summary-figures dd:visible').allTextContents()).slice(1);
}

/** The open transcript must hold just these sentences, each with its source. */
export async function readTranscript({ sees, main }: Seller, sentences: readonly number[]): Promise<void> {
  await sees('本场文字已全部显示。');
  assert.deepEqual(await main().locator('.tf-record-columns p span').allTextContents(), [
    ...sentences.map((sentence) => MARKED_SALE[sentence]!.source),
    ...sentences.map((sentence) => MARKED_SALE[sentence]!.translation),
  ]);
}

/** Qwen's latest connection must be open, and must have been given these terms. */
export function assertTermsInForce({ standIns }: Seller, terms: Readonly<Record<string, string>>): void {
  const { closed, requests } = standIns.qwen.connections.at(-1)!;
  const sent = JSON.stringify(requests[0]);
  assert.equal(closed, null);
  for (const [source, target] of Object.entries(terms)) assert.ok(sent.includes(`"${source}":"${target}"`), sent);
}
