// The elements of the materials panel, and their drawing.
import type { MaterialTerm, TranslationMaterialFile } from '../../../src/shared/memory/translation-materials.ts';
import { setDisabled } from '../../dom/busy.ts';
import { shellButton } from '../../dom/controls.ts';
import type { Row } from '../../dom/keyed-list.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setHidden, setText, setTextOrHide } from '../../dom/update.ts';
import { createRecordList } from '../lists/record-list.ts';
import { materialFileRow, materialsView, type MaterialsFacts } from './materials-view.ts';

interface MaterialsActions {
  readonly add: () => void;
  readonly cancel: () => void;
  readonly remove: (file: TranslationMaterialFile) => void;
}

const USAGE_NOTES = [
  '软件只提取资料中已明确对应的中文与目标语言译法；没有对应译法的内容会跳过。开播时随本场提交，直播中无需查资料或逐条操作。',
  '资料只保留在当前账号的本次软件使用中，退出账号或关闭软件后清除。需要调整时，先结束翻译，再添加或移除资料。',
];

/**
 * One pair of source and target text, with its evidence below: where the pair was found and the
 * excerpt that shows it.
 */
function pairElement({ sourceText, targetText, sourceLabel, sourceTextExcerpt }: MaterialTerm): HTMLElement {
  // An empty label also gets the general wording, hence `||`.
  const evidence = shellElement('small', '', shellTextElement('b', sourceLabel || '资料原文'), sourceTextExcerpt);
  const texts = [sourceText, targetText].map((text) => shellTextElement('span', text));
  return shellElement('div', 'material-pair', ...texts, evidence);
}

/**
 * The `details` element is made once per row and only its content changes, so a detail that the
 * reader has opened stays open when the file is drawn again.
 */
function createFileDetail(): Row<TranslationMaterialFile> {
  const summary = shellElement('summary');
  const findings = shellElement('div', 'material-findings');
  const element = shellElement('details', 'record-detail', summary, findings);
  return {
    element,
    update({ entries, notices }) {
      // A file with neither pairs nor notices has nothing to unfold. One with no pairs and one
      // notice is shown, under the summary for results.
      setHidden(element, entries.length + notices.length === 0);
      setText(summary, entries.length > 0 ? '查看译法与来源' : '查看处理结果');
      // The findings are rebuilt at each update. They sit beside the summary, which is therefore
      // not replaced.
      findings.replaceChildren(...entries.map(pairElement), ...notices.map((text) => shellTextElement('p', text)));
    },
  };
}

/**
 * Builds the whole panel once, in place of what `root` held. The files and the rest are drawn by
 * separate functions, so that a change of status or hint does not rebuild the rows' findings.
 */
export function buildMaterialsContent(root: HTMLElement, actions: MaterialsActions) {
  // Both buttons start without a label. `draw` writes it, since it depends on the state, so `draw`
  // has to run before the panel is of use.
  const add = shellButton('', actions.add);
  add.classList.add('panel-main-button');
  const cancel = shellButton('', actions.cancel);
  const status = setAttributes(shellElement('p', 'panel-state'), { role: 'status' });
  const hint = shellElement('p', 'tf-muted');
  const error = setAttributes(shellElement('p', 'tf-message error'), { role: 'alert' });
  const list = shellElement('div', 'records');
  // The row's `remove` button hands over the file as it was last drawn. The list passes the row's
  // buttons as well, which this handler does not take.
  const files = createRecordList(list, {
    keyOf: ({ id }: TranslationMaterialFile) => id,
    view: materialFileRow,
    actions: { remove: actions.remove },
    createDetail: createFileDetail,
  });
  const heading = shellElement('h3', '', '商品资料', shellTextElement('span', '可选', 'tf-tag'));
  const notes = USAGE_NOTES.map((text) => shellTextElement('p', text));
  root.replaceChildren(
    shellElement('header', 'panel-heading', heading, add),
    shellTextElement('p', '将资料中明确写出的中文名称与外文译法，交给翻译服务参考。'),
    shellTextElement('p', '支持 PDF、Word、Excel 和图片', 'tf-muted'),
    shellElement('div', 'materials-state', status, cancel),
    hint,
    error,
    list,
    shellElement('details', 'panel-note boundary-help', shellTextElement('summary', '资料怎样使用'), ...notes),
  );

  return {
    drawFiles(shown: readonly TranslationMaterialFile[]): void {
      // An empty list is hidden as a whole; the status line is what tells the reader that there
      // are no files.
      setHidden(list, shown.length === 0);
      files.draw(shown);
    },
    // Draws everything but the files. `errorText` comes separately because it is the outcome of a
    // request and does not follow from the facts.
    draw(facts: MaterialsFacts, errorText: string): void {
      const view = materialsView(facts);
      setText(add, view.addText);
      setDisabled(add, view.addDisabled);
      setText(cancel, view.cancelText);
      setDisabled(cancel, view.cancelDisabled);
      // The cancel button stays visible but disabled during a cancel, since cancelling also counts
      // as busy.
      setHidden(cancel, !view.busy);
      setAttributes(root, { 'aria-busy': view.busy });
      setText(setAttributes(status, { 'data-state': view.statusState }), view.statusText);
      setText(hint, view.hint);
      setTextOrHide(error, errorText);
      // Rows that are drawn later take the same lock, so the order of `draw` and `drawFiles` does
      // not matter.
      files.lock(view.filesLocked);
    },
  };
}
