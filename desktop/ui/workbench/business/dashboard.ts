// The questions that viewers keep asking, each with its approved answer, and the tone of the chosen market.
import type {
  BusinessAssistantDashboard,
  BusinessAssistantEvent,
  DashboardQuestion,
} from '../../../src/shared/business/assistant-dashboard.ts';
import { on } from '../../dom/listeners.ts';
import { setText } from '../../dom/update.ts';
import { readStringField } from '../../messages/user-message.ts';
import { postponerOf } from '../lists/hidden-list.ts';
import { createRecordList } from '../lists/record-list.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';
import { createPendingLoad } from '../pending-load.ts';
import { questionRow } from './business-rows.ts';

interface Neighbours {
  readonly selectedChatMessage: () => { readonly categoryId: string } | null;
  readonly fillReplyComposer: (chineseText: string) => void;
  readonly resetReplyCheck: () => void;
}

type Ports = Neighbours &
  Pick<PanelPorts, 'elements'> &
  PanelPort<'host', 'getBusinessAssistantDashboard'> &
  PanelPort<'messages', 'showWorkbenchMessage'>;

const REFRESH_DELAY_MS = 150;

export function createDashboard(ports: Ports) {
  const { host, elements, messages } = ports;
  const refresh = createPendingLoad(loadBusinessDashboard, REFRESH_DELAY_MS);
  // The host takes long to collect many questions, and also carries the voice.
  const postponed = postponerOf(elements.businessQuestionList, refresh.schedule, (list) => !list.checkVisibility());
  const questions = createRecordList(elements.businessQuestionList, {
    keyOf: ({ groupKey }: DashboardQuestion) => groupKey,
    view: questionRow,
    actions: { use: useSuggestion },
  });

  function useSuggestion({ category, suggestion }: DashboardQuestion): void {
    const selected = ports.selectedChatMessage();
    if (!selected) return messages.showWorkbenchMessage('请先在公屏列表中选择要回复的真实弹幕，再带入已审批话术。');
    if (!category || selected.categoryId !== category)
      return messages.showWorkbenchMessage('当前选中的弹幕不属于这类高频问题，已拒绝带入，避免答非所问。', 'error');
    ports.fillReplyComposer(suggestion.text);
    messages.showWorkbenchMessage('已把已审批话术带入回复栏；仍需翻译预览和人工确认后才会发送。', 'success');
  }

  function applyBusinessDashboard(dashboard: BusinessAssistantDashboard): void {
    const { tone, highFrequencyQuestions, highFrequencyThreshold } = dashboard;
    const minutes = Math.round(dashboard.windowMs / 60_000);
    const waiting = `等待真实公屏数据；近 ${minutes} 分钟内同类问题达到 ${highFrequencyThreshold} 次后才提示。`;
    setText(elements.businessMessageCount, String(dashboard.windowMessageCount));
    setText(elements.businessHighFrequencyCount, String(highFrequencyQuestions.length));
    setText(elements.businessTone, `${tone.label}：${tone.instruction}`);
    questions.draw(highFrequencyQuestions, waiting);
  }

  async function loadBusinessDashboard(): Promise<void> {
    try {
      applyBusinessDashboard(await host.getBusinessAssistantDashboard({ market: elements.businessMarket.value }));
    } catch (error) {
      setText(elements.businessTone, readStringField(error, 'message') || '无法读取本场业务提示');
    }
  }

  return {
    applyBusinessDashboard,
    loadBusinessDashboard,
    applyBusinessAssistantEvent({ kind }: BusinessAssistantEvent): void {
      if (kind !== 'session-reset') return postponed() ? undefined : refresh.schedule();
      ports.resetReplyCheck();
      refresh.loadNow();
    },
    listeners: [on(elements.businessMarket, 'change', loadBusinessDashboard)],
  };
}
