// What a test does at the business card, in a test's page or in the real application.
import type { Page } from 'playwright-core';

export function atBusinessCard(page: Page) {
  const row = (text: string) => page.locator('.record', { hasText: text });
  const question = page.locator('dialog[open]:has(.tf-question)');
  return {
    row,
    press: (rowText: string, name: string) => row(rowText).getByRole('button', { name }).click(),
    /** Waits for the message line. */
    message: (hasText: string) => page.locator('#runtime-message', { hasText }).waitFor({ state: 'attached' }),
    /** Waits for the question that holds this text, and confirms it. */
    async answer(hasText: string, typed?: string): Promise<void> {
      const asked = question.filter({ hasText });
      if (typed !== undefined) await asked.getByRole('textbox').fill(typed);
      await asked.getByRole('button', { name: '确定' }).click();
    },
    decline: () => question.getByRole('button', { name: '取消' }).click(),
    /** Displays the groups to which the window offers no way. */
    showHiddenGroups: () =>
      page.locator('#business-assistant-card').evaluate((card) => {
        const hidden = ':scope > header, .business-market-row, .business-subsection, [data-technical-setting]';
        for (const part of card.querySelectorAll<HTMLElement>(hidden)) {
          part.style.display = part.matches('header, section') ? 'flex' : 'block';
          part.hidden = false;
          if (part instanceof HTMLDetailsElement) part.open = true;
        }
      }),
    async beOperator(): Promise<void> {
      await page.fill('#product-maintenance-actor-id', 'wang.01');
      await page.fill('#product-maintenance-actor-name', '小王');
      await page.selectOption('#product-maintenance-role', 'administrator');
    },
  };
}
