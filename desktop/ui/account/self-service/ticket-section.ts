// The member's support tickets: the form for a new one, and the list.
import { Generation } from '../../../src/shared/generation.ts';
import { TICKET_CATEGORIES, type Ticket, type TicketRequest } from '../../../src/shared/membership/membership-types.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { whileBusy } from '../../dom/busy.ts';
import { shellButton } from '../../dom/controls.ts';
import { createKeyedList, type Row } from '../../dom/keyed-list.ts';
import { on } from '../../dom/listeners.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setText } from '../../dom/update.ts';
import { writeMessage } from '../../state/message-line.ts';
import type { AccountPorts } from '../account-panel-types.ts';
import { askOrFind } from '../ask-or-find.ts';
import { minuteText } from '../date-text.ts';
import { markAccount, runPanelAction } from '../panel-action.ts';
import { createTicketDialog } from './ticket-dialog.ts';
import { chosenImages, clearChosenImages, showChosenImages, uploadTicketImages } from './ticket-images.ts';
import { bodyProblem, CATEGORY_LABELS, isClosed, ticketStatusLabel, ticketSummary } from './ticket-view.ts';

/**
 * Wires the ticket form, the list and the ticket dialog to the host, and returns the listeners
 * together with a reset. Submitting sends the ticket, then its images, then reloads the list;
 * opening the section or pressing refresh only reloads. Two message lines are kept apart: `line`
 * tells the outcome of a submission, `summary` the state of the list.
 */
