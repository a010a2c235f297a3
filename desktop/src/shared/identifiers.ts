// Making and recognising ids.

const UUID_V4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

export function isUuidV4(value: unknown): value is string {
  return typeof value === 'string' && UUID_V4.test(value);
}

/** The `event_id` of an event on the gateway's sockets. */
export function newEventId(): string {
  return `event_${compactUuid()}`;
}

/** A UUID, by default a new one, as 32 lower-case hex digits. */
export function compactUuid(uuid: string = crypto.randomUUID()): string {
  return uuid.replaceAll('-', '').toLowerCase();
}

/** The form of a provider's model, voice, resource and trace ids: safe in a header, an address and a log. */
export function isProviderIdentifier(text: string): boolean {
  return /^[\w.:-]{1,160}$/.test(text);
}

/**
 * The id becomes one part of a host's name. With another address in its place, that name would lead nowhere, and an API key would
 * be stored in the clear. Digits alone are the number of the account or of the key.
 */
export function isWorkspaceId(text: string): boolean {
  return /^(?!sk-|\d+$)[\w-]+$/i.test(text);
}
