// The two message channels between the host and a page's preload script; the kind travels as the first value.

export const REQUEST_CHANNEL = 'host-request';
export const EVENT_CHANNEL = 'host-event';
