// One support ticket: its conversation and pictures, the reply, and closing it.
import type { Ticket } from '../../../src/shared/membership/membership-types.ts';
import { TICKET_LIMITS } from '../../../src/shared/membership/ticket-limits.ts';
import { setDisabled } from '../../dom/busy.ts';
import { LatestLifetime, whenEnded } from '../../dom/lifetime.ts';
import { on } from '../../dom/listeners.ts';
import { askConfirmation } from '../../dom/questions.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setHidden, setText } from '../../dom/update.ts';
import { writeMessage } from '../../state/message-line.ts';
import type { AccountPorts } from '../account-panel-types.ts';
import { askOrFind } from '../ask-or-find.ts';
import { minuteText } from '../date-text.ts';
import { createMarkupDialog } from '../markup-dialog.ts';
import { markAccount, markLifetime, runPanelAction, type Fresh } from '../panel-action.ts';
import { chosenImages, clearChosenImages, showChosenImages, uploadTicketImages } from './ticket-images.ts';
import { bodyProblem, CATEGORY_LABELS, isClosed, ticketStatusLabel } from './ticket-view.ts';

interface Texts {
  readonly done: string;
  readonly failure: string;
}

interface TicketDialogPorts extends Pick<AccountPorts, 'host' | 'elements' | 'state'> {
  /** Never rejects. */
  loadTickets(): Promise<void>;
}

