/*
 * Checks which view a newly opened window begins in. Every row changes a few facts of a window
 * that could start, and the test compares the view that results.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { initialReadiness, type InitialFacts } from './initial-readiness.ts';

const settings = { apiSource: 'byok', connectionMode: 'direct', proxyBaseUrl: '', outputMode: 'voice' } as const;
const ready: InitialFacts = { settings, membershipAllowsStart: true, serviceReady: true, chatReady: true };
/**
 * The original sound needs no service, so it begins live without one. A proxy without an address
 * leads to setup, unless the platform is the source, for which the proxy setting does not count.
 */
const cases: [Partial<InitialFacts>, Partial<InitialFacts['settings']>, view: string][] = [
  [{}, {}, 'anchor'],
  [{ membershipAllowsStart: false }, {}, 'setup'],
  [{ chatReady: false }, {}, 'setup'],
  [{ serviceReady: false }, {}, 'setup'],
  [{ serviceReady: false }, { outputMode: 'original' }, 'anchor'],
  [{}, { connectionMode: 'proxy' }, 'setup'],
  [{}, { connectionMode: 'proxy', apiSource: 'platform' }, 'anchor'],
];
for (const [difference, form, view] of cases)
  test(`begins in "${view}" with ${JSON.stringify({ ...difference, ...form })}`, () =>
    assert.equal(initialReadiness({ ...ready, ...difference, settings: { ...settings, ...form } }).view, view));
