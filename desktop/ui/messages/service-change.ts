// What another translation service does to the seller's language and voice.
import type { Settings } from '../../src/shared/host/settings.ts';
import { languageName } from '../../src/shared/memory/history-languages.ts';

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

/** Empty when nothing has changed. */
export function serviceChangeText(before: Choice, now: Choice, wanted: Choice): string {
  return languageText(before, now, wanted) + voiceText(before, now);
}

/** It tells of a moment that is over. */
export const SERVICE_CHANGE = /^(?:当前翻译服务(?:没有|不能说)|翻译方向已恢复|译音已恢复)/;
