// Lets a part of the window call one that is created after it.

type Call = (...values: never[]) => unknown;
type CallsOf<Part> = { readonly [Name in keyof Part as Part[Name] extends Call ? Name : never]: Part[Name] };

/** Has the functions of the part. Each looks the part up only when it is called, so it may be taken before that. */
export function later<Part extends object>(part: () => Part): CallsOf<Part> {
  return new Proxy({} as CallsOf<Part>, {
    get:
      (_target, member) =>
      (...values: never[]) =>
        (part()[member as keyof Part] as Call)(...values),
    ownKeys() {
      // The compiler would allow a spread, and it would copy nothing.
      throw new Error('A part that is created later cannot be spread');
    },
  });
}
