/*
 * Checks the normal form of the settings and the judgement of readiness from two tables, in which
 * each row becomes a test of its own. A field row passes a single raw field and expects the
 * defaults with just that field replaced, so a change that leaks into another setting fails too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  DEFAULT_PUBLIC_CHAT_SETTINGS as defaults,
  sanitizePublicChatSettings,
  validatePublicChatConfiguration,
} from './public-chat-settings.ts';

/**
 * The answers row collapses the line break and tab into one space and cuts at 150 characters: 2 +
 * 1 + 147.
 */
const fields = [
  ['channel', '＠@Shop.Host_01\u200b', 'Shop.Host_01'],
  ['channel', 'a', ''],
  ['channel', 'my shop', ''],
  ['channel', '小店', ''],
  ['channel', 'a'.repeat(33), ''],
  ['cooldownSeconds', 61, 60],
  ['cooldownSeconds', '5.5', 6],
  ['cooldownSeconds', null, 5],
  ['cooldownSeconds', 'soon', 8],
  ['autoReplyEnabled', 'no', true],
  ['provider', 'other', 'vodivezi'],
  [
    'answers',
    { size: `均码\r\n\t${'大'.repeat(200)}`, color: 7, other: '无' },
    { ...defaults.answers, size: `均码 ${'大'.repeat(147)}` },
  ],
] as const;
for (const [key, given, expected] of fields)
  test(`sanitizes the ${key} ${JSON.stringify(given).slice(0, 40)}`, () =>
    assert.deepEqual(sanitizePublicChatSettings({ [key]: given }), { ...defaults, [key]: expected }));

test('the chat neither connects nor answers by itself until the seller has switched that on', () =>
  assert.partialDeepStrictEqual(defaults, { enabled: false, autoReplyEnabled: false }));

const readiness = [
  ['a disabled block', {}, false, false, []],
  ['a complete block', { enabled: true, channel: 'shop' }, true, true, []],
  [
    'a bare block',
    { enabled: true },
    false,
    false,
    ['请填写有效的 TikTok 主播账号', '请先加密保存公屏连接凭证', '请先加密保存千问 API Key，公屏双向翻译才能工作'],
  ],
] as const;
for (const [what, block, configured, ...expected] of readiness)
  test(`judges the readiness of ${what}`, () => {
    // One flag stands for both credentials, so the bare block reports both as missing. The blank
    // `use` answer does not count, hence 1.
    const { ready, errors, answerCount } = validatePublicChatConfiguration(
      { ...block, answers: { size: '均码', use: ' ' } },
      { configured },
      { configured },
    );
    assert.deepEqual([ready, errors, answerCount], [...expected, 1]);
  });
