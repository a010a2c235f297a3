// Builds what a test's page loads, in memory: the main page's markup and styles, and the modules under test.
import { basename, resolve } from 'node:path';
import * as esbuild from 'esbuild';
import { joinMarkup } from '../../scripts/join-markup.ts';
import { inRepository } from '../../scripts/repository.ts';

export interface PageSources {
  /** Relative to the test. The page gets all their exports; name the entry to run the whole window. */
  readonly modules: readonly string[];
  /** The markup of the body. Without it the page has the main window's own. */
  readonly body?: string;
  /** Modules to swap in the build: the original's file name, and its replacement relative to the test. */
  readonly replace?: Readonly<Record<string, string>>;
}

export async function buildPageFiles(testFolder: string, sources: PageSources): Promise<Map<string, string>> {
  const [bridge, script, styles] = await Promise.all([
    bundleToText({ entryPoints: [inRepository('desktop/ui/testing/bridge-in-page.ts')] }),
    bundleModules(testFolder, sources),
    bundleToText({ entryPoints: [inRepository('desktop/ui/index.css')], external: ['*.png', '*.svg'] }),
  ]);
  return new Map([
    ['/index.html', pageMarkup(sources.body)],
    ['/index.css', styles],
    ['/bridge.js', bridge],
    ['/modules.js', script],
  ]);
}

/** The head is always the main page's, so its content policy holds in every test. */
function pageMarkup(body: string | undefined): string {
  const main = joinMarkup(inRepository('desktop/ui/index.html'))
    .replace(/<script\b.*?<\/script>/gs, '')
    .replace('</head>', '<script src="bridge.js"></script><script src="modules.js" defer></script></head>');
  return body === undefined ? main : main.replace(/<body\b.*<\/body>/s, () => `<body>${body}</body>`);
}

function bundleModules(testFolder: string, { modules, replace = {} }: PageSources): Promise<string> {
  const contents = [
    ...modules.map((path, index) => `import * as module${index} from ${JSON.stringify(path)};`),
    `window.testModules = Object.assign({ bridge: morvikHost }, ${modules.map((_, index) => `module${index}`).join()});`,
  ].join('\n');
  const swapModules = (build: esbuild.PluginBuild) =>
    build.onResolve({ filter: /\.ts$/ }, ({ path }) => {
      const replacement = replace[basename(path)];
      return replacement ? { path: resolve(testFolder, replacement) } : undefined;
    });
  const plugins = Object.keys(replace).length > 0 ? [{ name: 'replace', setup: swapModules }] : [];
  return bundleToText({ stdin: { contents, resolveDir: testFolder }, plugins });
}

async function bundleToText(options: esbuild.BuildOptions): Promise<string> {
  const fixed = { bundle: true, format: 'iife', charset: 'utf8', logLevel: 'silent', write: false } as const;
  const { outputFiles } = await esbuild.build({ ...options, ...fixed });
  return outputFiles[0]!.text;
}
