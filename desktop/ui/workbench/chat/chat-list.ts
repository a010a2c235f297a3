// The live card's lists: the feed with its three views and counters, and the detail of what needs no reply.
import { systemTimers, type Timer } from '../../../src/shared/timers.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { on } from '../../dom/listeners.ts';
import { setAttributes, setText } from '../../dom/update.ts';
import { createDetailView } from '../lists/detail-view.ts';
import { postponerOf } from '../lists/hidden-list.ts';
import { createReadersPlace } from '../lists/readers-place.ts';
import type { PanelPorts } from '../panel-ports.ts';
import { chatCardView } from './chat-card-view.ts';
import { createChatCards, type Choosing } from './chat-cards.ts';
import type { ChatFeed } from './chat-feed.ts';
import type { ChatDisplayState } from './chat-grouping.ts';

const VIEWS = ['waiting', 'spoken', 'auto-replied'] as const;
type ChatView = (typeof VIEWS)[number];

const EMPTY_TEXTS: Readonly<Record<ChatDisplayState, string>> = {
  waiting: '目前没有待回复问题。开播后新问题会显示在这里。',
  spoken: '本场还没有已口播回应的问题。',
  'auto-replied': '本场还没有已自动回复的问题。',
  'no-reply': '本场还没有无需回复的消息',
};

/** From the pointer's last move over the cards to the click, and to the second half of a double click. */
const AIM_MS = 1000;
/** For 15 comments and their translations. A click on a card that has left the feed, which keeps 20, would choose nothing. */
const MOST_LATE = 30;

type Ports = Pick<PanelPorts, 'elements'> & {
  readonly feed: Pick<ChatFeed, 'groups' | 'questionCount' | 'selected'>;
  readonly choosing: Choosing;
  /** Does not draw the feed. */
  dropSelection(): void;
};

export function createChatList({ elements, feed, choosing, dropSelection }: Ports) {
  const { publicChatFeed: list } = elements;
  let view: ChatView = 'waiting';
  /** For each view that was left, the way back to the reader's place in it. */
  const places = new Map<ChatView, () => void>();
  const cards = createChatCards(list, choosing);
  const detailCards = createChatCards(elements.publicChatDetailList, choosing);
  const waiting = createReadersPlace(
    list,
    elements.publicChatNewItems,
    elements.publicChatNewItemsCount,
    cards.markPlace,
  );
  const postponed = postponerOf(list, draw);
  let aim: Timer | null = null;
  /** The draws that wait for the end of the aim. Cards that moved now would take the click meant for their neighbours. */
  const late: (() => void)[] = [];
  const leaveView = () => (view === 'waiting' ? waiting.leave() : cards.markPlace());
  const detail = createDetailView({
    card: elements.publicChatLiveCard,
    view: elements.publicChatDetailView,
    back: elements.publicChatDetailBack,
    opener: elements.publicChatNoReplyDetail,
    cover: leaveView,
  });

  function cardViews(state: ChatDisplayState) {
    const selectedId = feed.selected()?.id;
    return feed.groups(state).map((group) => chatCardView(group, selectedId));
  }

  function renderChatCounts(): void {
    setText(elements.publicChatWaitingCount, String(feed.questionCount('waiting')));
    setText(elements.publicChatSpokenCount, String(feed.questionCount('spoken')));
    setText(elements.publicChatAutoRepliedCount, String(feed.questionCount('auto-replied')));
    setText(elements.publicChatNoReplyCount, String(feed.questionCount('no-reply')));
    for (const button of elements.publicChatViewButtons)
      setAttributes(button, { 'aria-pressed': button.dataset.publicChatView === view });
    setAttributes(elements.publicChatNoReplyDetail, { 'aria-pressed': detail.isOpen() });
    setAttributes(elements.publicChatMainView, { 'data-view': view });
  }

  function renderNoReplyDetail(): void {
    const views = cardViews('no-reply');
    const restorePlace = detailCards.markPlace();
    detailCards.draw(views, EMPTY_TEXTS['no-reply']);
    setText(elements.publicChatDetailCount, `${views.length} 条`);
    restorePlace();
  }

  function draw(): void {
    cards.draw(cardViews(view), EMPTY_TEXTS[view]);
    renderChatCounts();
    if (detail.isOpen()) renderNoReplyDetail();
  }

  function noteAim(): void {
    systemTimers.clearTimer(aim);
    aim = systemTimers.setTimer(() => {
      aim = null;
      drawLate();
    }, AIM_MS);
  }

  function drawLate(): void {
    for (const render of late.splice(0)) render();
  }

  /** In a crowd, the cards move once in a while instead of with each comment. */
  function afterAim(render: () => void): void {
    late.push(render);
    if (!aim || late.length > MOST_LATE) drawLate();
  }

  function drawInPlace(): void {
    const restorePlace = cards.markPlace();
    draw();
    restorePlace();
  }

  /** For a change that the seller has made. It moves nothing by itself. */
  function renderChatFeed(): void {
    if (!postponed() && late.length === 0) drawInPlace();
  }

  function addNewComment(): void {
    if (view === 'waiting' && !detail.isOpen()) waiting.addRow(draw);
    else drawInPlace();
  }

  function switchChatView(next: ChatView): void {
    places.set(view, leaveView());
    view = next;
    if (view !== 'waiting') dropSelection();
    draw();
    list.scrollTop = 0;
    places.get(view)?.();
  }

  function openNoReplyDetail(): void {
    detail.open();
    draw();
  }

  function closeNoReplyDetail(): void {
    detail.close();
    renderChatCounts();
  }

  return {
    renderChatFeed,

    /** Also counts the comment as unseen, if the seller is reading further down in the waiting list. */
    renderNewComment(): void {
      if (!postponed()) afterAim(addNewComment);
    },

    /** For a change that the chat has brought. */
    renderChange(): void {
      if (!postponed()) afterAim(drawInPlace);
    },

    showNewest(): void {
      draw();
      waiting.showNewest();
    },

    resetViews(): void {
      closeNoReplyDetail();
      switchChatView('waiting');
      places.clear();
    },

    listeners: [
      ...elements.publicChatViewButtons.flatMap((button) => {
        const target = button.dataset.publicChatView;
        return isOneOf(target, VIEWS) ? on(button, 'click', () => switchChatView(target)) : [];
      }),
      on(elements.publicChatNoReplyDetail, 'click', openNoReplyDetail),
      on(elements.publicChatDetailBack, 'click', closeNoReplyDetail),
      on(list, 'pointermove', noteAim),
      ...waiting.listeners,
    ],
  };
}
