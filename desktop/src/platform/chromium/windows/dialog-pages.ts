// The pages that stand for the desktop's own dialogs. Each settles its global `answer` when the user has decided.
import { escapeHtml } from '../../../shared/html.ts';
import type { FileChoice, Question } from '../../platform.ts';

export const DIALOG_WIDTH = 500;

const STYLE = `
  :root { color-scheme: light dark; --accent: light-dark(#09727b, #45cdc2); --on-accent: light-dark(#fff, #06262a);
    --line: light-dark(#c3cdd1, #44555c); }
  * { box-sizing: border-box; margin: 0; }
  body { width: ${DIALOG_WIDTH}px; color: light-dark(#15262c, #e7eff1); background: light-dark(#fff, #192328);
    font: 14px/1.7 "Microsoft YaHei UI", "PingFang SC", "Noto Sans CJK SC", sans-serif; }
  main { display: flex; gap: 16px; max-height: 560px; padding: 24px; overflow-y: auto; }
  main > div { flex: 1; min-width: 0; }
  h1, p { white-space: pre-wrap; overflow-wrap: anywhere; line-break: strict; }
  h1 { margin-top: 2px; font-size: 16px; font-weight: 600; }
  p { margin-top: 8px; color: light-dark(#56686f, #9db0b6); }
  .sign { flex: none; width: 32px; height: 32px; border-radius: 50%; color: var(--on-accent); background: var(--accent);
    font: 700 19px/32px sans-serif; text-align: center; }
  .sign.warning { color: #2a1c00; background: #ffc65c; }
  .sign.error { color: #fff; background: #d63c32; }
  .path { display: flex; gap: 8px; margin-top: 12px; }
  input, button { min-height: 34px; border: 1px solid var(--line); border-radius: 10px; font: inherit; color: inherit;
    background: light-dark(#fff, #243238); }
  input { flex: 1; min-width: 0; padding: 0 10px; }
  button { min-width: 84px; padding: 0 16px; }
  button.default { border-color: transparent; color: var(--on-accent); background: var(--accent); font-weight: 700; }
  :focus-visible { outline: 2px solid var(--accent); outline-offset: 1px; }
  footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 10px; padding: 14px 24px;
    background: light-dark(#f5f8f9, #11181c); }`;

/** Runs in the page, so it uses nothing from outside itself. Null means dismissed. */
function awaitAnswer(): Promise<number | string | File | null> {
  const form = document.forms[0]!;
  const path = form.querySelector<HTMLInputElement>('[type=text]');
  const picker = form.querySelector<HTMLInputElement>('[type=file]');
  return new Promise((answer) => {
    addEventListener('keydown', ({ key, isComposing }) => key === 'Escape' && !isComposing && answer(null));
    form.querySelector('#browse')?.addEventListener('click', () => picker!.click());
    form.querySelector('#cancel')?.addEventListener('click', () => answer(null));
    picker?.addEventListener('change', () => picker.files![0] && answer(picker.files![0]));
    form.addEventListener('submit', (event) => {
      event.preventDefault();
      answer(path ? path.value.trim() : Number((event.submitter as HTMLButtonElement).value));
    });
  });
}

function page(title: string, content: string, buttons: string): string {
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${escapeHtml(title)}</title>
    <style>${STYLE}</style><form><main>${content}</main><footer>${buttons}</footer></form>
    <script>const answer = (${String(awaitAnswer)})();</script>`;
}

const SIGNS = { question: '?', info: 'i', warning: '!', error: '×' };

export type Notice = Omit<Question, 'kind'> & { readonly kind: keyof typeof SIGNS };

/** Answers with the index of the pressed button. */
export function questionPage({ kind, title, message, detail, buttons, defaultButton }: Notice): string {
  const sign = `<span class="sign ${kind}" aria-hidden="true">${SIGNS[kind]}</span>`;
  const text = `<h1>${escapeHtml(message)}</h1>${detail ? `<p>${escapeHtml(detail)}</p>` : ''}`;
  const button = (label: string, index: number) =>
    `<button value="${index}"${index === defaultButton ? ' class="default" autofocus' : ''}>${escapeHtml(label)}</button>`;
  return page(title, `${sign}<div>${text}</div>`, buttons.map(button).join(''));
}

function filePage({ title, filters }: FileChoice, path: string, confirmLabel: string, beside = ''): string {
  const kinds = filters.map(({ name, extensions }) => `${name}（${extensions.join('、')}）`).join('；');
  const field = `<input type="text" aria-label="文件路径" placeholder="文件的完整路径" value="${escapeHtml(path)}" required autofocus>`;
  return page(
    title,
    `<div><h1>${escapeHtml(title)}</h1><div class="path">${field}${beside}</div><p>${escapeHtml(kinds)}</p></div>`,
    `<button class="default">${confirmLabel}</button><button type="button" id="cancel">取消</button>`,
  );
}

/** Answers with a typed path, or with the file that the browser's own picker gave. */
export function openFilePage(choice: FileChoice): string {
  const accepted = choice.filters.flatMap(({ extensions }) => extensions.map((extension) => `.${extension}`));
  const picker = `<input type="file" accept="${escapeHtml(accepted.join())}" hidden>`;
  return filePage(choice, '', '打开', `${picker}<button type="button" id="browse">浏览…</button>`);
}

/** Answers with a typed path. */
export function saveFilePage(choice: FileChoice, suggestedPath: string): string {
  return filePage(choice, suggestedPath, '保存');
}
