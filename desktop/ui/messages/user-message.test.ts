/*
 * Checks the lookup that turns a failure into a sentence for the seller. A table of cases runs
 * userMessage on codes, host texts, system errors and odd values, always with the same fallback,
 * so each row shows which rule wins. Further tests feed the lookup its own texts again, probe the
 * limits of an acceptable fallback, and check how an unreachable membership service is recognised.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DATA_FILE_LOCKED_MESSAGE } from '../../src/shared/host/storage-messages.ts';
import {
  ERROR_MESSAGES,
  LEGACY_MESSAGE_CODES,
  membershipErrorText,
} from '../../src/shared/membership/membership-errors.ts';
import { pdfPageRefusal } from '../../src/shared/product-knowledge/document-refusals.ts';
import { CHAT_UNPAID } from '../../src/shared/public-chat/public-chat-status.ts';
import { USER_MESSAGES_BY_CODE as BY_CODE, messageOfCode } from './code-messages.ts';
import { GENERIC_FAILURE_MESSAGE as GENERIC, KNOWN_USER_MESSAGES, SUPPORT_REPORT_HINT } from './known-messages.ts';
import { MESSAGE_PATTERN_RULES } from './message-patterns.ts';
import { PASS_THROUGH_MESSAGES } from './pass-through.ts';
import { isMembershipUnreachable, safeFallbackMessage, userMessage } from './user-message.ts';

/**
 * Has to pass safeFallbackMessage itself and differ from the generic text; otherwise a row could
 * not show that the caller's fallback was used.
 */
const FALLBACK = '设置没有保存成功，请重试。';
const NOT_WRITABLE = '本机文件无法写入，这次操作没有完成。请检查安全软件是否拦截，或重启电脑后重试。';
/**
 * Expected where the temporary file carries the name of an exported file, as in "记录.txt.1-a.tmp";
 * a bare "a.tmp" gets NOT_WRITABLE.
 */
const EXPORT_NOT_SAVED =
  '文件没有保存：它可能正被其他程序打开，或者所选位置不能写入。请关闭那个程序，或换个文件名或位置再导出。';
/**
 * The seller's own words may hold Latin letters, as "iPhone" does. The plain-Chinese check would
 * refuse them, so an earlier rule has to let this text through.
 */
const TERMS_TAKEN = '同一范围已经有相同原词，请直接修改已有记忆：“iPhone 15 壳”、“保温杯”。也可以先删除它们，再导入。';
/**
 * Contains 内部, which TECHNICAL refuses, so this too must be recognised before isRefusal is asked.
 */
const CHAT_CHECK_UNPAID = `公屏检查未通过：内部双向翻译检查未完成，${CHAT_UNPAID}`;
/**
 * The lookup keeps this prefix and looks up the rest by itself, without the caller's fallback.
 * That is why an unknown reason after it ends in GENERIC, not FALLBACK.
 */
const UPLOADED = '工单已提交；已上传 1/3 张图片，其余图片失败：';

/**
 * Each row holds a name, the error and the expected text. Several inputs fit more than one rule
 * and so pin the order: the path of the full disk ends in "network", yet the disk text must win
 * over the network one.
 */
