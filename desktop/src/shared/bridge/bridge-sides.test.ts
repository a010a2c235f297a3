// Each `@ts-expect-error` fails the type check as soon as its mistake compiles.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fieldsOf } from '../unchecked.ts';
import type { BridgeHandlers, RequestOf } from './bridge-sides.ts';

export const mistakes = {
  // @ts-expect-error -- a misspelt field
  replyMembershipTicket: (request) => Promise.reject(request?.ticketID),
  // @ts-expect-error -- a misspelt field of a nested record
  saveSettings: (settings) => Promise.reject(settings?.publicChat?.enable),
  // @ts-expect-error -- the row wraps its argument as `text`
  speechRiskReminder: (request) => Promise.reject(fieldsOf(request).message),
  // @ts-expect-error -- the page may send null
  loginMembership: (request) => Promise.reject(request.password),
  // @ts-expect-error -- the page may send a number
  getMembershipTicket: (ticketId) => Promise.reject(ticketId.trim()),
} satisfies Partial<BridgeHandlers>;

for (const json of ['null', '"text"', '7', '["ticketId"]'])
  test(`${json} in the place of a record has no fields`, () => {
    const request: RequestOf<'replyMembershipTicket'> = JSON.parse(json);
    assert.deepEqual({ ...fieldsOf(request) }, {});
  });
