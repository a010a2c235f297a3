// Lays out a runtime folder with stand-in programs and dummy models, and pins it as the real one is pinned.
import { linkSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { makeNodeProgram } from '../../desktop/scripts/packaging/node-program.ts';
import { DOWNLOADS, SHIPPED_MANIFEST } from '../../desktop/src/product-knowledge/local-ai/manifest.ts';
import { pinManifest } from '../../desktop/src/product-knowledge/local-ai/pinning.ts';
import { RECEIPT_FILE, receiptFor } from '../../desktop/src/product-knowledge/local-ai/runtime-files.ts';
import { recordOf } from '../../desktop/src/shared/values.ts';
import { SCRIPT_FILE, type LocalAiScript } from './script.ts';

function write(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content, { mode: 0o755 });
}

/**
 * The programs get no usable PATH, so they name this very Node, whose path may hold blanks and apostrophes. The source lies
 * beside the program: Node reads it by its ending, and any other than `.cjs` by the nearest `package.json`.
 */
export function writeProgram(path: string, source: string): void {
  const node = process.execPath.replaceAll("'", String.raw`'\''`);
  write(`${path}.cjs`, source);
  write(path, `#!/bin/sh\nexec '${node}' "$0.cjs" "$@"\n`);
}

let windowsProgram: Promise<string> | undefined;

/** Runs the script that lies beside it, whatever its own name and arguments are. */
async function makeWindowsProgram(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'tingfan-program-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const [script, executable] = [join(folder, 'main.cjs'), join(folder, 'program.exe')];
  write(script, "require('node:module').createRequire(process.execPath)(process.execPath + '.cjs');");
  await makeNodeProgram(script, executable);
  return executable;
}

/** Windows starts no script by its first line. */
async function writeStandIn(path: string, source: string): Promise<void> {
  if (process.platform !== 'win32') return writeProgram(path, source);
  write(`${path}.cjs`, source);
  rmSync(path);
  linkSync(await (windowsProgram ??= makeWindowsProgram()), path);
}

export async function layOutRuntime(runtimeDir: string, firstScript: LocalAiScript = {}) {
  const { layout, runtimeFiles } = SHIPPED_MANIFEST;
  const scriptPath = join(runtimeDir, SCRIPT_FILE);
  const downloads = DOWNLOADS.map((name) => `downloads/${SHIPPED_MANIFEST[name].file}`);
  for (const path of [...runtimeFiles.map((file) => file.path), ...downloads])
    write(join(runtimeDir, path), `A dummy in place of ${path}`);
  for (const [exe, module] of [
    [layout.ocr.exe, './ocr-program.ts'],
    [layout.llama.exe, './model-server.ts'],
  ] as const) {
    const source = `import(${JSON.stringify(import.meta.resolve(module))}).then(({ run }) => run(${JSON.stringify(runtimeDir)}));`;
    await writeStandIn(join(runtimeDir, exe), source);
  }

  const nowhere = { source: 'https://stand-in.invalid/', url: 'https://stand-in.invalid/download' };
  const manifest = await pinManifest(
    runtimeDir,
    recordOf(DOWNLOADS, () => nowhere),
  );
  write(join(runtimeDir, RECEIPT_FILE), JSON.stringify(receiptFor(manifest)));
  /** Holds for the programs that start from now on. */
  const setScript = (script: LocalAiScript) => write(scriptPath, JSON.stringify(script));
  setScript(firstScript);
  return { runtimeDir, manifest, setScript };
}