const cases: [string, unknown, string][] = [
  ['a code, whatever the message', { code: 'RATE_LIMITED', message: 'SESSION_EXPIRED' }, BY_CODE.RATE_LIMITED],
  ['an inherited key as the code', { code: 'toString' }, FALLBACK],
  ['the first known code of a text', 'NO_SUCH xPLAN_NOT_FOUND RATE_LIMITED', BY_CODE.PLAN_NOT_FOUND],
  ['a code that is the tail of another', 'MY_RATE_LIMITED', FALLBACK],
  ['a host text after other words', new Error('Error: 账号或密码不正确'), BY_CODE.INVALID_CREDENTIALS],
  ['a locked data file', new Error(DATA_FILE_LOCKED_MESSAGE), DATA_FILE_LOCKED_MESSAGE],
  ['a PDF page that cannot be read', new Error(pdfPageRefusal('picture', 40)), pdfPageRefusal('picture', 40)],
  ['the generic text with the hint', GENERIC + SUPPORT_REPORT_HINT, GENERIC + SUPPORT_REPORT_HINT],
  [
    'a full disk, with its path',
    "ENOSPC: no space left on device, open 'C:\\Users\\network'",
    '磁盘空间不足，这次操作没有完成。请清理磁盘后重试。',
  ],
  ['a full disk under a database', 'database or disk is full', '磁盘空间不足，这次操作没有完成。请清理磁盘后重试。'],
  [
    'an export that the ransomware protection refuses',
    "ENOENT: no such file or directory, open 'C:\\a.tmp'",
    NOT_WRITABLE,
  ],
  [
    'a record that is exported over a file that is open in another program',
    "EBUSY: resource busy or locked, rename 'D:\\记录.txt.1-a.tmp' -> 'D:\\记录.txt'",
    EXPORT_NOT_SAVED,
  ],
  [
    'a problem report that is exported into a protected folder',
    "EPERM: operation not permitted, open 'D:\\汀帆同传-问题报告-2026-12-28.json.1-a.tmp'",
    EXPORT_NOT_SAVED,
  ],
  [
    'an import of a file that is open in another program',
    "EBUSY: resource busy or locked, open 'D:\\汀帆同传-标准商品导入模板.csv'",
    '文件打不开：它可能正被其他程序打开，或者已被移走。请关闭那个程序，再重新选择文件。',
  ],
  ['a database that nobody may write to', 'attempt to write a readonly database', NOT_WRITABLE],
  [
    'the preflight without a microphone',
    '没有找到可用麦克风，请插好设备后重试',
    '没找到实体麦克风，请插好麦克风后重新检测。',
  ],
  [
    'a microphone that another program has to itself',
    new DOMException('Device in use', 'NotReadableError'),
    '麦克风无法打开，可能被其他程序占用。请关闭那个程序或重新插好麦克风后重试。',
  ],
  [
    'the preflight without a key',
    '请先保存豆包当前接口凭证',
    '自备接口还没有填好。请在“设置”里改用平台服务，或联系客服填写密钥。',
  ],
  [
    "the test of a key that Qwen refuses in its old form, which doesn't tell why",
    '千问接口返回厂商错误',
    '翻译服务没有接受这次测试。请核对密钥，千问还有“业务空间 ID”，并到服务商的网站看看是否欠费或未开通；都没问题时，请过几分钟再测试。',
  ],
  [
    "the test of a service that can't be reached",
    '网络连接失败',
    '连不上翻译服务。请检查网络、VPN 和电脑时间，再测试一次。',
  ],
  ['the check of the chat with a spent quota', CHAT_CHECK_UNPAID, CHAT_CHECK_UNPAID],
  ['a second connection under the name that is filled in for each', 'API 连接名称不能重复', 'API 连接名称不能重复'],
  [
    'a problem report that was picked in place of the backup of the terms',
    '导入文件包含密钥字段，已拒绝写入记忆库',
    '这不是汀帆同传导出的专用词备份，请重新选择文件。',
  ],
  ['a backup of the terms that meets others of this computer', TERMS_TAKEN, TERMS_TAKEN],
  [
    'an export of the market rules that is picked for an import',
    '规则包包含不允许的字段：revision、updatedAt、imports、auditLog',
    '这不是市场规则包。“导出规则”得到的文件不能再导入，请选择原来的规则包。',
  ],
  ['the generic text alone', GENERIC, FALLBACK],
  ['a refusal in plain Chinese', new Error('中文原词不能超过 120 个字符'), '中文原词不能超过 120 个字符'],
  ['a refusal that names a file format', '商品资料不是有效 JSON', '商品资料不是有效 JSON'],
  [
    'a code of the service that the host has no text for',
    membershipErrorText('SERVICE_UNAVAILABLE'),
    '会员服务暂时无法完成请求，请稍后重试；仍失败时请联系客服。',
  ],
  ['a refusal that names a path', '无法读取 C:\\Users\\li 里的文件', FALLBACK],
  ['a bare number', '403', FALLBACK],
  [
    'a correction that the provider refuses',
    '千问真实接口在替换握手阶段拒绝会话（错误码 429）',
    '翻译服务没有接受新的译法，翻译照旧继续。请过一会儿再试。',
  ],
  ['ticket images with an unknown reason', `${UPLOADED}C:\\secret`, UPLOADED + GENERIC],
  [
    'ticket images with a host text',
    `${UPLOADED}每个工单最多上传 3 张图片`,
    UPLOADED + BY_CODE.TICKET_ATTACHMENT_LIMIT,
  ],
  ['two words on one line', '验证码早已过期', BY_CODE.VERIFICATION_INVALID],
  ['two words on two lines', '验证码\n过期', FALLBACK],
  ['a network word', 'read econnreset', BY_CODE.MEMBERSHIP_UNREACHABLE],
  [
    'a preflight whose chat is not ready',
    '会员、本机设备与语音配置已检查；公屏未就绪：https://relay 504。',
    '公屏暂不可用，语音同传不受影响。请在公屏设置里点“开播前检查公屏”查看原因。',
  ],
  ['a network word inside another', 'networking', FALLBACK],
  [
    'a connection code',
    { code: 'QWEN_RESPONSE_INCOMPLETE' },
    '翻译连接暂时中断，请检查网络后重试；仍失败时请联系客服。',
  ],
  ['a connection code only in the text', 'QWEN_RESPONSE_INCOMPLETE', FALLBACK],
  ['a getter that throws', new Proxy({}, { get: () => assert.fail() }), FALLBACK],
  ['nothing', undefined, FALLBACK],
];
// The row with the Proxy throws on every property read, which proves that readStringField catches
// it and the fallback still appears.
for (const [what, error, shown] of cases)
  test(`looks up ${what}`, () => assert.equal(userMessage(error, FALLBACK), shown));

