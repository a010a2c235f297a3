// A manual reply to the selected question: written in Chinese, translated, checked, and sent only on confirmation.
import { errorMessage } from '../../../src/shared/errors.ts';
import type { PublicChatReplyPreview, ReplySafetyReview } from '../../../src/shared/public-chat/public-chat-replies.ts';
import type { PublicChatStatus } from '../../../src/shared/public-chat/public-chat-status.ts';
import { setDisabled } from '../../dom/busy.ts';
import { shellButton } from '../../dom/controls.ts';
import { catchFocus } from '../../dom/focus-key.ts';
import { createKeyedList, type Row } from '../../dom/keyed-list.ts';
import { on } from '../../dom/listeners.ts';
import { setAttributes, setText, setValue } from '../../dom/update.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';
import type { ChatFeed } from './chat-feed.ts';
import { composerView, isSameDraft, type Draft, type PreviewBox, type QuickReply } from './composer-view.ts';

const DEFAULT_NOTE = '翻译结果会显示在这里；修改中文或语言后必须重新预览。';

export type ComposerPorts = Pick<PanelPorts, 'elements' | 'actions'> &
  PanelPort<'host', 'preparePublicChatReply' | 'sendPreparedPublicChatReply'> &
  PanelPort<'state', 'stores' | 'settings'> &
  PanelPort<'messages', 'showWorkbenchMessage'> & { renderReplySafetyCheck(review: ReplySafetyReview): void };

interface ChatCalls {
  readonly feed: Pick<ChatFeed, 'selected' | 'groups'>;
  applyPublicChatStatus(chatStatus: PublicChatStatus): void;
  clearChatSelection(): void;
}

