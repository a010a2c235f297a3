// A member's phone number as the window shows it: sellers share their screen.

export const maskedPhone = (phone: string) => phone.replace(/\d(?=(?:\D?\d){4,7}$)/g, '*');