// A text may pass the lookup twice, for instance when a notice is built from a sentence already
// looked up, and must come out unchanged.
test('every text of the tables survives a second lookup, and every membership refusal of the host has a text', () => {
  const replacements = MESSAGE_PATTERN_RULES.map(([, text]) => text);
  // No fallback is given here, so a text that gets lost turns into the generic one and fails.
  for (const text of [...KNOWN_USER_MESSAGES, ...PASS_THROUGH_MESSAGES, ...replacements])
    assert.equal(userMessage(text), text);
  // The lookup takes the first legacy text that the message contains. A host text that includes an
  // earlier entry would get that entry's message, which this loop exposes.
  for (const [text, code] of LEGACY_MESSAGE_CODES) assert.equal(userMessage(text), messageOfCode(code), code);
  for (const [code, text] of Object.entries(ERROR_MESSAGES)) assert.notEqual(userMessage(text), GENERIC, code);
});

test('a fallback is shown only if it is short, plain Chinese', () => {
  // These sit on the limits: 180 characters is the maximum, and six digits are still allowed. A
  // bare number passes as a fallback, though isRefusal would turn it down for lack of Chinese.
  for (const safe of ['好'.repeat(180), '请注意：还剩 123456 次（约 5%）。', '123456'])
    assert.equal(safeFallbackMessage(safe), safe);
  // Each text breaks one rule: empty, one character too long, a half-width colon, a Latin letter,
  // a slash, a technical word, seven digits, a line break. PLAIN_CHINESE lets the line break
  // through as white space; TECHNICAL stops it as a control character.
  for (const unsafe of ['', '好'.repeat(181), '失败:重试', '请看 a', '甲/乙', '密钥无效', '订单 1234567', '一\n二'])
    assert.equal(safeFallbackMessage(unsafe), GENERIC, unsafe);
});

test('a code decides whether the membership service was unreachable, before the text does', () => {
  const message = '暂时无法连接会员服务，请重试';
  assert.equal(isMembershipUnreachable(new Error(message)), true);
  // NO_SUCH looks like a code but has no message, so the search goes on to the next token.
  assert.equal(isMembershipUnreachable('NO_SUCH MEMBERSHIP_UNREACHABLE'), true);
  // A code property decides even if no table knows it, so the matching message is not consulted.
  assert.equal(isMembershipUnreachable({ code: 'OTHER', message }), false);
  // A known code inside the text also outranks the wording after it.
  assert.equal(isMembershipUnreachable(`RATE_LIMITED ${message}`), false);
});