export function createReplyComposer(ports: ComposerPorts & ChatCalls) {
  const { host, elements, state, messages, actions, feed } = ports;
  const { publicChatReplyChinese: chinese, publicChatReplyLanguage: language } = elements;
  const { publicChatSafetyConfirmation: review } = elements;
  // Translating and sending both hand over this same pair of buttons, since both work on the one
  // preview box.
  const controls = [elements.publicChatTranslateReply, elements.publicChatSendReply];
  // The state the composer itself keeps between draws. The text, the language, the tick and the
  // selection are read from the page and the feed each time.
  let box: PreviewBox = { state: 'note', text: DEFAULT_NOTE };
  const quickReplies = createKeyedList<QuickReply>(elements.publicChatQuickReplies, {
    keyOf: ({ categoryId }) => categoryId,
    createRow: createQuickReply,
  });

  // Read anew at every call. The trim means that a space added at the end does not make it another
  // draft.
  const readDraft = (): Draft => ({
    message: feed.selected(),
    chineseText: chinese.value.trim(),
    targetLanguage: language.value,
  });

  /** A request may end after the seller has gone on to another question, whose reply it must leave alone. */
  const stillHolds = (messageId: string) => feed.selected()?.id === messageId;

  function renderReplyComposer(): void {
    const draft = readDraft();
    // Looks among the waiting questions alone. A selected item that is in none of those groups
    // gives 0 askers, and the count is then left out of the text.
    const group = draft.message && feed.groups('waiting').find(({ items }) => items.some(({ id }) => stillHolds(id)));
    const view = composerView({
      ...draft,
      askers: group?.items.length ?? 0,
      box,
      reviewTicked: review.checked,
      chat: state.stores.currentPublicChatStatus,
      answers: state.settings.currentSettings?.publicChat.answers,
    });
    setText(elements.publicChatSelectedMessage, view.selected);
    setText(elements.publicChatReplyPreview, view.preview);
    setAttributes(elements.publicChatReplyPreview, { 'data-state': box.state });
    setText(elements.publicChatReplyPreviewLanguage, view.language);
    setText(elements.publicChatSafetyTitle, view.safetyTitle);
    setText(elements.publicChatSafetyDetail, view.safetyDetail);
    for (const field of [language, chinese]) setDisabled(field, !view.enabled.fields);
    setDisabled(elements.publicChatCancelReply, !view.enabled.cancel);
    setDisabled(elements.publicChatTranslateReply, !view.enabled.translate);
    setDisabled(review, !view.enabled.review);
    setDisabled(elements.publicChatSendReply, !view.enabled.send);
    quickReplies.draw(view.quickReplies);
  }

  /** A tick is given for one translation only. */
  function showInBox(content: PreviewBox): void {
    // The box and the tick must both be set before the draw, which reads them. Drawn earlier, a
    // risky new translation could appear with the send button enabled by the old tick.
    box = content;
    review.checked = false;
    renderReplyComposer();
  }

  function resetReplyPreview(text = DEFAULT_NOTE): void {
    showInBox({ state: 'note', text });
  }

  function showFailure(messageId: string, text: string): void {
    // If another question is selected by now, its box stays as it is and the failure appears as a
    // message alone.
    if (stillHolds(messageId)) showInBox({ state: 'error', text });
    // Not the tone "error": the lookup would say "try again", although the reply may be on the stream already.
    messages.showWorkbenchMessage(text, 'warning');
  }

  // Setting a value from code fires no input event, so the preview has to be dropped here by hand.
  function replaceChineseText(text: string): void {
    setValue(chinese, text);
    resetReplyPreview();
  }

  function createQuickReply(first: QuickReply): Row<QuickReply> {
    // The row and its click handler outlive a single draw. The handler reads this variable, so it
    // inserts the latest answer and not the one the button was created with.
    let shown = first;
    const button = shellButton(first.label, () => {
      // Checked again at the click against the present selection, which may differ from the one
      // last drawn. With nothing selected the categories do not match either.
      if (feed.selected()?.categoryId === shown.categoryId) replaceChineseText(shown.answer);
      else messages.showWorkbenchMessage('该固定答案与当前弹幕类别不一致，已拒绝带入，避免答非所问。', 'error');
    });
    return {
      element: button,
      // The label needs no update, because rows are keyed by category and a category has one fixed
      // label.
      update(quickReply) {
        shown = quickReply;
        setDisabled(setAttributes(button, { title: shown.answer }), !shown.enabled);
      },
    };
  }

  async function preparePublicChatReplyPreview(): Promise<void> {
    // Kept as it was when the request began, to be compared with the form when the answer arrives.
    const draft = readDraft();
    const { message, chineseText, targetLanguage } = draft;
    if (!message) return messages.showWorkbenchMessage('请先选择一条观众弹幕。');
    if (!chineseText || !targetLanguage) return messages.showWorkbenchMessage('请填写中文回复并确认回复语言。');
    const failureText = '回复翻译失败';
    await actions.runAction({ controls, failureText }, async () => {
      // Drops any earlier preview before the request, so it cannot be sent while the new one is on
      // its way.
      resetReplyPreview('正在生成发送预览…');
      try {
        const preview = await host.preparePublicChatReply({ messageId: message.id, chineseText, targetLanguage });
        // The form stays open to changes during the wait. If "有现货" was sent for translation and
        // the field now holds "没有现货", the answer is discarded, for it would offer a sentence the
        // seller no longer means.
        if (!isSameDraft(draft, readDraft())) return resetReplyPreview('输入内容已经变化，请重新生成发送预览。');
        showInBox({ state: 'ready', preview });
        ports.renderReplySafetyCheck(preview.safety);
        return '回复已翻译，但尚未发送。请检查预览后点击“确认发送到公屏”。';
      } catch (error) {
        // Caught inside the action, which therefore ends without a rejection, and showFailure
        // chooses where the text goes and in what tone.
        return showFailure(message.id, errorMessage(error) || failureText);
      }
    });
  }

  async function sendPreparedPublicChatReplyFromPanel(preview: PublicChatReplyPreview): Promise<void> {
    const { previewId, messageId } = preview;
    const failureText = '公屏回复发送失败';
    await actions.runAction({ controls, failureText }, async () => {
      // Set directly and not through showInBox, which would clear the tick that the request below
      // still has to read.
      box = { state: 'sending', preview };
      renderReplyComposer();
      try {
        // The request names the preview by its id and does not repeat the text, so what goes out
        // is tied to the translation that was shown and ticked.
        const receipt = await host.sendPreparedPublicChatReply({ previewId, confirmedSafetyReview: review.checked });
        ports.applyPublicChatStatus(receipt.status);
        // Cleared if the same question is still selected. A seller who has moved on meanwhile
        // keeps the new question and the reply begun for it.
        if (stillHolds(messageId)) ports.clearChatSelection();
        return '公屏回复已经由第三方事件确认送达。';
      } catch (error) {
        // Removes a final full stop because the sentence below brings its own: "超时。" becomes "超时"
        // and then "超时。软件不会自动重试…", with one stop and not two.
        const cause = (errorMessage(error) || failureText).replace(/。$/, '');
        return showFailure(messageId, `${cause}。软件不会自动重试；如需再次发送，请重新生成预览。`);
      }
    });
  }

  return {
    renderReplyComposer,

    /** Begins an empty reply to the question that is selected now, or to none. */
    beginReply(): void {
      const message = feed.selected();
      // Set together with the text before the preview is reset, because the reset draws from both
      // fields. The choice of note below goes by the value the field then holds, so an empty one
      // asks the seller to pick a language.
      setValue(language, message?.detectedLanguage ?? '');
      setValue(chinese, '');
      if (!message) resetReplyPreview();
      else if (language.value)
        resetReplyPreview(`已提示为${message.detectedLanguageLabel}；请输入中文并生成发送预览。`);
      else resetReplyPreview('这条短弹幕的语言不明确，请先手动选择回复语言。');
      // Without a question all the composer's controls are disabled.
      if (!message) catchFocus(elements.publicChatFeed);
    },

    /** A seller talks on while an assistant writes, and the end of a sentence must not take the text away. */
    isWriting: () => chinese.value !== '' || elements.publicChatReplyComposer.contains(document.activeElement),

    /** Puts the text in place of the seller's, drops the preview and gives the field the focus. */
    fillReplyComposer(chineseText: string): void {
      replaceChineseText(chineseText);
      // Opened before the focus is set, since a field inside a closed section cannot take it.
      elements.publicChatReplyComposer.open = true;
      chinese.focus();
    },

    listeners: [
      on(chinese, 'input', () => resetReplyPreview()),
      on(language, 'change', () => resetReplyPreview()),
      on(review, 'change', renderReplyComposer),
      on(elements.publicChatTranslateReply, 'click', preparePublicChatReplyPreview),
      on(elements.publicChatSendReply, 'click', () =>
        box.state === 'ready' ? sendPreparedPublicChatReplyFromPanel(box.preview) : undefined,
      ),
      on(elements.publicChatCancelReply, 'click', ports.clearChatSelection),
    ],
  };
}
