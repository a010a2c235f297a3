// Every file of the user's folder is damaged in turn, in three ways, and the application is started on it.
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { cpSync, existsSync, globSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { after, test } from 'node:test';
import { SALE } from '../live/sale.ts';
import { beginEvening, picture } from './evening.ts';

/**
 * The keys become part of the tests' names. Each function gets the sound bytes and returns what is
 * written in their place.
 */
const DAMAGES: Record<string, (bytes: Buffer) => Buffer | string> = {
  'cut off': (bytes) => bytes.subarray(0, bytes.length / 2),
  // The length stays the same, so the size alone does not give the damage away.
  garbage: (bytes) => randomBytes(bytes.length),
  'of the wrong shape': () => '[{"version":"x"}]',
};

/** What the shell must say. Any other file holds nothing that the seller would miss, and its damage is not told. */
const TOLD: Record<string, string> = {
  'settings.json': '设置文件损坏，已从上一版备份恢复',
  'api-connections.json': '自备接口设置曾损坏',
  'credentials.vault.json': '接口密钥无法读取',
  'membership-session.vault.json': '登录信息无法读取，请重新登录',
  'protected-strings.key': '登录信息无法读取，请重新登录',
  'memory-v1.sqlite': '专用词库损坏',
  'memory-v1.sqlite.recovery.json': '专用词库损坏',
  'product-knowledge-v1.sqlite': '商品资料库损坏',
  'presenter-profiles-v1.json': '主播配置方案文件损坏',
  'market-compliance-rules-v1.json': '市场规则文件损坏',
};
/**
 * For these, the application must keep the damaged bytes beside the original, under a name with
 * `.corrupt-`, even when it tells the seller nothing.
 */
const SET_ASIDE = [
  'credentials.vault.json',
  'memory-v1.sqlite',
  'product-knowledge-v1.sqlite',
  'presenter-profiles-v1.json',
];
/** An ordinary evening does not write these. */
const RARE = [
  'market-compliance-rules-v1.json',
  'live-acceptance-v1.json',
  'provider-endpoint-consents.json',
  'membership-topup-intents.vault.json',
  'memory-v1.sqlite.recovery.json',
];
/**
 * It is left out of the general loop, because its damage brings up the agreement before the main
 * page can be used.
 */
const RECEIPT = 'startup-privacy-consent.json';

/**
 * One evening serves all the tests below. It gets the file's own `after` instead of a test's, so
 * its cleanup waits for the last of them. It runs at the top level because the tests are named
 * after the files it leaves behind.
 */
const { seller, shell, launchAgain } = await beginEvening({ after }, 'qwen');
const { userData, folder } = seller.desktop;
const { settings } = await seller.ask('getBootstrap');
await seller.ask('savePresenterProfile', { name: '晚场', settings });
// This is the one term that the memory must still hold after damage to any other file.
await seller.ask('upsertMemory', { sourceText: '青松', targetText: 'Green Pine', targetLanguage: 'en' });
for (const sale of [0, 1]) {
  await shell.start();
  await shell.sell(sale);
  await shell.stop();
  await shell.press('返回直播台');
}
/**
 * The list starts with the latest sale, so `newer` holds the sentence `SALE[1]` and `older` holds
 * `SALE[0]`.
 */
const [newer, older] = await seller.ask('listTranslationHistory');
// The application has to be closed before the copy, or files could change while they are copied.
await seller.quit();

const sound = join(folder, 'sound-copy');
cpSync(userData, sound, { recursive: true });
/**
 * The pattern also matches folders, which are dropped here.
 */
const files = globSync('**', { cwd: sound }).filter((file) => statSync(join(sound, file)).isFile());
const inBrowser = files.filter((file) => file.startsWith('pages/'));
const inRecord = (file: string) => file.startsWith('translation-history/');
const recordFile = (name: string) => files.find((file) => file.endsWith(`${newer!.id}/${name}`))!;

/**
 * The whole folder is rebuilt from the sound copy each time, so nothing that an earlier start
 * wrote or set aside reaches the next test. The application must not be running.
 */
function damageOnly(chosen: readonly string[], damage: (bytes: Buffer) => Buffer | string): void {
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
  cpSync(sound, userData, { recursive: true });
  // A file that the evening did not write gets a small JSON text to damage. Its 13 bytes, cut off
  // at 6, leave `{"vers`.
  for (const path of chosen.map((file) => join(userData, file)))
    writeFileSync(path, damage(existsSync(path) ? readFileSync(path) : Buffer.from('{"version":1}')));
}

/**
 * It quits even when the walk fails, so that no application is left running on the folder that the
 * next test replaces.
 */
async function withApplication(walk: (application: Awaited<ReturnType<typeof launchAgain>>) => Promise<void>) {
  const application = await launchAgain();
  await walk(application).finally(application.quit);
}

for (const [kind, damage] of Object.entries(DAMAGES)) {
  // The browser's files, the transcripts and the receipt have tests of their own below.
  for (const file of [...files, ...RARE].filter((one) => !inBrowser.includes(one) && !inRecord(one) && one !== RECEIPT))
    test(`${file} is ${kind}`, async () => {
      damageOnly([file], damage);
      // The bytes are read before the start, because the application may replace the file. They
      // are compared with the set-aside copy at the end.
      const damaged = readFileSync(join(userData, file));
      // The half that is left of the memory still holds every term.
      const told = file === 'memory-v1.sqlite' && kind === 'cut off' ? undefined : TOLD[file];
      await withApplication(async ({ shell, main, ask }) => {
        // A sign-in file of another shape counts as none.
        if (file === 'membership-session.vault.json' && kind === 'of the wrong shape')
          return shell.sees('欢迎使用汀帆同传');
        if (told) await shell.sees(told, `damaged-${basename(file)}`);
        // A signed-out seller sees only the welcome, so the checks of the main page are skipped.
        // The check for a set-aside copy still runs.
        if (told?.includes('重新登录')) return shell.sees('欢迎使用汀帆同传');
        if (told) await shell.press(/^(知道了|我已知晓，允许译音)$/);
        // The button may be there but disabled for a while, so both conditions must hold at once.
        await shell.button('开始翻译').and(main.locator(':enabled')).waitFor();
        await main.locator('.tf-notice .tf-banner').waitFor({ state: 'detached' });
        assert.equal((await ask('listTranslationHistory')).length, 2);
        // The memory is empty only if its own file was damaged and the loss was told. A cut-off
        // memory, or a damaged recovery file, still leaves 1 term.
        assert.equal((await ask('getMemory')).entries.length, told && file === 'memory-v1.sqlite' ? 0 : 1);
      });
      // If no copy was made, `kept` is undefined and `join` throws, which fails the test for a
      // file in `SET_ASIDE`.
      const [kept] = globSync(`${file}.corrupt-*Z`, { cwd: userData });
      if (SET_ASIDE.includes(file)) assert.ok(readFileSync(join(userData, kept!)).equals(damaged));
    });

  test(`the agreement’s receipt is ${kind}: it is asked for again`, async () => {
    damageOnly([RECEIPT], damage);
    const application = await seller.desktop.launch({ standIns: seller.standIns });
    const agreement = await application.page('agreement');
    await picture(agreement, 'damaged-receipt');
    // Without `exact`, the name would also match a longer one that contains it, such as 不同意.
    await agreement.getByRole('button', { name: '同意', exact: true }).click();
    await (await application.page('main')).getByRole('button', { name: '开始翻译' }).waitFor();
    await application.quit();
  });

  test(`a transcript’s metadata is ${kind}: the other transcript is still read`, async () => {
    damageOnly([recordFile('metadata.vault')], damage);
    await withApplication(async ({ shell, main }) => {
      await shell.press('翻译记录');
      await shell.sees('有翻译记录无法读取', 'damaged-transcript-list');
      // Only the newer record is damaged, so the older one must still open and show the first
      // sale's sentence.
      await main.locator(`[data-focus-key="record-${older!.id}"]`).click();
      await shell.sees(SALE[0]!.translation);
    });
  });

  test(`a transcript’s page is ${kind}`, async () => {
    damageOnly([recordFile('page-0.vault')], damage);
    await withApplication(async ({ shell }) => {
      await shell.openTranscript();
      await shell.sees('有翻译记录无法读取', 'damaged-transcript-page');
    });
  });

  test(`every file of the browser’s profile is ${kind}: what lived in it is named`, async () => {
    // All of the profile's files are damaged at once here, not one in each test. The transcripts
    // lie outside the profile, so both must still be listed.
    damageOnly(inBrowser, damage);
    await withApplication(async ({ shell, ask }) => {
      await shell.sees('部分数据损坏，已重置', 'damaged-browser-profile');
      assert.equal((await ask('listTranslationHistory')).length, 2);
    });
  });
}

test('the vault is whole but cannot be decrypted: a start names the missing key', async () => {
  // The file remains valid JSON of the right shape, so only the decryption can fail. Base64 has no
  // `$`, which `replaceAll` would treat specially in a replacement.
  const foreign = `"ciphertext": "${randomBytes(64).toString('base64')}"`;
  damageOnly(['credentials.vault.json'], (bytes) => bytes.toString().replaceAll(/"ciphertext": "[^"]*"/g, foreign));
  await withApplication(async ({ shell }) => {
    await shell.sees('接口密钥无法读取');
    await shell.pressStart();
    await shell.sees('翻译服务尚未设置', 'undecryptable-vault');
  });
});
