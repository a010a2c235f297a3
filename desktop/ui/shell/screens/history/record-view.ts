// One saved session: its source and its translation in two columns, read page by page.
import { languageName } from '../../../../src/shared/memory/history-languages.ts';
import type {
  TranslationHistoryEntry,
  TranslationHistoryMetadata,
} from '../../../../src/shared/memory/translation-history.ts';
import { whileBusy } from '../../../dom/busy.ts';
import { shellButton, statusLine } from '../../../dom/controls.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setForeignText } from '../../../dom/text-script.ts';
import { setHidden, setText } from '../../../dom/update.ts';
import { userMessage } from '../../../messages/user-message.ts';
import type { ShellFacade } from '../../frame/shell-facade.ts';
import { openConfirmDialog } from '../../widgets/action-dialogs.ts';
import { formatEntryClock } from '../../widgets/formatters.ts';

/**
 * Translations take more lines than what was said, and a long sale's columns would run half an hour apart. So they begin each of
 * these spans at the same height. No pair is put in one line: which text belongs to which is not saved, and either may be missing.
 */
const LEVEL_SPAN_MS = 15_000;

export const UNREADABLE = '这场记录无法读取。需要找回时请联系客服，不需要时可以删除。';

export function directionText({ sourceLanguage, targetLanguage }: TranslationHistoryMetadata): string {
  return `${languageName(sourceLanguage)} → ${languageName(targetLanguage)}`;
}

/** Whoever shows the record takes it out of the page again, so a late result changes nothing that is seen. */
export function renderRecord(
  facade: ShellFacade,
  record: TranslationHistoryMetadata,
  onDeleted: () => void,
): HTMLElement {
  const exportStatus = statusLine();
  const exportButton = shellButton('导出文字', () => void whileBusy(exportButton, exportText));
  const ending = record.status === 'ended' ? '已结束' : '异常结束，已保留收到的文字';

  async function exportText(): Promise<void> {
    setText(exportStatus, '');
    try {
      const { canceled } = await facade.exportTranslationHistory(record.id);
      if (!canceled) setText(exportStatus, '已导出。导出的文件不加密，请自行保管。');
    } catch (error) {
      setText(exportStatus, userMessage(error, '导出未成功，请重试。'));
    }
  }

  const askToDelete = () =>
    openConfirmDialog({
      title: '删除翻译记录',
      text: '删除后无法恢复。只删除这台电脑上当前账号的这一场记录。',
      confirmLabel: '删除',
      action: () => facade.removeTranslationHistory(record.id),
      onDone: onDeleted,
      onError: (_, addLine) => addLine('删除未成功，请重试。'),
    });

  const deleteButton = shellButton('删除本场记录', askToDelete, 'danger');
  if (record.status === 'unreadable')
    return shellElement(
      'div',
      'tf-record',
      shellElement('div', 'tf-actions', deleteButton),
      shellTextElement('p', UNREADABLE, 'tf-muted'),
    );
  return shellElement(
    'div',
    'tf-record',
    shellElement('div', 'tf-actions', exportButton, deleteButton, exportStatus),
    shellElement(
      'div',
      'tf-muted',
      shellTextElement('p', `${directionText(record)} · ${ending}`),
      shellTextElement('small', '两栏分别按收到文字的顺序展示。带“未完成”的片段是停止前尚未定稿的内容。'),
    ),
    ...pagedText(facade, record),
  );
}

function pagedText(facade: ShellFacade, record: TranslationHistoryMetadata): HTMLElement[] {
  const source = createColumn(`原文 · ${languageName(record.sourceLanguage)}`, '本场未收到原文。');
  const translation = createColumn(`译文 · ${languageName(record.targetLanguage)}`, '本场未收到译文。');
  const status = statusLine();
  const more = shellButton('加载后续记录', () => void whileBusy(more, loadPage));
  let nextPage = 0;
  let shown = 0;
  let span = 0;

  function add(entry: TranslationHistoryEntry): void {
    const itsSpan = Math.floor(entry.atMs / LEVEL_SPAN_MS);
    if (itsSpan !== span) for (const column of [source, translation]) column.startRow();
    span = itsSpan;
    (entry.kind === 'source' ? source : translation).add(entry);
  }

  async function loadPage(): Promise<void> {
    setText(status, '正在读取…');
    // The status line tells of a failure, and the button then asks for the same page again.
    const page = await facade.getTranslationHistory(record.id, nextPage).catch(() => null);
    if (!page) return setText(status, '读取未成功，点击重试。');
    page.entries.forEach(add);
    shown += page.entries.length;
    nextPage += 1;
    if (nextPage < page.pageCount) return setText(status, `已显示 ${shown} / ${page.entryCount} 段文字。`);
    setText(status, '本场文字已全部显示。');
    setHidden(more, true);
    source.finish();
    translation.finish();
  }

  void whileBusy(more, loadPage);
  return [
    shellElement('div', 'tf-record-columns', source.element, translation.element),
    shellElement('div', 'tf-record-foot', status, more),
  ];
}

function createColumn(title: string, emptyText: string) {
  const element = shellElement('section', 'tf-card', shellTextElement('h2', title));
  let rows = 1;
  let row: HTMLElement;

  function startRow(): HTMLElement {
    rows += 1;
    row = shellElement('div');
    row.style.gridArea = `${rows} / 1`;
    element.style.gridRow = `1 / span ${rows}`;
    element.append(row);
    return row;
  }

  const firstRow = startRow();
  return {
    element,
    startRow,
    add({ atMs, final, text }: TranslationHistoryEntry): void {
      const time = shellTextElement('small', formatEntryClock(atMs) + (final ? '' : ' · 未完成'), 'tf-muted');
      row.append(shellElement('p', '', time, setForeignText(shellElement('span'), text)));
    },
    finish(): void {
      if (!element.querySelector('p')) firstRow.append(shellTextElement('p', emptyText, 'tf-muted'));
    },
  };
}
