// The forms that the membership service takes for a verification. The page checks them first, to name the field.

export const VERIFICATION_TARGETS = { SMS: /^1\d{10}$/, EMAIL: /^(?=.{3,254}$)[^\s@]+@[^\s@]+\.[^\s@]+$/ };
export const VERIFICATION_CODE_FORM = /^\d{4,10}$/;
