// Checks that an operator's evidence is a real, complete media file, and takes its fingerprint.
import { closeSync, fstatSync, openSync, statSync, type Stats } from 'node:fs';
import { open } from 'node:fs/promises';
import { basename, extname, resolve } from 'node:path';
import { digestFile } from '../../base/digest.ts';
import { REAL_EVIDENCE_CLASS } from './checkpoints.ts';
import { bufferedMediaFile, MEDIA_FORMATS, type MediaFormat } from './media-structure.ts';

export const ALLOWED_MEDIA_EXTENSIONS = Object.freeze(Object.keys(MEDIA_FORMATS));
/**
 * The words are matched anywhere in the name and in either case, so "Demo-1.mp4" is refused, and
 * so is "resample.wav", which contains "sample". The test is given the base name alone, so a
 * folder with such a word in its name does not matter.
 */
export const NON_REAL_NAME_PATTERN =
  /mock|simulat|predict|synthetic|fake|fixture|sample|demo|模拟|预测|伪造|样例|演示/i;

export interface LiveEvidenceFile {
  readonly evidencePath: string;
  readonly evidenceClass: typeof REAL_EVIDENCE_CLASS;
  readonly mediaType: string;
  readonly sizeBytes: number;
  readonly modifiedAt: string;
  readonly sha256: string;
}

/** Undefined when the file's metadata cannot be read, for whatever reason. */
function lookUp(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

function checkContent(path: string, format: MediaFormat): void {
  const descriptor = openSync(path, 'r');
  try {
    // The size comes from the open descriptor, not from the earlier look at the path, so the
    // bounds used by the format checks belong to the file that is being read.
    const file = bufferedMediaFile(descriptor, fstatSync(descriptor).size);
    if (!format.hasSignature(file.read(0, 64))) throw new Error('证据媒体签名与文件格式不符，不能记录为真实观察');
    if (file.size < format.minimumBytes || !format.isComplete(file))
      throw new Error('证据媒体结构不完整或不符合文件格式，不能记录为真实观察');
  } finally {
    closeSync(descriptor);
  }
}

export function inspectLiveEvidenceFile(path: string): Omit<LiveEvidenceFile, 'sha256'> {
  if (typeof path !== 'string' || !path.trim()) throw new Error('通过项必须选择真实媒体证据文件');
  const evidencePath = resolve(path.trim());
  if (NON_REAL_NAME_PATTERN.test(basename(evidencePath)))
    throw new Error('证据文件名包含模拟、预测、样例或演示标记，不能作为真实观察证据');
  const extension = extname(evidencePath).toLowerCase();
  // An extension is empty or starts with a dot, so this lookup cannot hit an inherited property
  // such as "constructor". Lower case is needed because the keys are written that way: "A.MP4"
  // finds ".mp4".
  const format = MEDIA_FORMATS[extension];
  if (!format) throw new Error('通过证据只接受 MP4、MOV、MKV、WAV、M4A、PNG 或 JPG 真实媒体文件');
  const entry = lookUp(evidencePath);
  if (!entry) throw new Error('通过项必须选择当前电脑上真实存在的证据文件');
  if (!entry.isFile()) throw new Error('通过项的证据必须是媒体文件，不能只选文件夹');
  if (entry.size === 0) throw new Error('验收证据文件为空，不能记录为通过');
  checkContent(evidencePath, format);
  return {
    evidencePath,
    evidenceClass: REAL_EVIDENCE_CLASS,
    mediaType: extension.slice(1),
    sizeBytes: entry.size,
    modifiedAt: entry.mtime.toISOString(),
  };
}

/** The file is not locked, so a recorder may still be writing it; its size and time show that afterwards. */
export async function validateLiveEvidenceFileAsync(path: string): Promise<LiveEvidenceFile> {
  const inspected = inspectLiveEvidenceFile(path);
  const { evidencePath, sizeBytes, modifiedAt } = inspected;
  const file = await open(evidencePath);
  // The handle is closed whether the digest succeeds or fails.
  const { sha256, bytes } = await digestFile(file).finally(() => file.close());
  const entry = lookUp(evidencePath);
  // The digest describes the inspected file if nothing moved in between. Three sizes must agree:
  // the one inspected, the number of bytes digested and the one found now. The modification time
  // catches a rewrite of equal length: 500 bytes replaced by 500 others pass the size tests but
  // carry a new time.
  if (!entry?.isFile() || bytes !== sizeBytes || entry.size !== sizeBytes || entry.mtime.toISOString() !== modifiedAt)
    throw new Error('证据仍在写入或校验期间已经变化，请停止录制后重新选择');
  return { ...inspected, sha256 };
}
