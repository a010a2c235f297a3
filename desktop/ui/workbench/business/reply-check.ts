// The check of a chat reply before it is sent. It keeps its last drawing until the next preview or session.
import type { ReplySafetyReview } from '../../../src/shared/public-chat/public-chat-replies.ts';
import { shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setText } from '../../dom/update.ts';
import type { PanelPort } from '../panel-ports.ts';
import { replyCheckView, type RiskBadge } from './reply-check-view.ts';

function badgeElement({ text, hover, level }: RiskBadge): HTMLElement {
  return setAttributes(shellTextElement('span', text, 'tf-tag'), { title: hover, 'data-state': level });
}

/**
 * A null state takes the data-state attribute off the line, so that it no longer carries the
 * verdict of an earlier preview.
 */
function writeState(line: HTMLElement, text: string, state: string | null): void {
  setText(setAttributes(line, { 'data-state': state }), text);
}

/**
 * Both methods write the same three elements, and nothing is remembered between calls. A reset
 * thus needs no earlier drawing, and a drawing needs no reset before it.
 */
export function createReplyCheck({
  elements,
}: PanelPort<'elements', 'businessTranslationState' | 'businessNumericState' | 'businessRiskList'>) {
  return {
    renderReplySafetyCheck(review: ReplySafetyReview): void {
      const view = replyCheckView(review);
      writeState(elements.businessTranslationState, view.verdictText, view.verdict);
      writeState(elements.businessNumericState, view.numericText, view.numericStatus);
      // Replaces the whole content, whether it was the badges of the last reply or the waiting
      // text. A review without badges leaves the list empty.
      elements.businessRiskList.replaceChildren(...view.badges.map(badgeElement));
    },
    resetReplyCheck(): void {
      writeState(elements.businessTranslationState, '等待生成一条公屏回复预览', null);
      writeState(elements.businessNumericState, '尚未预览', null);
      setText(elements.businessRiskList, '生成公屏回复预览后，这里显示发送前检查结果');
    },
  };
}
