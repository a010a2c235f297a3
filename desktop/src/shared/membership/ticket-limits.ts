// What the membership service takes in a support ticket: the length of one message, and the number of pictures.

export const TICKET_LIMITS = { minBody: 10, maxBody: 2000, images: 3 } as const;
