// The linter's rules on what may import what, and on the names that pages may not use. docs/architecture.md describes the same rule.
import { dirname, relative, resolve } from 'node:path';
import { recordOf } from '../src/shared/values.ts';
import { repositoryRoot } from './repository.ts';

const shared = 'desktop/src/shared/';
const base = 'desktop/src/base/';
const platform = 'desktop/src/platform/';
const platformTypes = `${platform}platform.ts`;
const features = [
  'providers',
  'session-control',
  'membership',
  'memory',
  'product-knowledge',
  'business',
  'public-chat',
  'qa',
].map((feature) => `desktop/src/${feature}/`);
const ui = 'desktop/ui/';
const bridges = `${ui}bridges/`;
/** From the lowest to the highest: each may import those before it. */
const pageFolders = [
  'dom',
  'messages',
  'state',
  'audio',
  'session',
  'account',
  'workbench',
  'session/control',
  'shell',
].map((folder) => `${ui}${folder}/`);

interface Layer {
  readonly folder: string;
  /** Besides its own folder. */
  readonly mayImport: readonly string[];
  /** Also where they lie in a folder that may be imported. */
  readonly above?: readonly string[];
  readonly runsInPages?: true;
}

/**
 * The first row whose folder contains the file applies. Scripts and tests have no row and may import
 * anything.
 */
const layers: readonly Layer[] = [
  { folder: shared, mayImport: [], runsInPages: true },
  { folder: base, mayImport: [shared] },
  { folder: platform, mayImport: [shared, base] },
  ...features.map((folder) => ({ folder, mayImport: [shared, base, platformTypes] })),
  { folder: 'desktop/src/host/', mayImport: [shared, base, platformTypes, ...features] },
  { folder: 'desktop/src/', mayImport: ['package.json'] },
  {
    folder: 'stand-ins/',
    mayImport: [
      'desktop/src/',
      // How the page opens a translation, what it makes of the answers, and when it expects them.
      `${ui}session/provider-events/`,
      `${ui}session/hearing/assumptions.ts`,
      'desktop/scripts/packaging/node-program.ts',
      'tests/fixtures/',
    ],
  },
  // From the highest down, so that `session/control/` comes before `session/`.
  ...pageFolders
    .map((folder, rank): Layer => ({
      folder,
      mayImport: [shared, ...pageFolders.slice(0, rank)],
      above: pageFolders.slice(rank + 1),
      runsInPages: true,
    }))
    .toReversed(),
  { folder: `${ui}caption/`, mayImport: [shared, `${ui}dom/`], runsInPages: true },
  { folder: `${ui}release/`, mayImport: [shared, `${ui}audio/`], runsInPages: true },
  { folder: bridges, mayImport: [shared], runsInPages: true },
  { folder: ui, mayImport: [shared], runsInPages: true },
];

/** The packages that only one place may name, each with the start of that place's path. */
const packageOwners: Readonly<Record<string, readonly string[]>> = {
  electron: [`${platform}electron/`],
  // They decode hostile files, so only the reader's process may load them.
  ...recordOf(
    ['sharp', '@napi-rs/canvas', '@e965/xlsx', 'word-extractor', 'yauzl', 'pdfjs-dist/legacy/build/pdf.mjs'],
    () => ['desktop/src/product-knowledge/documents/parsing/'],
  ),
  // Imported anywhere else, it would be loaded at every start.
  '@huggingface/tokenizers': ['desktop/src/memory/live-context/tokenizer-library.'],
  // The one package in a page: it has no dependencies, and only computes.
  uqr: [`${ui}account/payment/order/payment-code.ts`],
  // The instance lock stores nothing: it only borrows SQLite's file locks.
  'node:sqlite': [`${base}sqlite.ts`, `${base}sqlite-rescue.ts`, `${platform}chromium/instance-lock.ts`],
};

/** Each of these turns text into markup. */
const markupSinks = new Set([
  'innerHTML',
  'outerHTML',
  'insertAdjacentHTML',
  'setHTMLUnsafe',
  'parseHTMLUnsafe',
  'createContextualFragment',
  'DOMParser',
  'srcdoc',
  'document.write',
  'document.writeln',
]);

