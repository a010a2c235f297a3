/*
 * Pins the exact wording that the replacement produces, including a text that it must leave
 * untouched.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { neutralizeVendorTerms } from './vendor-terms.ts';

// The plural "s" of "Providers" stays behind, because only the word itself is matched.
for (const [text, neutral] of [
  ['填写 api  KEY 或密钥', '填写 接入信息 或接入信息'],
  ['Providers 鉴权失败', '接入配置s 接入配置失败'],
  ['模型余额不够付模型调用费', '同传余额不够付同传用量费'],
  ['模型服务和模型', '翻译服务和翻译服务'],
  ['千问、doubao 的业务空间', '翻译服务、翻译服务 的服务设置'],
  ['请先登录账号。', '请先登录账号。'],
] as const)
  test(`"${text}" reads "${neutral}"`, () => assert.equal(neutralizeVendorTerms(text), neutral));
