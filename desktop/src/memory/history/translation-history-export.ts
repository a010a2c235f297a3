// A stored transcript as a plain text file. Times are the seller's local ones.
import { languageName } from '../../shared/memory/history-languages.ts';
import type { TranslationHistoryEntry, TranslationHistoryMetadata } from '../../shared/memory/translation-history.ts';

/** Without it, older Windows editors take the file for GBK. */
const BYTE_ORDER_MARK = '\uFEFF';

/**
 * Pads but never cuts: 7 becomes `07`, while the year 2025 and 120 minutes stay whole.
 */
const twoDigits = (number: number) => String(number).padStart(2, '0');

/**
 * The parts stay unjoined, because the header and the file name separate them differently.
 * `getMonth` counts from 0, hence the 1 added.
 */
function localTime(isoTime: string) {
  const time = new Date(isoTime);
  return {
    date: [time.getFullYear(), time.getMonth() + 1, time.getDate()].map(twoDigits),
    clock: [time.getHours(), time.getMinutes()].map(twoDigits),
  };
}

/**
 * Minutes are not carried into hours: 3,725,900 ms are 3725 whole seconds and give `[62:05]`.
 */
function entryLine({ atMs, final, text }: TranslationHistoryEntry): string {
  const seconds = Math.floor(atMs / 1000);
  return `[${twoDigits(Math.floor(seconds / 60))}:${twoDigits(seconds % 60)}]${final ? '' : '（未完成）'} ${text}`;
}

export function translationHistoryText(
  metadata: TranslationHistoryMetadata,
  entries: readonly TranslationHistoryEntry[],
): string {
  const source = languageName(metadata.sourceLanguage);
  const target = languageName(metadata.targetLanguage);
  const { date, clock } = localTime(metadata.startedAt);
  // A session still being recorded gets the second status, too, since `readMetadata` reports it as
  // interrupted.
  const header = [
    '汀帆翻译记录',
    `开始时间：${date.join('-')} ${clock.join(':')}`,
    `翻译方向：${source} → ${target}`,
    `状态：${metadata.status === 'ended' ? '已结束' : '异常结束，已保留收到的文字'}`,
  ];
  // Keeps the order of `entries`. A kind without any still gets its title, above a sentence that
  // says so.
  function section(title: string, kind: TranslationHistoryEntry['kind']): string[] {
    const lines = entries.filter((entry) => entry.kind === kind).map(entryLine);
    return [`【${title}】`, lines.join('\n') || '本场未收到这部分文字。'];
  }
  const parts = [header, section(`原文 · ${source}`, 'source'), section(`译文 · ${target}`, 'translation')];
  return `${BYTE_ORDER_MARK}${parts.map((lines) => lines.join('\n')).join('\n\n')}\n`;
}

/**
 * A start at 09:05 on 7 March 2025 ends the name in `20250307-0905`, without the colon that
 * Windows forbids in file names.
 */
export function translationHistoryFileName({ startedAt }: TranslationHistoryMetadata): string {
  const { date, clock } = localTime(startedAt);
  return `汀帆翻译记录-${date.join('')}-${clock.join('')}.txt`;
}