const isTestCode = (path: string) => path.endsWith('.test.ts') || path.includes('/testing/');
const isPageEntry = (path: string) => `${dirname(path)}/` === ui || path.startsWith(`${ui}startup/`);
const fromRoot = (path: string) => relative(repositoryRoot, path).replaceAll('\\', '/');

/** Why `file` (relative to the repository) may not import `source`, or null when it may. */
export function importRefusal(file: string, source: string): string | null {
  const layer = layers.find(({ folder }) => file.startsWith(folder));
  if (!layer || isTestCode(file)) return null;
  if (layer.folder === ui && !isPageEntry(file)) return 'This page folder has no place among the layers yet.';
  if (!source.startsWith('.')) {
    const owners = packageOwners[source];
    if (layer.runsInPages && !owners?.some((owner) => owner.startsWith(ui)))
      return `${layer.folder} runs in pages and imports no package.`;
    return !owners || owners.some((owner) => file.startsWith(owner)) ? null : `Only for ${owners.join(', ')}.`;
  }
  const target = fromRoot(resolve(repositoryRoot, dirname(file), source));
  if (isTestCode(target)) return 'The application imports no test code.';
  const contains = (prefix: string) => target.startsWith(prefix);
  const higher = layer.above?.find(contains);
  if (higher) return `${higher} lies above ${layer.folder}.`;
  const allowed = [layer.folder, ...layer.mayImport];
  return allowed.some(contains) ? null : `Allowed here: ${allowed.join(', ')}.`;
}

/** Why `file` may not use `name` (of a variable or a property, or as a text), or null when it may. */
export function nameRefusal(file: string, name: string): string | null {
  if (!file.startsWith(ui) || isTestCode(file)) return null;
  if (markupSinks.has(name)) return 'Outside text is only ever text: build elements and set `textContent`.';
  if (name === 'morvikHost' && !isPageEntry(file) && !file.startsWith(bridges))
    return "Only a page's entry names the bridge: take the members that you use as arguments.";
  return null;
}

/** The few fields of the linter's syntax tree that these rules read. */
interface SyntaxNode {
  readonly name?: string;
  readonly value?: unknown;
  readonly source?: SyntaxNode | null;
  readonly object?: SyntaxNode;
  readonly property?: SyntaxNode;
  readonly specifiers?: readonly SyntaxNode[];
}

interface RuleContext {
  readonly filename: string;
  report(problem: { node: SyntaxNode; message: string }): void;
}

/** For each kind of node, why it is refused in a file, or null. */
type Refusals = Readonly<Record<string, (node: SyntaxNode, file: string) => string | null>>;

function rule(refusals: Refusals) {
  return {
    create(context: RuleContext) {
      const file = fromRoot(context.filename);
      return recordOf(Object.keys(refusals), (kind) => (node: SyntaxNode) => {
        const message = refusals[kind]!(node, file);
        if (message) context.report({ node, message });
      });
    },
  };
}

const refusedImport = ({ source }: SyntaxNode, file: string) =>
  typeof source?.value === 'string' ? importRefusal(file, source.value) : null;

const RE_EXPORT = 'A name is exported once, at its definition, and imported from there.';

export default {
  meta: { name: 'layers' },
  rules: {
    imports: rule({ ImportDeclaration: refusedImport, ImportExpression: refusedImport }),
    names: rule({
      Identifier: ({ name = '' }, file) => nameRefusal(file, name),
      Literal: ({ value }, file) => nameRefusal(file, String(value)),
      MemberExpression: ({ object, property }, file) => nameRefusal(file, `${object?.name}.${property?.name}`),
    }),
    'no-re-export': rule({
      ExportAllDeclaration: () => RE_EXPORT,
      ExportNamedDeclaration: ({ specifiers }) => (specifiers?.length ? RE_EXPORT : null),
    }),
  },
};
