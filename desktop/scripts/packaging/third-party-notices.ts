// The licences of all that a build ships and others own: packages, recordings and model files.
import { existsSync, globSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import { inRepository } from '../repository.ts';

export const NOTICES_FILE = 'LICENSES.third-party.txt';
const ASSETS = 'desktop/src/assets';
const LICENCE_FILES = '**/{LICEN[CS]E,COPYING,NOTICE,CREDITS}*';
const RULE = '='.repeat(80);

/** Texts that packages do not bring along themselves. */
const MISSING_TEXTS: readonly (readonly [packages: RegExp, ...texts: string[]])[] = [
  [/^saxes$/, 'desktop/scripts/packaging/licences/saxes.txt'],
  [/^@napi-rs\/canvas-/, 'node_modules/@napi-rs/canvas/LICENSE'],
  [
    /^@img\/sharp-(libvips|win32)-/,
    'desktop/scripts/packaging/licences/lgpl-3.0.txt',
    'desktop/scripts/packaging/licences/gpl-3.0.txt',
  ],
];

function licenceTexts(folder: string, name: string): string[] {
  const own = globSync(LICENCE_FILES, { cwd: folder, exclude: ['**/node_modules'] }).sort();
  const missing = MISSING_TEXTS.flatMap(([packages, ...texts]) => (packages.test(name) ? texts : []));
  return [...own.map((file) => join(folder, file)), ...missing.map((file) => inRepository(file))];
}

/** Drawings are our own. Whatever else lies among the assets was recorded or trained by somebody. */
const foreignAssets = () =>
  readdirSync(inRepository(ASSETS))
    .map((name) => inRepository(ASSETS, name))
    .filter((folder) => readdirSync(folder).some((file) => !file.endsWith('.svg')));

function notice(folder: string): string {
  const manifest = join(folder, 'package.json');
  const { name, version, license } = existsSync(manifest)
    ? JSON.parse(readFileSync(manifest, 'utf8'))
    : { name: basename(folder) };
  const texts = licenceTexts(folder, name);
  if (texts.length === 0)
    throw new Error(
      `${relative(inRepository(), folder)} would be shipped without its licence: no file there holds the text. ` +
        'Add the text to desktop/scripts/packaging/licences, and a row for it in third-party-notices.ts.',
    );
  const title = [name, version, license && `(${license})`].filter(Boolean).join(' ');
  return [RULE, title, RULE, ...texts.map((file) => readFileSync(file, 'utf8').trim())].join('\n\n');
}

/** `packages` are the folders of all packages in the build. Throws for one whose licence is not known. */
export function writeNotices(buildFolder: string, packages: readonly string[]): void {
  const folders = [...new Set(packages)].sort();
  const head =
    '汀帆同传使用了下列第三方软件、录音和模型文件。Electron 和 Chromium 的许可见同一文件夹中的另外两个文件。';
  writeFileSync(
    join(buildFolder, NOTICES_FILE),
    `${[head, ...[...folders, ...foreignAssets()].map(notice)].join('\n\n')}\n`,
  );
}
