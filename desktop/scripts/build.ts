// Builds what the windows load into `desktop/build`: pages, bridge scripts and the icon in its sizes.
import { existsSync, globSync, mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import * as esbuild from 'esbuild';
import { temporaryPathFor } from '../src/base/replace-file.ts';
import { joinMarkup } from './join-markup.ts';
import { legalManifest } from './legal-manifest.ts';
import { inRepository, repositoryRoot } from './repository.ts';

const ICON_SIZES = [16, 32, 48, 256];

const sources = (pattern: string) =>
  globSync(pattern, { cwd: inRepository('desktop'), exclude: ['**/*.test.ts', '**/*.d.ts'] }).map((file) =>
    inRepository('desktop', file),
  );

/** Tests build in parallel while other tests load these files, so a file is replaced atomically or not at all. */
function publish(path: string, content: Uint8Array): void {
  if (existsSync(path) && readFileSync(path).equals(content)) return;
  const temporary = temporaryPathFor(path);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(temporary, content);
  renameSync(temporary, path);
}

const PACKAGE = /^.*node_modules\/(?:@[^/]+\/)?[^/]+/;

/**
 * Bundles to classic scripts, because Chromium does not run module scripts from local files. Returns the folders of the
 * packages whose code came in.
 */
export async function bundle(options: esbuild.BuildOptions): Promise<string[]> {
  const { outputFiles, metafile } = await esbuild.build({
    bundle: true,
    format: 'iife',
    charset: 'utf8',
    logLevel: 'silent',
    ...options,
    absWorkingDir: repositoryRoot,
    metafile: true,
    write: false,
  });
  for (const { path, contents } of outputFiles) publish(path, contents);
  return Object.keys(metafile.inputs).flatMap((input) => {
    const [folder] = PACKAGE.exec(input) ?? [];
    return folder ? inRepository(folder) : [];
  });
}

/** The form of a bridge script that the Chromium platform puts into a page. */
export const bundleBridges = (entryPoints: string[], outdir: string) =>
  bundle({ entryPoints, outdir, globalName: 'bridge' });

export const bridgeSources = () => sources('ui/bridges/*.ts');

/** One expression, whose value is the reading: the start-up smoke has the main page evaluate it. */
const bundleProductUi = (outdir: string) =>
  bundle({
    entryPoints: sources('ui/release/product-ui.ts'),
    outdir,
    globalName: 'script',
    banner: { js: '(() => {' },
    footer: { js: 'return script.readProductUi(); })()' },
  });

async function renderIcons(folder: string): Promise<void> {
  const drawing = inRepository('desktop/src/assets/tingfan/app-icon.svg');
  const pathOf = (size: number) => join(folder, size === 256 ? 'app-icon.png' : `app-icon-${size}.png`);
  const drawnAt = statSync(drawing).mtimeMs;
  const stale = ICON_SIZES.filter(
    (size) => (statSync(pathOf(size), { throwIfNoEntry: false })?.mtimeMs ?? 0) < drawnAt,
  );
  if (stale.length === 0) return;
  const { default: sharp } = await import('sharp');
  for (const size of stale) publish(pathOf(size), await sharp(drawing).resize(size).png().toBuffer());
}

/** Half the text takes a quarter less time to compile, and each start compiles it anew. */
export const SHORTENED = { minifyWhitespace: true, minifyIdentifiers: true } as const;

/**
 * Every markup, script and style sheet at the top of `desktop/ui` keeps its name in `pages`, beside the pictures. Returns
 * what `bundle` does.
 */
export async function buildPages(buildFolder: string, options: esbuild.BuildOptions = {}): Promise<string[]> {
  const outdir = join(buildFolder, 'pages');
  for (const markup of sources('ui/*.html')) publish(join(outdir, basename(markup)), Buffer.from(joinMarkup(markup)));
  for (const drawing of sources('src/assets/{routing,setup}/*.svg'))
    publish(join(outdir, relative(inRepository('desktop/src'), drawing)), readFileSync(drawing));
  const [ofPages, ofProductUi] = await Promise.all([
    bundle({ entryPoints: sources('ui/*.{ts,css}'), outdir, ...options }),
    bundleProductUi(outdir),
    renderIcons(outdir),
  ]);
  return [...ofPages, ...ofProductUi];
}

export async function build(): Promise<void> {
  const folder = inRepository('desktop/build');
  publish(join(folder, 'legal-manifest.json'), Buffer.from(`${JSON.stringify(legalManifest(), null, 2)}\n`));
  await Promise.all([buildPages(folder), bundleBridges(bridgeSources(), join(folder, 'bridges'))]);
}

if (import.meta.main) await build();
