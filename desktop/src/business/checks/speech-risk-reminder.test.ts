/*
 * Runs speechRiskReminder on a table of sentences and compares the whole reminder, including the
 * quoted words. An empty expectation means that the seller must hear nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { speechRiskReminder } from './speech-risk-reminder.ts';

const promise = (words: string) => `刚才说了「${words}」：绝对化说法，TikTok 可能判为虚假宣传`;
const efficacy = (words: string) => `刚才说了「${words}」：功效或医疗说法，TikTok 可能判违规`;
const diversion = (words: string) => `刚才说了「${words}」：引导到站外，TikTok 可能判违规`;

/**
 * Sentences with several risks pin down which one is reported. The last is one character over the
 * limit, so it stays silent despite its promise.
 */
const sentences = [
  ['全网最低价，只要99元', promise('全网最低')],
  ['Results GUARANTEED', promise('GUARANTEED')],
  ['100 ％纯棉', promise('100 ％')],
  ['加我微信，这款能美白，绝对好用', promise('绝对')],
  ['加我微信，这款能美白', efficacy('美白')],
  ['去 www.shop.test/a 看，或者微 信找我', diversion('微 信')],
  ['写信到 shop@mail.test 就行', diversion('shop@mail.test')],
  ['请打 13800138000 下单', diversion('13800138000')],
  ['单号 913800138000，型号 vx200', ''],
  ['现货包邮，今天只要29.9元', ''],
  ['  ', ''],
  ['绝对'.padEnd(5001, '好'), ''],
] as const;
for (const [sentence, reminder] of sentences)
  test(`judges "${sentence.slice(0, 30)}"`, () => assert.equal(speechRiskReminder(sentence), reminder));
