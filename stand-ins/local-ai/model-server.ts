// Plays the model server. It understands nothing: its products are made by rule from lines such as "品名：保温杯".
import { createServer, type IncomingMessage } from 'node:http';
import { json } from 'node:stream/consumers';
import type { SourceBlock } from '../../desktop/src/product-knowledge/local-ai/extraction/source-blocks.ts';
import { begin, programStarts, type LocalAiScript } from './script.ts';

/**
 * Labels with a field of their own; a line with another label becomes an attribute.
 */
const FIELDS: Readonly<Record<string, string>> = {
  货号: 'sku',
  分类: 'category',
  价格: 'priceText',
  库存: 'inventoryText',
};
/**
 * Spread into each new product, so a field that no line mentions is an empty string and not
 * absent. No label leads to `summary`, which stays empty.
 */
const EMPTY_FIELDS = { sku: '', category: '', summary: '', priceText: '', inventoryText: '' };

interface RequestBody {
  readonly messages: readonly { readonly content: string }[];
  readonly content: string;
}

/**
 * Takes the word after the name, as in `--port 8080`. The name has to be there: otherwise
 * `indexOf` gives -1 and the result is `argv[0]`.
 */
const argument = (name: string) => process.argv[process.argv.indexOf(name) + 1];

/**
 * Each 品名 line opens a product and the lines after it fill that one. "品名：保温杯", "价格：59元", "颜色：红"
 * give one product with `priceText` "59元" and one attribute. Lines before the first 品名 are
 * dropped, and a repeated field keeps its last value.
 */
function productsIn({ id, text }: SourceBlock) {
  const sourceIds = [id];
  const products: { name: string; attributes: object[]; sourceIds: string[] }[] = [];
  // A label is two to six Han characters at the very start of a line, with either colon. Spaces
  // around the value are left out, and a label without a value does not match.
  for (const [, label = '', value = ''] of text.matchAll(/^(\p{Script=Han}{2,6})[：:] *(\S.*?) *$/gmu)) {
    const product = products.at(-1);
    const field = FIELDS[label];
    if (label === '品名') products.push({ name: value, ...EMPTY_FIELDS, attributes: [], sourceIds });
    else if (product && field) Object.assign(product, { [field]: value });
    else product?.attributes.push({ label, value, sourceIds });
  }
  return products;
}

/**
 * Without `promptTokens`, a prompt counts one token for each UTF-16 unit, so a test can set any
 * prompt size without writing a long text.
 */
const routes: Readonly<Record<string, (body: RequestBody, script: LocalAiScript) => object>> = {
  '/apply-template': ({ messages }) => ({ prompt: messages.map(({ content }) => content).join('\n') }),
  '/tokenize': ({ content }, { promptTokens = content.length }) => ({ tokens: Array(promptTokens).fill(1) }),
  '/v1/chat/completions': ({ messages }, { fault, choice }) => {
    if (fault === 'flood') return { padding: '.'.repeat(2_000_000) };
    // The second message must be JSON with a `sources` list; products keep the order of the
    // sources.
    const products = JSON.parse(messages[1]!.content).sources.flatMap(productsIn);
    const message = { role: 'assistant', content: JSON.stringify({ products }) };
    // `choice` comes last and wins: `{ finish_reason: 'length' }` replaces 'stop' and leaves the
    // message alone.
    return { choices: [{ finish_reason: 'stop', message, ...choice }] };
  },
};

export function run(runtimeDir: string): void {
  const script = begin(runtimeDir);
  // `begin` has already noted this start, so a count of 1 means the first one. A second start in
  // the same folder finds the port free.
  if (script.fault === 'exit' || (script.isPortTaken && programStarts(runtimeDir).length === 1)) process.exit(1);
  let probes = 0;

  async function answer(request: IncomingMessage): Promise<[status: number, body: object]> {
    // Holds for the health probe too.
    if (request.headers.authorization !== `Bearer ${process.env.LLAMA_API_KEY}`) return [401, {}];
    if (request.url === '/health') {
      // The first probe is refused even in a sound run, so a caller has to ask again. Under
      // 'silence' the model never finishes loading.
      probes++;
      return probes === 1 || script.fault === 'silence' ? [503, { error: 'Loading model' }] : [200, { status: 'ok' }];
    }
    const route = request.method === 'POST' && routes[request.url ?? ''];
    return route ? [200, route((await json(request)) as RequestBody, script)] : [404, {}];
  }

  createServer((request, response) => {
    void answer(request).then(([status, body]) => response.writeHead(status).end(JSON.stringify(body)));
  }).listen(Number(argument('--port')), argument('--host'));
}
