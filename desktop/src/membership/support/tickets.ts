// The member's support tickets and their pictures.
import { MAX_MEMBERSHIP_TICKET_ATTACHMENT_BYTES } from '../../shared/bridge/bridge-checks.ts';
import {
  IMAGE_TYPES,
  TICKET_CATEGORIES,
  type ImageType,
  type Ticket,
  type TicketAttachment,
  type TicketImage,
  type TicketRequest,
} from '../../shared/membership/membership-types.ts';
import { TICKET_LIMITS } from '../../shared/membership/ticket-limits.ts';
import { identifier, list, oneOf, optional, record, text, time, trimmed, where } from '../../shared/readers.ts';
import { ifAny, knownWord, orCount, pathSegment, read, readableRows, reply, serviceId } from '../readers.ts';
import type { Ask } from '../service/http.ts';

/** The first twelve bytes of each image type, in hexadecimal. */
const SIGNATURES: Record<ImageType, RegExp> = {
  'image/jpeg': /^ffd8ff/,
  'image/png': /^89504e470d0a1a0a/,
  'image/webp': /^52494646.{8}57454250/,
};

const mediaType = oneOf(IMAGE_TYPES);
/**
 * New tickets and replies share this reader, so the same limits hold for both.
 */
const messageBody = trimmed(text(TICKET_LIMITS.maxBody, TICKET_LIMITS.minBody));

/**
 * Checks pictures in both directions, uploads as well as downloads. The first twelve bytes become
 * 24 hexadecimal digits, just enough for WebP, whose second mark fills bytes nine to twelve.
 * Anything that is not a `Uint8Array` turns into an empty one, which matches no signature and is
 * refused.
 */
const image = where(
  record<TicketImage>({ mediaType, bytes: (value) => (value instanceof Uint8Array ? value : new Uint8Array()) }),
  ({ mediaType: claimed, bytes }) =>
    bytes.length <= MAX_MEMBERSHIP_TICKET_ATTACHMENT_BYTES &&
    SIGNATURES[claimed].test(Buffer.from(bytes.subarray(0, 12)).toString('hex')),
);

const ticketRequest = record<TicketRequest>({
  category: oneOf(TICKET_CATEGORIES),
  body: messageBody,
  // An empty string becomes null and so counts as no order, instead of being refused as a
  // malformed identifier.
  relatedOrderId: (value) => optional(identifier, undefined)(value || null),
});

/**
 * Only the id is required here. Type and content are checked by `image` when the picture is
 * downloaded.
 */
const attachment = reply<TicketAttachment>({ id: serviceId });
/** There is none when the staff have only sent a picture. */
const sentBody = optional(text(Infinity, 0), '');

/** Our limits are for the member. The staff may write more, and a list that is refused bars the next ticket as well. */
export const ticket = reply<Ticket>({
  id: serviceId,
  ticketNo: orCount(text(40)),
  category: knownWord(TICKET_CATEGORIES, 'OTHER'),
  status: text(40),
  createdAt: ifAny(time),
  messages: optional(
    list(reply({ author: knownWord(['member', 'support'], 'support'), body: sentBody, at: time }), 500),
    [],
  ),
  attachments: optional(list(attachment, 100), []),
});

/**
 * The id comes in unchecked and becomes part of the path, so one that cannot be a path segment
 * fails with `TICKET_NOT_FOUND` before a request is made.
 */
const pathOf = (ticketId: unknown) => `tickets/${read(pathSegment, ticketId, 'TICKET_NOT_FOUND')}`;

/**
 * The methods are `async` even where they await nothing: `read` and `pathOf` throw at once, and
 * callers get that as a rejected promise.
 */
export function createTickets(ask: Ask) {
  return {
    listTickets: async () => (await ask('GET tickets', reply({ tickets: readableRows(ticket, 100) }))).tickets,

    createTicket: async (input: unknown) => ask('POST tickets', ticket, { body: read(ticketRequest, input) }),

    getTicket: async (ticketId: unknown) => ask(`GET ${pathOf(ticketId)}`, ticket),

    replyTicket: async (ticketId: unknown, body: unknown) =>
      ask(`POST ${pathOf(ticketId)}/messages`, ticket, { body: { body: read(messageBody, body) } }),

    closeTicket: async (ticketId: unknown) => ask(`POST ${pathOf(ticketId)}/close`, ticket),

    // Answers with the new attachment alone, unlike replying and closing, which return the whole
    // ticket.
    uploadTicketAttachment: async (ticketId: unknown, input: unknown) =>
      ask(`POST ${pathOf(ticketId)}/attachments`, attachment, {
        upload: read(image, input, 'TICKET_ATTACHMENT_INVALID'),
      }),

    async getTicketAttachment(ticketId: unknown, attachmentId: unknown) {
      // Both ids are read together, so a bad ticket id is also reported as a missing attachment.
      // The ids `a` and `b` give `tickets/a/attachments/b`.
      const ids = read(list(pathSegment, 2), [ticketId, attachmentId], 'TICKET_ATTACHMENT_NOT_FOUND');
      return ask(`GET tickets/${ids.join('/attachments/')}`, image, { download: true });
    },
  };
}
