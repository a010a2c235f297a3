// The linter's rule on what may import what. docs/architecture.md describes the same rule.
import { dirname, relative, resolve } from 'node:path';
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

interface Layer {
  readonly folder: string;
  /** Besides its own folder. */
  readonly mayImport: readonly string[];
  readonly runsInPages?: true;
}

/**
 * The first row whose folder contains the file applies. Scripts, stand-ins and tests have no row and may import
 * anything.
 */
const layers: readonly Layer[] = [
  { folder: shared, mayImport: [], runsInPages: true },
  { folder: base, mayImport: [shared] },
  { folder: platform, mayImport: [shared, base] },
  ...features.map((folder) => ({ folder, mayImport: [shared, base, platformTypes] })),
  { folder: 'desktop/src/host/', mayImport: [shared, base, platformTypes, ...features] },
  { folder: 'desktop/src/', mayImport: ['package.json'] },
  { folder: 'desktop/ui/audio/', mayImport: [shared], runsInPages: true },
  { folder: 'desktop/ui/', mayImport: [shared], runsInPages: true },
];

const isTestCode = (path: string) => path.endsWith('.test.ts') || path.includes('/testing/');
const fromRoot = (path: string) => relative(repositoryRoot, path).replaceAll('\\', '/');

/** Why `file` (relative to the repository) may not import `source`, or null when it may. */
export function importRefusal(file: string, source: string): string | null {
  const layer = layers.find(({ folder }) => file.startsWith(folder));
  if (!layer || isTestCode(file)) return null;
  if (!source.startsWith('.')) {
    if (layer.runsInPages) return `${layer.folder} runs in pages and imports no package.`;
    if (source === 'electron' && !file.startsWith(`${platform}electron/`)) return 'Only its adapter knows Electron.';
    return null;
  }
  const target = fromRoot(resolve(repositoryRoot, dirname(file), source));
  if (isTestCode(target)) return 'The application imports no test code.';
  const allowed = [layer.folder, ...layer.mayImport];
  return allowed.some((prefix) => target.startsWith(prefix)) ? null : `Allowed here: ${allowed.join(', ')}.`;
}

interface ImportNode {
  readonly source?: { readonly value?: unknown } | null;
}
interface RuleContext {
  readonly filename: string;
  report(problem: { node: ImportNode; message: string }): void;
}

function create(context: RuleContext) {
  const check = (node: ImportNode) => {
    const source = node.source?.value;
    const message = typeof source === 'string' && importRefusal(fromRoot(context.filename), source);
    if (message) context.report({ node, message });
  };
  return {
    ImportDeclaration: check,
    ImportExpression: check,
    ExportAllDeclaration: check,
    ExportNamedDeclaration: check,
  };
}

export default { meta: { name: 'layers' }, rules: { imports: { create } } };
