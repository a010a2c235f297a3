import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MemoryWindow } from '../../platform/testing/memory-platform.ts';
import { createDesk, SIDE_AREA } from './testing/desk.ts';

test('a reminder is hidden from captures, takes no input, and shows spoken words as text', async (t) => {
  const { platform, reminder, loaded } = createDesk(t);
  assert.deepEqual(reminder.speechRiskReminder(`去 www.a.test/<b>"&'`), { shown: true });
  await loaded();
  const { visible, focused, contentProtection, clickThrough, options, markup } = platform.window('reminder')!;
  assert.deepEqual([visible, focused, contentProtection, clickThrough], [true, false, true, true]);
  assert.deepEqual([options.scripts, options.bridge], [false, undefined]);
  assert.match(markup, /<p>⚠ 刚才说了「www\.a\.test\/&lt;b&gt;&quot;&amp;&#39;」/);
});

test('clicks pass through a reminder before it is protected, and only then is it shown, also again and anew', async (t) => {
  const { platform, reminder, loaded } = createDesk(t);
  const steps = ['setClickThrough', 'setContentProtection', 'show'] as const;
  const taken: string[] = [];
  for (const step of steps) t.mock.method(MemoryWindow.prototype, step, () => taken.push(step));
  for (const closeBefore of [false, false, true]) {
    if (closeBefore) platform.window('reminder')!.destroy();
    reminder.noSpeechReminder();
    await loaded();
    assert.deepEqual(taken.splice(0), steps);
  }
});

test('a second reminder takes over the window, on the present display, for a full six seconds', async (t) => {
  const { platform, clock, main, reminder } = createDesk(t);
  reminder.speechRiskReminder('绝对好用');
  const window = platform.window('reminder')!;
  await clock.advance(3000);
  main.createMainWindow().setBounds(SIDE_AREA);
  reminder.noSpeechReminder();
  await clock.advance(5999);
  assert.equal(platform.window('reminder'), window);
  assert.match(window.markup, /好一会儿没听到说话了/);
  assert.deepEqual(window.bounds(), { x: -1600, y: 56, width: 640, height: 80 });
  assert.equal(window.visible, true);
  await clock.advance(1);
  assert.equal(window.visible, false);
});

test('a page that arrives after its time stays hidden', async (t) => {
  const { platform, clock, reminder, loaded } = createDesk(t);
  reminder.noSpeechReminder();
  clock.tick(6000);
  await loaded();
  assert.equal(platform.window('reminder')!.visible, false);
});

test('nothing opens for harmless words, for words past the limit, or during the shutdown', (t) => {
  const { platform, host, reminder } = createDesk(t);
  for (const sentence of ['欢迎来到直播间', undefined, `${'好'.repeat(5000)}绝对`])
    assert.deepEqual(reminder.speechRiskReminder(sentence), { shown: false });
  host.quitting = true;
  assert.deepEqual(reminder.speechRiskReminder('绝对'.padEnd(9000, '好')), { shown: true });
  assert.deepEqual(reminder.noSpeechReminder(), { shown: true });
  assert.equal(platform.window('reminder'), undefined);
});
