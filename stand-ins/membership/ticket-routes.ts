// Support tickets, their pictures, and problem reports.
import { textOf } from '../../desktop/src/shared/values.ts';
import { isAcceptableReport } from './report-shape.ts';
import { isoTime, member, newId, refuse, type Call, type Routes } from './routes.ts';
import type { Account, Ticket } from './state.ts';

const MAX_OPEN_TICKETS = 3;
const MAX_ATTACHMENTS = 3;

/**
 * The filter makes a new array but keeps the same ticket objects, so a change made to a ticket
 * found through it is a change to the state.
 */
const ticketsOf = (account: Account, { state }: Call) =>
  state.tickets.filter(({ accountId }) => accountId === account.id);

/**
 * Only the account's own tickets are searched, so the id of another account's ticket gets the same
 * 404 as an id that does not exist.
 */
const ticketOf = (account: Account, call: Call) =>
  ticketsOf(account, call).find(({ view }) => view.id === call.ids[0]) ?? refuse('TICKET_NOT_FOUND', 404);

/**
 * Adding a message or an attachment comes through here. Reading and closing use `ticketOf`
 * instead, so a closed ticket stays readable and closing it again succeeds.
 */
function openTicketOf(account: Account, call: Call): Ticket {
  const ticket = ticketOf(account, call);
  return ticket.view.status === 'OPEN' ? ticket : refuse('TICKET_CLOSED', 409);
}

const messageOf = ({ body, now }: Call) => ({ author: 'member', body: textOf(body.body), at: isoTime(now) });

/**
 * Both a plain ticket and a problem report are stored by this. The number counts the tickets of
 * all accounts, so with none stored the first is T000001. Without body text the ticket starts with
 * no messages.
 */
function file(account: Account, call: Call, category: string, extra: Partial<Ticket> = {}): Ticket['view'] {
  const view: Ticket['view'] = {
    id: newId('ticket'),
    ticket_no: `T${String(call.state.tickets.length + 1).padStart(6, '0')}`,
    category,
    status: 'OPEN',
    created_at: isoTime(call.now),
    related_order_id: call.body.related_order_id ?? null,
    messages: call.body.body ? [messageOf(call)] : [],
    attachments: [],
  };
  // `extra` is spread last, so its fields would replace the ones before it, `images` included.
  call.state.tickets.push({ accountId: account.id, images: {}, view, ...extra });
  return view;
}

export const ticketRoutes: Routes = {
  'GET tickets': member((account, call) => ({ tickets: ticketsOf(account, call).map(({ view }) => view) })),
  'GET tickets/:id': member((account, call) => ticketOf(account, call).view),

  'POST tickets': member((account, call) => {
    // Closed tickets do not count: with two open a third is accepted, with three open the next is
    // refused until one is closed.
    const open = ticketsOf(account, call).filter(({ view }) => view.status === 'OPEN');
    if (open.length >= MAX_OPEN_TICKETS) refuse('TICKET_OPEN_LIMIT', 409);
    return file(account, call, textOf(call.body.category));
  }),

  'POST tickets/:id/messages': member((account, call) => {
    const { view } = openTicketOf(account, call);
    view.messages.push(messageOf(call));
    return view;
  }),

  'POST tickets/:id/close': member((account, call) =>
    Object.assign(ticketOf(account, call).view, { status: 'CLOSED' }),
  ),

  'POST tickets/:id/attachments': member((account, call) => {
    const { view, images } = openTicketOf(account, call);
    if (view.attachments.length >= MAX_ATTACHMENTS) refuse('TICKET_ATTACHMENT_LIMIT', 409);
    const attachment = {
      id: newId('image'),
      media_type: textOf(call.headers['content-type']),
      bytes: call.bytes.length,
    };
    // The content is kept beside the view, not in it, so ticket answers carry only the id, type
    // and size of a picture.
    images[attachment.id] = call.bytes.toString('base64');
    view.attachments.push(attachment);
    return attachment;
  }),

  'GET tickets/:id/attachments/:id': member((account, call) => {
    const { view, images } = ticketOf(account, call);
    // The second id of the path is the attachment's; the first has already chosen the ticket.
    const found = view.attachments.find(({ id }) => id === call.ids[1]) ?? refuse('TICKET_ATTACHMENT_NOT_FOUND', 404);
    return new Blob([Buffer.from(images[found.id]!, 'base64')], { type: found.media_type });
  }),

  'POST support-reports': member((account, call) => {
    const { report } = call.body;
    if (!isAcceptableReport(report)) refuse('SUPPORT_REPORT_INVALID');
    const clientRequestId = textOf(call.body.client_request_id);
    const known = ticketsOf(account, call).find((ticket) => ticket.clientRequestId === clientRequestId);
    // A report is filed without the check for open tickets, yet once filed it counts towards that
    // limit for `POST tickets`.
    if (!known) return file(account, call, 'SUPPORT_REPORT', { clientRequestId, report });
    // The comparison is of JSON text, so the same fields in another order count as a different
    // report and are refused.
    return JSON.stringify(known.report) === JSON.stringify(report)
      ? known.view
      : refuse('SUPPORT_REPORT_CONFLICT', 409);
  }),
};
