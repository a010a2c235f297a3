// What electron-builder asks of us while it works, each under its own name for that moment.
import { inRepository } from '../repository.ts';

/**
 * Tells it that the program brings its packages along. It would ask npm for them otherwise, on Windows by an encoded
 * PowerShell command, which an antivirus program may block.
 */
export const beforeBuild = () => false;

interface PackContext {
  readonly packager: {
    readonly packagerOptions: {
      /** Not documented. It may change what NSIS is told before a program's script. With true, the program is left out. */
      effectiveOptionComputed?: (told: [defines: object, commands: Record<string, string>]) => Promise<boolean>;
    };
  };
}

/** The setting `include` is for the installer alone, so the portable program gets the same file this way. */
export function beforePack({ packager }: PackContext): void {
  packager.packagerOptions.effectiveOptionComputed = async ([defines, commands]) => {
    const isPortable = 'REQUEST_EXECUTION_LEVEL' in defines;
    if (isPortable) commands['!include'] = `"${inRepository('desktop/installer/installer.nsh')}"`;
    return false;
  };
}