export function createTicketDialog({ host, elements, state, loadTickets }: TicketDialogPorts) {
  const { membershipTicketDialogMessage: line, membershipTicketReply: replyField } = elements;
  const { membershipTicketAttachmentInput: imageField, membershipTicketAttachmentUpload: uploadButton } = elements;
  const replyControls = [elements.membershipTicketReplySubmit, elements.membershipTicketClose, replyField];
  const imageControls = [uploadButton, imageField];
  // Lives as long as one drawing of the pictures. Renewing it makes their pending reads stale and
  // releases their addresses.
  const pictures = new LatestLifetime();
  const question = new LatestLifetime();
  /** Replies that were typed and have not arrived, by their ticket. A stray Escape must not cost one. */
  const drafts = new Map<string, string>();
  const dialog = createMarkupDialog(elements.membershipTicketDialog, elements.membershipDialogCloseButtons, () => {
    question.end();
    // Must come before the field is emptied and before draw(null) forgets the ticket. If the
    // dialog closes before a ticket was loaded, nothing is stored and an earlier draft stays as it
    // was.
    if (shown) drafts.set(shown.id, replyField.value);
    replyField.value = '';
    clearChosenImages(imageField);
    draw(null);
    renderTicketAttachments(null);
  });
  // The ticket on display, or null while the dialog is closed or still loading. The listeners do
  // nothing without it.
  let shown: Ticket | null = null;

  function draw(ticket: Ticket | null): void {
    shown = ticket;
    const count = ticket?.attachments.length ?? 0;
    // With no ticket the reply and the pictures are locked just as for a closed one, so nothing
    // can be sent while a ticket loads.
    const writable = ticket !== null && !isClosed(ticket);
    setText(elements.membershipTicketDialogTitle, ticket ? `工单 ${ticket.ticketNo}` : '工单详情');
    const status = ticket ? `${CATEGORY_LABELS[ticket.category]} · ${ticketStatusLabel(ticket)}` : '';
    setText(elements.membershipTicketDialogStatus, status);
    elements.membershipTicketMessages.replaceChildren(...(ticket?.messages ?? []).map(messageBlock));
    setText(elements.membershipTicketAttachmentCount, `${count}/${TICKET_LIMITS.images}`);
    for (const control of replyControls) setDisabled(control, !writable);
    // The whole row: the field lies unseen over a drawn button, which would stay behind and do nothing.
    setHidden(uploadButton.parentElement!, !writable || count >= TICKET_LIMITS.images);
  }

  /** Each picture that fails says so in its own place. The addresses of the former pictures are released. */
  function renderTicketAttachments(ticket: Ticket | null): void {
    // Renewed even for null, so closing the dialog releases the addresses too.
    const signal = pictures.renew();
    elements.membershipTicketAttachments.replaceChildren();
    if (!ticket) return;
    for (const [index, { id: attachmentId }] of ticket.attachments.entries()) {
      const place = elements.membershipTicketAttachments.appendChild(shellElement('figure', 'tf-message'));
      void runPanelAction({ mark: markLifetime(signal), line: place, failureText: '图片读取失败。' }, async (fresh) => {
        const image = await fresh(host.getMembershipTicketAttachment({ ticketId: ticket.id, attachmentId }));
        const src = URL.createObjectURL(new Blob([image.bytes.slice()], { type: image.mediaType }));
        whenEnded(signal, () => URL.revokeObjectURL(src));
        place.replaceChildren(setAttributes(shellElement('img'), { src, alt: `工单图片 ${index + 1}` }));
      });
    }
  }

  // Rejects when the ticket cannot be read, and then leaves the former drawing alone. The pictures
  // are not waited for, so the conversation can be used while they load.
  async function load(ticketId: string, fresh: Fresh): Promise<void> {
    const ticket = await fresh(host.getMembershipTicket(ticketId));
    draw(ticket);
    renderTicketAttachments(ticket);
  }

  /** Never rejects. */
  function openTicket(id: string): Promise<void> {
    dialog.open();
    return runPanelAction({ mark: dialog.mark(), line, failureText: '工单详情读取失败。' }, async (fresh) => {
      await load(id, fresh);
      // Filled in only after the load. If that fails, no ticket is shown, and closing the dialog
      // does not overwrite the draft.
      replyField.value = drafts.get(id) ?? '';
    });
  }

  /**
   * The list follows the change even when the dialog was closed meanwhile. `isDone` tells whether a ticket has the change,
   * because an earlier try, or this one, may have arrived although its answer was lost.
   */
  function change({ id }: Ticket, request: () => Promise<Ticket>, isDone: (ticket: Ticket) => boolean, texts: Texts) {
    const findChanged = async () => {
      const ticket = await host.getMembershipTicket(id);
      return isDone(ticket) ? ticket : undefined;
    };
    const send = async () => {
      // The ticket is looked up before the request as well, so a second try after a lost answer
      // finds the change and does not send it again. If that lookup fails, the request is not
      // made.
      const changed = await askOrFind(async () => (await findChanged()) ?? request(), findChanged);
      // Also in a dialog that was opened again meanwhile, or the reply would be sent twice.
      drafts.delete(id);
      // Another ticket may be on display by now, and what was typed for that one must stay.
      if (shown?.id === id) replyField.value = '';
      return changed;
    };
    // Two marks with different spans: this one outlasts the dialog and decides about the list,
    // while the dialog's mark decides about the drawing and the message.
    const account = markAccount(state.account);
    const reloadList = () => void (account.isCurrent() && loadTickets());
    const action = { mark: dialog.mark(), line, controls: replyControls, failureText: texts.failure };
    return runPanelAction(action, async (fresh) => {
      // The reload hangs on send itself and not on fresh, so it runs after success or failure and
      // whether or not the dialog is still open. Only the ticket is drawn again; its pictures
      // stay.
      draw(await fresh(send().finally(reloadList)));
      writeMessage(line, texts.done, 'success');
      elements.membershipTicketMessages.lastElementChild?.scrollIntoView({ block: 'nearest' });
    });
  }

  async function reply(ticket: Ticket): Promise<void> {
    const body = replyField.value.trim();
    const problem = bodyProblem(body);
    if (problem) return writeMessage(line, problem, 'warning');
    // Only messages beyond those on display count. With one message shown, the search starts at
    // index 1, so an older message with the same words is not taken for this reply.
    const isSent = ({ messages }: Ticket) =>
      messages.slice(ticket.messages.length).some((message) => message.author === 'member' && message.body === body);
    const request = () => host.replyMembershipTicket({ ticketId: ticket.id, body });
    await change(ticket, request, isSent, { done: '回复已发送。', failure: '工单回复失败。' });
  }

  async function closeTicket(ticket: Ticket): Promise<void> {
    // Closing the dialog ends this question, and asking again replaces a former one.
    if (await askConfirmation('关闭后不能再回复这个工单。确定关闭吗？', question.renew()))
      await change(ticket, () => host.closeMembershipTicket(ticket.id), isClosed, {
        done: '工单已关闭。',
        failure: '工单关闭失败。',
      });
  }

  async function addImages({ id, attachments }: Ticket): Promise<void> {
    if (!imageField.files?.length) return writeMessage(line, '请先选择要上传的图片。', 'warning');
    const account = markAccount(state.account);
    // The count of pictures already there is the base for finding one whose answer was lost: with
    // 1 attached, the second new picture is looked for at index 2.
    const upload = { host, account, attached: attachments.length, failureText: '请稍后重试' };
    const failureText = '图片已处理，但工单详情刷新失败。';
    await runPanelAction({ mark: dialog.mark(), line, controls: imageControls, failureText }, async (fresh) => {
      // chosenImages throws inside the action, so too many pictures are reported on the dialog's
      // line before anything is sent.
      const failure = await fresh(uploadTicketImages(id, chosenImages(imageField, attachments.length), upload));
      // Cleared even when a picture failed, because those before it have arrived and would be
      // uploaded twice.
      clearChosenImages(imageField);
      try {
        await load(id, fresh);
      } catch (error) {
        // A failed upload is the news; without one, the seller must learn that the pictures did arrive.
        if (!failure) throw new Error(failureText, { cause: error });
      }
      // Thrown only after the reload, so the pictures that did arrive are already on display
      // beside the failure.
      if (failure) throw new Error(failure);
      writeMessage(line, '图片已上传。', 'success');
    });
  }

  return {
    openTicket,
    close: dialog.close,
    listeners: [
      ...dialog.listeners,
      on(elements.membershipTicketReplyForm, 'submit', () => shown && reply(shown)),
      on(elements.membershipTicketClose, 'click', () => shown && closeTicket(shown)),
      on(imageField, 'change', () => showChosenImages(imageField)),
      on(uploadButton, 'click', () => shown && addImages(shown)),
    ],
  };
}

/**
 * Any author other than the member is labelled as support, while the attribute keeps the author as
 * the service gave it.
 */
function messageBlock({ author, body, at }: Ticket['messages'][number]): HTMLElement {
  const heading = shellTextElement('small', `${author === 'member' ? '我' : '客服'} · ${minuteText(at)}`, 'tf-muted');
  const block = shellElement('article', 'ticket-message', heading, shellTextElement('p', body));
  return setAttributes(block, { 'data-author': author });
}
