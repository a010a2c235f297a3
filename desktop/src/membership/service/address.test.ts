import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serviceAddress } from './address.ts';

const refused = [
  ['members', '会员服务地址格式不正确'],
  ['https://me:secret@members.test', '会员服务地址不能包含账号、密码、查询参数或片段'],
  ['https://members.test/?a=1', '会员服务地址不能包含账号、密码、查询参数或片段'],
  ['http://members.test', '正式会员服务必须使用 HTTPS；开发环境只允许本机 HTTP'],
  ['http://127.0.0.1.members.test', '正式会员服务必须使用 HTTPS；开发环境只允许本机 HTTP'],
  ['ftp://localhost', '正式会员服务必须使用 HTTPS；开发环境只允许本机 HTTP'],
] as const;
for (const [address, message] of refused)
  test(`refuses ${address}`, () => assert.throws(() => serviceAddress(address), { message }));

const accepted = [
  [' https://Members.test/base/ ', 'https://members.test/base'],
  ['http://[::1]:8080', 'http://[::1]:8080'],
  ['', ''],
] as const;
for (const [address, normal] of accepted)
  test(`accepts "${address}"`, () => assert.equal(serviceAddress(address), normal));
