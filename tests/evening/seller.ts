// A seller at a new computer with a microphone and a virtual cable, who has no way into the application but hands.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, afterEach } from 'node:test';
import type { Page } from 'playwright-core';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { startTestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';
import { mandarinSentences } from '../fixtures/speech/mandarin.ts';
import type { Application } from '../harness/application.ts';
import { startDesktop } from '../harness/desktop.ts';
import { stepsIn } from '../harness/steps.ts';
import { MARKED_SALE } from './audience.ts';
import { handsOn, type HandsKind } from './hands.ts';

type Name = string | RegExp;

export type Seller = Awaited<ReturnType<typeof seatSeller>>;

/** Call it once at the top of a test file. Each step fails if any window had an error or violated a policy. */
export async function seatSeller(usualHands: HandsKind) {
  const desktop = await startDesktop({ after });
  const [audio, standIns] = await Promise.all([
    desktop.startAudio(),
    startTestStandIns({ speech: { script: { ...saleScript(), sentences: MARKED_SALE } } }),
  ]);
  after(standIns.close);
  audio.addRoomNoise();
  const hands = handsOn(desktop.screen, usualHands);
  let application: Application;
  let main: Page;
  afterEach(() => assert.deepEqual(application.takeProblems(), []));

  const button = (name: Name) => main.getByRole('button', { name, exact: true });
  const field = (label: Name) => main.getByLabel(label).visible();

  /** Presses the button of another window, which closes with that. */
  async function pressAndClose(page: Page, name: string): Promise<void> {
    const closed = new Promise((done) => page.once('close', done));
    await hands.press(page.getByRole('button', { name, exact: true })).catch((error: unknown) => {
      if (!page.isClosed()) throw error;
    });
    await closed;
  }

  async function picture(name: string): Promise<void> {
    const folder = process.env.TINGFAN_PICTURES;
    if (folder) await desktop.screen.screenshot(join(folder, `evening-${name}.png`));
  }

  async function describeFailure(selector: string): Promise<string> {
    await picture('failure');
    return main && !main.isClosed() ? main.innerText(selector) : 'nothing, because it is not open';
  }

  return {
    desktop,
    audio,
    standIns,
    hands,
    button,
    field,
    picture,
    main: () => main,
    window: (role: string) => application.page(role),
    step: stepsIn({ innerText: describeFailure }),

    /** Starts the program with the switch that support gives a seller who has an own key. */
    async launch({ agree = false } = {}): Promise<void> {
      application = await desktop.launch({ standIns, args: ['--support'] });
      if (agree) await pressAndClose(await application.page('agreement'), '同意');
      main = await application.page('main');
    },

    async quit(): Promise<void> {
      await hands.closeWindow('main');
      assert.equal(await application.exited, 0);
    },

    /** Presses these buttons, one after the other. */
    async press(...names: Name[]): Promise<void> {
      for (const name of names) await hands.press(button(name));
    },
    write: (label: Name, words: string) => hands.write(field(label), words),
    unfold: (title: Name) => hands.press(main.locator('summary', { hasText: title }).visible()),
    sees: (words: Name) => main.getByText(words).visible().first().waitFor(),

    answerDialog: async (name: string) => pressAndClose(await application.dialog(), name),

    async saveAs(path: string): Promise<void> {
      const dialog = await application.dialog();
      await hands.write(dialog.getByRole('textbox'), path);
      await pressAndClose(dialog, '保存');
    },

    /** Speaks one of the three recorded sentences into the microphone, with the pause after it. */
    speak: (sentence: number) => audio.speak(mandarinSentences[sentence]!.path),
  };
}