export function createTicketSection(ports: Pick<AccountPorts, 'host' | 'elements' | 'state'>) {
  const { host, elements, state } = ports;
  const { membershipTicketDetails: details, membershipTicketMessage: line } = elements;
  const { membershipTicketSummary: summary, membershipTicketRefresh: refresh } = elements;
  const { membershipTicketBody: bodyField, membershipTicketImages: imageField } = elements;
  // Each load and each reset advances this, so a load that is still running then holds an outdated
  // mark.
  const loads = new Generation();
  /** A ticket whose answer has not come. `known` are the ids of those before it. */
  let attempt: { readonly body: string; readonly known: readonly string[] } | null = null;
  const dialog = createTicketDialog({ ...ports, loadTickets });
  const list = createKeyedList<Ticket>(elements.membershipTicketList, {
    keyOf: ({ id }) => id,
    // The row keeps this click handler for its lifetime. That works because the ticket id is also
    // the list key.
    createRow: (ticket) => ticketRow(ticket, () => void dialog.openTicket(ticket.id)),
  });

  /**
   * A ticket has no request id. So the list shows whether an earlier try with this text has arrived, before it is sent
   * again, and after a failure.
   */
  async function sendTicket(request: TicketRequest): Promise<Ticket> {
    // Asked before anything is sent. If this fails, no ticket is created and an earlier attempt
    // stays as it was.
    const listed = await host.listMembershipTickets();
    // The same text keeps the ids of the first try. Say tickets 1 and 2 were known and ticket 3
    // arrived without its answer: the next try lists 1, 2 and 3, still knows only 1 and 2, and so
    // finds 3 instead of creating a fourth. Another text starts over with the current ids.
    if (attempt?.body !== request.body) attempt = { body: request.body, known: listed.map(({ id }) => id) };
    const { known } = attempt;
    // Only the first message is compared, not the category or the order. An older ticket with the
    // same text does not match, because its id is among the known ones.
    const findIn = (tickets: readonly Ticket[]) =>
      tickets.find(({ id, messages }) => !known.includes(id) && messages[0]?.body === request.body);
    // The first function creates a ticket only if the list fetched above has no match; the second
    // looks into a newly fetched list.
    const sent = await askOrFind(
      async () => findIn(listed) ?? host.createMembershipTicket(request),
      async () => findIn(await host.listMembershipTickets()),
    );
    // Not reached when the try failed, so that the next one can still find its ticket. Once
    // cleared, the same text may be sent again as a new ticket.
    attempt = null;
    return sent;
  }

  /** A failure goes into the summary, so that it cannot replace the outcome of a submission. */
  function loadTickets(): Promise<void> {
    return runPanelAction({ mark: loads.advance(), line: summary, failureText: '工单读取失败。' }, async (fresh) => {
      const tickets = await fresh(host.listMembershipTickets());
      list.draw(tickets);
      writeMessage(summary, ticketSummary(tickets));
    });
  }

  async function createTicketFromForm(): Promise<void> {
    const body = bodyField.value.trim();
    const problem = bodyProblem(body);
    // A text of the wrong length stops here, before any request, and the form keeps it.
    if (problem) return writeMessage(line, problem, 'warning');
    const chosen = elements.membershipTicketCategory.value;
    // A select value outside the known categories is sent as OTHER.
    const category = isOneOf(chosen, TICKET_CATEGORIES) ? chosen : 'OTHER';
    const relatedOrderId = elements.membershipTicketOrder.value;
    // Taken once before the first request and used for the upload too, so that both steps belong
    // to the same account.
    const mark = markAccount(state.account);
    const controls = [elements.membershipTicketCreate, bodyField, imageField];
    await runPanelAction({ mark, line, controls, failureText: '工单提交失败。' }, async (fresh) => {
      // Read before the form is reset, because the reset listener below clears the chosen images.
      const files = chosenImages(imageField);
      // An empty order value adds no `relatedOrderId` key at all.
      const request = { category, body, ...(relatedOrderId && { relatedOrderId }) };
      const { id, ticketNo } = await fresh(sendTicket(request));
      // Only after the ticket is known to exist; a failed submission leaves text and images in the
      // form for another try.
      elements.membershipTicketForm.reset();
      // Over a slow line this takes minutes, in which an empty form would look as if the text were lost.
      if (files.length > 0) writeMessage(line, `工单 ${ticketNo} 已提交，正在上传图片…`);
      const upload = { host, account: mark, attached: 0, failureText: '请打开工单后重试' };
      // An upload problem comes back as text instead of an exception, because the ticket itself
      // was submitted and the message must say both.
      const failure = await fresh(uploadTicketImages(id, files, upload));
      if (failure) writeMessage(line, `工单已提交；${failure}`, 'error');
      else writeMessage(line, `工单 ${ticketNo} 已提交，客服的回复会显示在工单里。`, 'success');
      await loadTickets();
    });
  }

  return {
    reset(): void {
      // Must accompany the emptied list, or a load still under way could count as current and fill
      // it again.
      loads.advance();
      attempt = null;
      dialog.close();
      details.open = false;
      elements.membershipTicketForm.reset();
      list.draw([]);
      writeMessage(summary, '');
      writeMessage(line, '');
    },
    listeners: [
      ...dialog.listeners,
      on(details, 'toggle', () => details.open && loadTickets()),
      on(refresh, 'click', () => whileBusy(refresh, loadTickets)),
      on(imageField, 'change', () => showChosenImages(imageField)),
      on(elements.membershipTicketForm, 'reset', () => clearChosenImages(imageField)),
      on(elements.membershipTicketForm, 'submit', createTicketFromForm),
    ],
  };
}

function ticketRow({ ticketNo, category, createdAt, messages }: Ticket, open: () => void): Row<Ticket> {
  const status = shellElement('span', 'tf-tag');
  // A missing `createdAt` gives an empty fact, which the filter below drops along with its
  // separator.
  const facts = [ticketNo, CATEGORY_LABELS[category], createdAt && minuteText(createdAt)];
  const main = shellElement(
    'div',
    'membership-record-main',
    shellTextElement('small', messages[0]?.body ?? CATEGORY_LABELS[category], 'ticket-subject tf-ellipsis'),
    shellTextElement('small', facts.filter(Boolean).join(' · ')),
  );
  const button = setAttributes(shellButton('查看', open, 'text'), { 'aria-label': `查看工单 ${ticketNo}` });
  return {
    element: shellElement('div', 'ticket-row', main, status, button),
    // Only the status is redrawn. Number, category, date and first message are written once, when
    // the row is created.
    update: (ticket) => setText(setAttributes(status, { 'data-open': !isClosed(ticket) }), ticketStatusLabel(ticket)),
  };
}
