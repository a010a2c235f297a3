// What a seller installs: electron-builder wraps the Windows folder in Electron, an installer and a portable program.
import { execFile } from 'node:child_process';
import { mkdtempDisposableSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import manifest from '../../../package.json' with { type: 'json' };
import { writeJsonAtomic } from '../../src/base/durable-json.ts';
import { applicationIdentity } from '../../src/host/about-application.ts';
import { errorMessage } from '../../src/shared/errors.ts';
import { asRecord, textOf } from '../../src/shared/values.ts';
import { inRepository } from '../repository.ts';
import { LOCAL_AI_SETUP_FOLDER, READER_FOLDER } from './document-reader.ts';
import { NOTICES_FILE } from './third-party-notices.ts';
import { buildWindowsFolder } from './windows-folder.ts';

export const inInstallerTools = (path: string) => inRepository('desktop/installer/node_modules', path);

const HOOKS = inRepository('desktop/scripts/packaging/electron-builder-hooks.ts');
const ABOUT_DOWNLOADS =
  'Electron and the tools come from github.com. If that cannot be reached, name mirrors in the variables ' +
  'ELECTRON_MIRROR and ELECTRON_BUILDER_BINARIES_MIRROR.';
const ABOUT_SIGNING = 'Check CSC_LINK and CSC_KEY_PASSWORD, and whether the certificate has expired.';

/** An icon file with one picture of 256 pixels. For a bare PNG electron-builder would download a converter. */
function iconOf(png: Buffer): Buffer {
  const header = Buffer.alloc(22);
  header.writeUInt16LE(1, 2); // an icon, not a cursor
  header.writeUInt16LE(1, 4); // one picture; its width and height stay 0, which means 256
  header.writeUInt16LE(1, 10); // colour planes
  header.writeUInt16LE(32, 12); // bits for each pixel
  header.writeUInt32LE(png.length, 14);
  header.writeUInt32LE(header.length, 18);
  return Buffer.concat([header, png]);
}

const installerSettings = (output: string, icon: string) => ({
  appId: applicationIdentity,
  executableName: 'tingfan',
  electronVersion: manifest.devDependencies.electron,
  directories: { output },
  // So that no other program gets into this one by `NODE_OPTIONS` or `--inspect`. The document reader needs `runAsNode`.
  electronFuses: { enableNodeOptionsEnvironmentVariable: false, enableNodeCliInspectArguments: false },
  beforeBuild: HOOKS,
  beforePack: HOOKS,
  publish: null,
  files: ['**/*', `!${READER_FOLDER}`, '!desktop/scripts', `!${NOTICES_FILE}`],
  // Beside the program, where Electron's own licences lie.
  extraFiles: NOTICES_FILE,
  // Neither a native library nor PowerShell can read from the archive.
  extraResources: [
    { from: '.', to: 'app.asar.unpacked', filter: `${READER_FOLDER}/**` },
    { from: 'desktop/scripts', to: `${LOCAL_AI_SETUP_FOLDER}/scripts` },
  ],
  win: { icon, target: ['nsis', 'portable'] },
  // For one user, so that it needs no administrator. Uninstalling leaves the seller's data.
  nsis: {
    oneClick: false,
    perMachine: false,
    // Otherwise the program could come to lie among the seller's files.
    allowToChangeInstallationDirectory: false,
    include: inRepository('desktop/installer/installer.nsh'),
    deleteAppDataOnUninstall: false,
    // Whoever has lost the icon installs again to get it back. By default none would come.
    createDesktopShortcut: 'always',
    installerLanguages: ['zh_CN'],
    artifactName: 'tingfan-setup-${version}.${ext}',
  },
  // Each launch unpacks into a folder of its own. In a common one, a second launch would empty that of the first.
  portable: { unpackDirName: true, artifactName: 'tingfan-portable-${version}.${ext}' },
});

/** Throws what electron-builder prints behind a cross, without its log, the failed command and its call stack. */
function giveReason(error: unknown): never {
  const [, printed = errorMessage(error)] = /⨯ (.*?)(?:\s+failedTask=.*)?$/s.exec(textOf(asRecord(error).stdout)) ?? [];
  const [reason = ''] = printed.split('\n');
  // A tool's own words, such as that the certificate has expired, stand behind its command, and often twice.
  const words = /Command failed: .*\n([^]*)/.exec(printed)?.[1]?.split('\n') ?? [];
  const advice = /signtool|osslsigncode|CSC_LINK/.test(reason) ? ABOUT_SIGNING : ABOUT_DOWNLOADS;
  const lines = new Set([`The installer could not be made: ${reason}`, ...words.filter((line) => line.trim()), advice]);
  throw new Error([...lines].join('\n'), { cause: error });
}

/** Whether a Windows program holds a signature at all: its header tells where. */
export function isSigned(program: string): boolean {
  const bytes = readFileSync(program);
  const header = bytes.readUInt32LE(60) + 24;
  const directories = header + (bytes.readUInt16LE(header) === 0x20b ? 112 : 96);
  return bytes.readUInt32LE(directories + 4 * 8 + 4) > 0;
}

/** Replaces the folder `output`. `extraSwitches` go to electron-builder. */
export async function packageForWindows(output: string, extraSwitches: readonly string[] = []): Promise<void> {
  // Outside the repository, or electron-builder would add the packages of our `node_modules`.
  using work = mkdtempDisposableSync(join(tmpdir(), 'tingfan-installer-'));
  const application = join(work.path, 'application');
  const icon = join(work.path, 'icon.ico');
  const settings = join(work.path, 'settings.json');
  await buildWindowsFolder(application);
  writeFileSync(icon, iconOf(readFileSync(join(application, 'desktop/build/pages/app-icon.png'))));
  writeJsonAtomic(settings, installerSettings(output, icon));

  rmSync(output, { recursive: true, force: true });
  const switches = ['--win', '--x64', '--publish=never', `--config=${settings}`, ...extraSwitches];
  const command = [inInstallerTools('electron-builder/cli.js'), ...switches];
  await promisify(execFile)(process.execPath, command, { cwd: application }).catch(giveReason);
}
