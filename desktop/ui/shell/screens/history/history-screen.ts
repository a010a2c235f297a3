// The saved sessions of the signed-in account. Failures are told in the screen's own lines, never in the banner.
import type { TranslationHistoryMetadata } from '../../../../src/shared/memory/translation-history.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellIcon } from '../../../dom/icons.ts';
import { LatestLifetime } from '../../../dom/lifetime.ts';
import { formatLocalTime } from '../../../dom/local-time.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setForeignText } from '../../../dom/text-script.ts';
import { setAttributes, setText } from '../../../dom/update.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import { pageHeading } from '../../widgets/blocks.ts';
import { shortenPreview } from '../../widgets/formatters.ts';
import { directionText, renderRecord, UNREADABLE } from './record-view.ts';

/**
 * Shows the list of saved sessions and, in the same content element, the one that is opened from
 * it. showList reads the records and makes a row for each; a row leads to showRecord, and both the
 * back button and a deletion lead to showList again. openRecordId tells which of the two is on
 * view, and listedIds keeps the order last drawn so that the focus can return to its place. An
 * answer that arrives after its view has ended is dropped.
 */
const TITLE = '翻译记录';
const NO_RECORDS = '结束一场翻译后，这里会保存原文与译文。更新前的场次没有保存全文，无法补录。';

/** The frame disposes the screen when the account changes, so its lifetime also guards against that. */
export function renderHistoryView({ facade, go }: ShellViewContext): Screen {
  const lifetime = new AbortController();
  const views = new LatestLifetime(lifetime.signal);
  // Null while the list is shown; the back button then goes home instead of to the list.
  let openRecordId: string | null = null;
  let listedIds: readonly string[] = [];
  const heading = pageHeading(TITLE, () => (openRecordId === null ? go('home') : void showList()));
  const back = heading.element.querySelector('button')!;
  const status = setAttributes(shellElement('p'), { role: 'status' });
  const summary = shellElement(
    'div',
    'tf-history-status',
    shellElement('span', 'tf-empty-disc', shellIcon('caption')),
    status,
  );
  const content = shellElement('div');
  const element = shellElement(
    'div',
    'tf-page tf-history',
    heading.element,
    shellTextElement(
      'small',
      '原文与译文只保存在这台电脑，按登录账号区分；不保存录音。可删除不需要的场次。',
      'tf-muted',
    ),
    summary,
    content,
  );

  async function showList(): Promise<void> {
    const signal = views.renew();
    // A deletion may finish after the screen was disposed, and its callback then stops here.
    if (signal.aborted) return;
    // Must be read before openRecordId is cleared. On the first call it is -1 and the focus stays
    // where it is. If b is deleted from [a, b, c], 1 now points at c; if c is deleted, 2 is
    // limited to 1, which is b.
    const closed = openRecordId === null ? -1 : listedIds.indexOf(openRecordId);
    openRecordId = null;
    setText(heading.title, TITLE);
    setText(status, '正在读取翻译记录…');
    content.replaceChildren();
    // The control that had the focus is gone.
    if (closed >= 0) back.focus();
    // Null stands for a failed read, so it can't be mistaken for an account without records.
    const records = await facade.listTranslationHistory().catch(() => null);
    if (signal.aborted) return;
    if (!records) return setText(status, '翻译记录未能读取，请重试。');
    if (records.length === 0) return setText(status, NO_RECORDS);
    setText(status, `共 ${records.length} 场，点击查看完整原文与译文。`);
    const rows = records.map((record) => recordRow(record, () => showRecord(record)));
    content.append(shellElement('div', 'tf-card tf-history-list', ...rows));
    listedIds = records.map(({ id }) => id);
    // After a deletion, its successor stands in the same place.
    if (closed >= 0) rows[Math.min(closed, rows.length - 1)]!.focus();
  }

  function showRecord(record: TranslationHistoryMetadata): void {
    // A list still being read must not be drawn over the record.
    views.end();
    openRecordId = record.id;
    setText(heading.title, formatLocalTime(record.startedAt));
    setText(status, '');
    content.replaceChildren(renderRecord(facade, record, () => void showList()));
    // The parent does the scrolling and would keep the list's position.
    element.parentElement?.scrollTo({ top: 0 });
    // The row that was pressed has just been removed, and the focus with it.
    back.focus();
  }

  void showList();
  return {
    element,
    dispose() {
      lifetime.abort();
      // A record has no signal of its own; a page that comes late is written into elements no
      // longer on view.
      content.replaceChildren();
    },
  };
}

function recordRow(record: TranslationHistoryMetadata, onOpen: () => void): HTMLElement {
  // Splits before the space and keeps it: "A B" gives "A" and " B", so the two parts still read
  // apart when joined. Without a space the time is empty.
  const [date = '', time = ''] = formatLocalTime(record.startedAt).split(/(?= )/);
  const isReadable = record.status !== 'unreadable';
  // For a session that is no rehearsal the middle item is false, and the filter below drops it, so
  // no double separator appears.
  const facts = isReadable
    ? [directionText(record), record.rehearsal && '试讲', `${record.translationCount} 段译文`]
    : [];
  // An empty preview has two meanings: a readable session received no text, an unreadable one
  // can't tell.
  const preview = record.preview
    ? setForeignText(shellElement('span', 'tf-history-preview'), shortenPreview(record.preview))
    : shellTextElement('span', isReadable ? '本场没有收到文字。' : UNREADABLE, 'tf-history-preview tf-muted');
  const row = shellButton(null, onOpen, 'history-row');
  row.append(
    shellElement('span', 'tf-history-time', shellTextElement('b', date), time),
    record.status === 'ended'
      ? shellTextElement('span', '已结束', 'tf-tag')
      : shellElement('span', 'tf-tag tf-tag--warning', shellIcon('alert'), isReadable ? '异常结束' : '无法读取'),
    shellTextElement('small', facts.filter(Boolean).join(' · '), 'tf-muted'),
    preview,
  );
  return withFocusKey(row, `record-${record.id}`);
}
