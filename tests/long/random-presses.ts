// `npm run long -- random-presses [MINUTES] [ROAD] [SEED]`: in the middle of a sale, everything that can be pressed is
// pressed at random, in support mode too, while the seller talks on. Each sentence must still be heard, once and in order,
// and what a session locks must be as it was. ROAD is "qwen", "volcengine" or "platform".
// It needs a computer with time to spare: sound waits for a busy page half a minute at most, and then sentences are missing.
import assert from 'node:assert/strict';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { beginEvening } from '../bad-evenings/evening.ts';
import { listen, MARKED_SALE } from '../evening/audience.ts';
import type { Road } from '../harness/ready-seller.ts';

const [minutes = '3', road = 'qwen', seed = '1'] = process.argv.slice(2);
/** What a seller may change during a session, and what the application writes by itself. */
const CHANGEABLE = { overlayClickThrough: false, updateLastCheckedAt: 0 };

/** Runs in the page, and returns what it pressed. What was pressed least has the best chance. */
async function pressAtRandom({ seed, forMs }: { seed: number; forMs: number }): Promise<string[]> {
  // These end the sale, or drop sentences as they say.
  const never = /结束翻译|停止直播翻译|退出登录|注销账号$|暂停翻译|继续翻译/;
  const pressed: string[] = [];
  const times = new Map<string, number>();
  let state = seed;
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];

  function use(control: HTMLElement): void {
    if (control instanceof HTMLSelectElement) control.value = pick(Array.from(control.options))?.value ?? '';
    else if (control.matches('textarea, [type=text], [type=password], [type=search]'))
      (control as HTMLInputElement).value = pick(['', '保温杯', 'thermos', '128'])!;
    else return control.click();
    for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }));
  }

  const nameOf = (control: HTMLElement) =>
    (control.ariaLabel ?? (control as HTMLInputElement).labels?.[0]?.textContent ?? control.textContent).trim();

  /** A control may lie under a dialog. */
  function canBePressed(control: HTMLElement): boolean {
    control.scrollIntoView({ block: 'nearest' });
    const { x, y, width, height } = (control.closest('label') ?? control).getBoundingClientRect();
    const hit = document.elementFromPoint(x + width / 2, y + height / 2);
    return control.contains(hit) || hit?.closest('label')?.control === control;
  }

  for (const endsAt = performance.now() + forMs; performance.now() < endsAt;) {
    const every = document.querySelectorAll<HTMLElement>(
      ':is(button, select, textarea, input:not([type=file])):enabled, summary',
    );
    const controls = Array.from(every).filter((one) => one.checkVisibility() && !never.test(nameOf(one)));
    const count = (one: HTMLElement) => times.get(nameOf(one)) ?? 0;
    const least = Math.min(...controls.map(count));
    const control = pick(random() < 0.5 ? controls : controls.filter((one) => count(one) === least));
    const name = control ? nameOf(control) : '';
    times.set(name, (times.get(name) ?? 0) + 1);
    const reached = control && canBePressed(control);
    if (reached) {
      pressed.push(name);
      use(control);
      if (random() < 0.2) use(control);
      // The way into support mode.
      if (name.startsWith('版本 ')) for (let click = 0; click < 5; click++) control.click();
    }
    await new Promise((resolve) => setTimeout(resolve, reached ? 500 * random() : 0));
  }
  return pressed;
}

await using started = new AsyncDisposableStack();
const scope = { after: (cleanUp: () => Promise<void>) => started.defer(cleanUp) };
const { seller, shell } = await beginEvening(scope, road as Road, {
  standIns: { speech: { script: { ...saleScript(), sentences: MARKED_SALE } } },
  launch: { args: ['--support'] },
});
const { main } = seller;
await shell.start();
const readSettings = async () => ({ ...(await seller.ask('getBootstrap')).settings, ...CHANGEABLE });
const settings = await readSettings();
const cable = await listen(seller.audio);
seller.takeProblems();

let said = 0;
let walking = true;
async function talk(): Promise<void> {
  while (walking) await seller.say(said++ % 3);
}

/** A question of the host holds the window until it is answered. */
async function answerQuestions(): Promise<void> {
  for (;;) {
    const pages = main.context().pages();
    const question = pages.find((page) => page.url().startsWith('http://dialog-'));
    if (!question && !walking) return;
    const button = question?.getByRole('button').last();
    // The question may close by itself.
    await button?.click({ timeout: 1000 }).catch(() => {});
    await new Promise((resolve) => setTimeout(resolve, 200));
  }
}

const meanwhile = Promise.all([talk(), answerQuestions()]);
const pressed = await main.evaluate(pressAtRandom, { seed: Number(seed), forMs: Number(minutes) * 60_000 });
walking = false;
await meanwhile;
console.log(`${pressed.length} presses of ${new Set(pressed).size} controls, ${said} sentences`);

// The stop lets the voice finish.
await seller.stop();
await seller.shows('#session-end-counts', `翻译 ${said} 句`);
await cable.carried(...Array.from({ length: said }, (_, number) => number % MARKED_SALE.length));
assert.deepEqual(await readSettings(), settings);
assert.deepEqual(seller.takeProblems(), []);
