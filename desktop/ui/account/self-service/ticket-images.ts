// Uploads the pictures of a ticket, one after the other.
import { MAX_MEMBERSHIP_TICKET_ATTACHMENT_BYTES } from '../../../src/shared/bridge/bridge-checks.ts';
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import type { Mark } from '../../../src/shared/generation.ts';
import { ERROR_MESSAGES } from '../../../src/shared/membership/membership-errors.ts';
import { IMAGE_TYPES } from '../../../src/shared/membership/membership-types.ts';
import { TICKET_LIMITS } from '../../../src/shared/membership/ticket-limits.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { setAttributes } from '../../dom/update.ts';
import { errorText } from '../../messages/user-message.ts';
import { askOrFind } from '../ask-or-find.ts';

/** Throws before anything is sent when the ticket has no room for all of them. */
export function chosenImages(input: HTMLInputElement, attachedAlready = 0): File[] {
  const files = Array.from(input.files ?? []);
  if (attachedAlready + files.length > TICKET_LIMITS.images) throw new Error(ERROR_MESSAGES.TICKET_ATTACHMENT_LIMIT);
  return files;
}

/** The field's wrapper shows the names: the browser's own words would be in the browser's language. */
export function showChosenImages(input: HTMLInputElement): void {
  const names = Array.from(input.files ?? [], ({ name }) => name).join('、');
  setAttributes(input.parentElement!, { 'data-chosen': names || null });
}

export function clearChosenImages(input: HTMLInputElement): void {
  input.value = '';
  showChosenImages(input);
}

interface Upload {
  readonly host: Pick<HostBridge, 'uploadMembershipTicketAttachment' | 'getMembershipTicket'>;
  /** Nothing more is sent once it is stale. */
  readonly account: Mark;
  /** How many pictures the ticket has already. */
  readonly attached: number;
  readonly failureText: string;
}

/** The first failure ends it. Returns the text that tells of that failure, or null. */
export async function uploadTicketImages(ticketId: string, files: readonly File[], upload: Upload) {
  for (const [uploaded, file] of files.entries()) {
    try {
      const mediaType = file.type;
      if (!isOneOf(mediaType, IMAGE_TYPES) || file.size === 0 || file.size > MAX_MEMBERSHIP_TICKET_ATTACHMENT_BYTES)
        throw new Error(ERROR_MESSAGES.TICKET_ATTACHMENT_INVALID);
      const bytes = new Uint8Array(await file.arrayBuffer());
      if (!upload.account.isCurrent()) throw new Error(ERROR_MESSAGES.MEMBERSHIP_REQUEST_STALE);
      const { host, attached } = upload;
      await askOrFind(
        () => host.uploadMembershipTicketAttachment({ ticketId, mediaType, bytes }),
        async () => (await host.getMembershipTicket(ticketId)).attachments[attached + uploaded],
      );
    } catch (error) {
      // The user-message lookup keeps exactly this prefix.
      return `已上传 ${uploaded}/${files.length} 张图片，其余图片失败：${errorText(error, upload.failureText)}`;
    }
  }
  return null;
}
