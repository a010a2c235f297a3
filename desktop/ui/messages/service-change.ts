// What another translation service does to the seller's language and voice.
import type { Settings } from '../../src/shared/host/settings.ts';
import { languageName } from '../../src/shared/memory/history-languages.ts';
import { always, moment, type Notice } from './notice.ts';

type Choice = Pick<Settings, 'targetLanguage' | 'outputMode'>;

/** The wish is kept only while the window is open. */
const LATER = '关闭软件前换回支持的服务，会自动恢复。';

function languageText(before: Choice, now: Choice, wanted: Choice): string {
  const language = languageName(now.targetLanguage);
  if (now.targetLanguage === before.targetLanguage) return '';
  return now.targetLanguage === wanted.targetLanguage
    ? `翻译方向已恢复为${language}。`
    : `当前翻译服务没有${languageName(wanted.targetLanguage)}，翻译方向改成了${language}；${LATER}`;
}

function voiceText(before: Choice, now: Choice): string {
  const language = languageName(now.targetLanguage);
  if (now.outputMode === before.outputMode) return '';
  return now.outputMode === 'voice'
    ? `译音已恢复，观众又能听到${language}。`
    : `当前翻译服务不能说${language}，观众只看得到字幕；${LATER}`;
}

/** Null when nothing has changed. */
export function serviceChange(before: Choice, now: Choice, wanted: Choice): Notice | null {
  const text = languageText(before, now, wanted) + voiceText(before, now);
  return text ? moment(always(text), 'service') : null;
}
