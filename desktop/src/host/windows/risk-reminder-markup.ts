// The page of the reminder window: one paragraph, no script.
import { escapeHtml } from '../../shared/html.ts';

export const REMINDER_TITLE = '汀帆同传提醒';

export function riskReminderMarkup(text: string): string {
  return `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${REMINDER_TITLE}</title>
<style>
  html, body { margin: 0; overflow: hidden; background: transparent; color-scheme: dark; }
  p {
    box-sizing: border-box; height: 100vh; margin: 0; padding: 0 20px; align-content: center;
    border: 1px solid rgb(255 196 77 / 45%); border-radius: 14px; background: rgb(24 21 16 / 96%);
    color: #ffc44d; font: 600 18px/1.4 'Microsoft YaHei UI', 'PingFang SC', 'Noto Sans CJK SC', sans-serif;
    text-align: center; text-wrap: balance; overflow-wrap: anywhere;
  }
</style>
<p>⚠ ${escapeHtml(text)}</p>
</html>`;
}
