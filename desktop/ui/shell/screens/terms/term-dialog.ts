// The dialog in which a term is added or edited, or the current sentence is corrected.
import { languageName } from '../../../../src/shared/memory/history-languages.ts';
import { shellField, shellInput } from '../../../dom/controls.ts';
import { shellTextElement } from '../../../dom/shell-element.ts';
import { TRANSLATING, UNKNOWN_SOURCE } from '../../../messages/caption-placeholders.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { SavedTerm } from '../../control/shell-control.ts';
import type { ShellViewContext } from '../../frame/screen.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { openFormDialog } from '../../widgets/action-dialogs.ts';

const MAX_LENGTH = 2000;

const termInput = (value = '') =>
  Object.assign(shellInput('', value), { required: true, maxLength: MAX_LENGTH, dir: 'auto' });
/** What the seller says by now has no translation yet that could be wrong. */
const newestTranslated = ({ captions }: ShellSnapshot) =>
  captions.findLast(({ source, translation }) => source !== UNKNOWN_SOURCE && translation !== TRANSLATING)?.source;

/** These write with Chinese characters, too. */
const HAN_LANGUAGES = ['zh', 'ja', 'yue'];

/**
 * Whoever sees a misheard word in his own sentence corrects its characters, and viewers would get Chinese in the translation.
 * The same word twice asks not to translate it, as with a brand.
 */
const isLeftInChinese = (source: string, target: string, language: string) =>
  !HAN_LANGUAGES.includes(language) &&
  source !== target &&
  /\p{Script=Han}/u.test(target) &&
  !/[^\P{L}\p{Script=Han}]/u.test(target);

const note = (text: string) => shellTextElement('p', text, 'tf-muted');

export function openTermDialog(
  { facade, getSnapshot, report, attempt }: ShellViewContext,
  term?: SavedTerm,
  correction = false,
  onSaved?: () => void,
): void {
  const source = termInput(correction ? newestTranslated(getSnapshot()) : term?.sourceText);
  const target = termInput(term?.targetText);
  const language = term?.targetLanguage ?? getSnapshot().language;
  const termTitle = term ? SHELL_TEXT.edit : SHELL_TEXT.addTerm;

  async function save(): Promise<void> {
    const sourceText = source.value.trim();
    const targetText = target.value.trim();
    if (isLeftInChinese(sourceText, targetText, language))
      throw new Error(SHELL_TEXT.termInChinese(languageName(language)));
    if (correction) return facade.correctCurrent(sourceText, targetText, true);
    return facade.saveTerm({ ...(term && { id: term.id }), sourceText, targetText });
  }

  openFormDialog({
    title: correction ? SHELL_TEXT.correctionTitle : termTitle,
    content: [
      note(correction ? SHELL_TEXT.correctionNote : SHELL_TEXT.termHelp),
      correction && note(SHELL_TEXT.correctionWord),
      shellField(SHELL_TEXT.termSource, source),
      shellField(SHELL_TEXT.termTarget, target),
      // The same word has one translation for each language, and a new one takes the place of that language's old one.
      note(correction ? SHELL_TEXT.persistTerm : SHELL_TEXT.termLanguage(languageName(language))),
    ],
    required: [source, target],
    action: () => attempt(save),
    onDone: onSaved,
    onError: report,
  });
}

export function openCorrectionDialog(context: ShellViewContext): void {
  openTermDialog(context, undefined, true);
}
