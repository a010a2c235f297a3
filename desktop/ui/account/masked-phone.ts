// A member's phone number as the window shows it: sellers share their screen.

export const maskedPhone = (phone: string) => phone.replace(/\d{4}(?=[\s-]?\d{4}$)/, '****');
