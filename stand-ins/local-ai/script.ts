// What a test tells the stand-in programs to do, and what they note about their start.
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

export const SCRIPT_FILE = 'stand-in-script.json';
const STARTS_FILE = 'stand-in-starts.jsonl';

export interface LocalAiScript {
  /** What the OCR program finds in every image. */
  readonly lines?: readonly string[];
  /** A folder in which `@gutenye/ocr-node` is installed. The OCR program then really reads the image. */
  readonly realOcrFolder?: string;
  /** The OCR program's reply line, in place of a sound one. */
  readonly ocrReply?: string;
  /** Either program says nothing of use, exits before its reply, or sends far too much. */
  readonly fault?: 'silence' | 'exit' | 'flood';
  /** At its first start, the model server finds its port taken. */
  readonly isPortTaken?: boolean;
  readonly promptTokens?: number;
  /** Laid over the one choice of the model's reply. */
  readonly choice?: object;
}

interface ProgramStart {
  readonly pid: number;
  readonly args: readonly string[];
  readonly env: Readonly<Record<string, string>>;
}

/** For a program: notes its start and returns its script. */
export function begin(runtimeDir: string): LocalAiScript {
  const script = JSON.parse(readFileSync(join(runtimeDir, SCRIPT_FILE), 'utf8'));
  const start = { pid: process.pid, args: process.argv.slice(2), env: process.env };
  appendFileSync(join(runtimeDir, STARTS_FILE), `${JSON.stringify(start)}\n`);
  return script;
}

export function programStarts(runtimeDir: string): ProgramStart[] {
  const path = join(runtimeDir, STARTS_FILE);
  const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : [];
  return lines.map((line) => JSON.parse(line));
}
