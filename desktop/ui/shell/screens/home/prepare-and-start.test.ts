/*
 * Runs `prepareAndStart` against a facade that only notes which of its members were called, and
 * compares the notes with the expected list. The snapshots of a case are changes to an idle one,
 * and the number of notes so far picks the current one. A call thereby stands for its own effect:
 * the next snapshot is what the program would see after it. Refusals end up in the same list by
 * their error code, so one list tells both the order of the steps and how the sequence ended.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { changed, IDLE, UNREADY, type SnapshotChange } from '../../testing/sample-snapshots.ts';
import { prepareAndStart } from './prepare-and-start.ts';

const closed = { checks: UNREADY.overlayClosed };
const unheard = { checks: UNREADY.unheard };
/**
 * Nothing left, the beta over and an hourly price known: together these count as an empty balance
 * for a service of the platform.
 */
const broke = { publicBetaEnabled: false, balance: { yuan: 0, hourlyLow: 5 } };

/** Each call moves on to the next snapshot. */
const cases: [string, SnapshotChange[], string[]][] = [
  ['all is ready', [{}], ['start']],
  [
    'window and microphone are prepared',
    [{ checks: { ...closed.checks, ...unheard.checks } }, unheard, {}],
    ['showOverlay', 'recheckDevices', 'start'],
  ],
  ['the microphone stays unheard', [unheard, unheard], ['recheckDevices']],
  ['another microphone takes the place of a missing one', [{ ...unheard, microphone: 'gone' }, {}], ['recheckDevices']],
  [
    'the missing microphone is back, and the seller must read of it',
    [{ missingMicrophone: 'array' }, {}],
    ['setMicrophone'],
  ],
  ['the missing microphone is used already, from another port', [{ missingMicrophone: IDLE.microphone }], ['start']],
  ['the missing microphone stays away', [{ missingMicrophone: 'gone' }], ['start']],
  ['the default microphone gets its name', [{ ...unheard, microphone: '' }, {}], ['recheckDevices', 'start']],
  ['the account changes meanwhile', [closed, { account: { id: 'seller-2' } }], ['showOverlay']],
  ['a session begins elsewhere', [unheard, { locked: true }], ['recheckDevices']],
  ['the service is unreachable', [{ checks: UNREADY.offline }], []],
  [
    'the balance is empty',
    [
      { ...broke, ...closed },
      { ...broke, ...closed },
    ],
    ['readBalance', 'PUBLIC_BETA_NOT_READY'],
  ],
  ['the balance was empty until a moment ago', [broke, {}], ['readBalance', 'start']],
  ['the balance cannot be read', [broke, { balance: { yuan: null } }], ['readBalance', 'start']],
  ['the account changes while the balance is read', [broke, { account: { id: 'seller-2' } }], ['readBalance']],
  ['the balance empties meanwhile', [closed, broke], ['showOverlay', 'PUBLIC_BETA_NOT_READY']],
  ['an own key needs no balance', [{ ...broke, service: { source: 'byok' } }], ['start']],
];

for (const [story, snapshots, expected] of cases)
  test(`${story}: ${expected.join(', ') || 'nothing'}`, async () => {
    // Fresh for each test, as its length is also the position in `snapshots`.
    const calls: string[] = [];
    const note = (member: string) => async () => void calls.push(member);
    const facade = {
      // Reading twice without a call in between gives the same state. In 'window and microphone
      // are prepared' index 0 lacks both, `showOverlay` moves to index 1, where only the
      // microphone is unheard, and `recheckDevices` moves to index 2, where all is ready and
      // `start` follows. A case needs a snapshot for each state that is read.
      getSnapshot: () => changed(IDLE, snapshots[calls.length]!),
      readBalance: note('readBalance'),
      showOverlay: note('showOverlay'),
      setMicrophone: note('setMicrophone'),
      recheckDevices: note('recheckDevices'),
      openTopup: note('openTopup'),
      start: note('start'),
    };
    // An error without a code would add undefined to the list and fail the comparison, so an
    // unexpected failure does not pass unnoticed.
    await prepareAndStart(facade, IDLE.account.id).catch(({ code }) => calls.push(code));
    assert.deepEqual(calls, expected);
  });
