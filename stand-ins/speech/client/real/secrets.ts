// Takes secrets out of what a service has said.

/** A shorter part of a key opens nothing, and would also match harmless text. */
const SHORTEST_PART = 8;

/** One character: as a URL writes it, as JSON does, or plain. Either may have been done twice. */
const CHARACTER = /%(?:25)*([\da-f]{2})|\\+u00([\da-f]{2})|\\*([^])/gi;

/** In Base64, a text reads in one of three ways, depending on how much stands before it. */
const formsOf = (secret: string) => [
  secret,
  ...['', '.', '..'].map((before) => Buffer.from(before + secret).toString('base64')),
];

function withoutPartsOf(text: string, secret: string): string {
  const written = [...text.matchAll(CHARACTER)];
  const read = written.map(([, url, json, plain]) => plain ?? String.fromCharCode(parseInt(url ?? json!, 16))).join('');
  let rest = '';
  let at = 0;
  while (at < read.length) {
    let end = at;
    while (end < read.length && secret.includes(read.slice(at, end + 1))) end++;
    const isPart = end - at >= SHORTEST_PART;
    rest += isPart ? '[REDACTED]' : written[at]![0];
    at = isPart ? end : at + 1;
  }
  return rest;
}

/** Also finds parts, because a service cuts a long reason, or shows only one end of the key. */
export function createConcealer(secrets: readonly (string | undefined)[]): (text: string) => string {
  const forms = secrets.flatMap((secret) => (secret ? formsOf(secret) : []));
  return (text) => forms.reduce(withoutPartsOf, text);
}
