// Shallow checks of each media container: its signature, its mandatory parts, and lengths that stay inside the file.
import { readSync } from 'node:fs';

const MIB = 1024 * 1024;
const READ_AHEAD_BYTES = 64 * 1024;
const SMALL_CHUNK_BYTES = 256;

export interface MediaFile {
  readonly size: number;
  /** Fewer bytes at the end of the file. */
  read(position: number, length: number): Buffer;
}

export interface MediaFormat {
  hasSignature(head: Buffer): boolean;
  readonly minimumBytes: number;
  isComplete(file: MediaFile): boolean;
}

/**
 * Reads ahead only where the chunks are small. A zero-filled file has millions, too many for a system call each; a long
 * recording has thousands of large ones, and reading into each would take hundreds of megabytes.
 */
export function bufferedMediaFile(descriptor: number, size: number): MediaFile {
  let start = 0;
  let buffer = Buffer.alloc(0);
  return {
    size,
    read(position, length) {
      // The whole range must lie in the buffer to be served from it. A request that runs past the
      // end of the file therefore misses and reads again, and gets the short result.
      if (position < start || position + length > start + buffer.length) {
        // A request counts as nearby up to 256 bytes past the buffered end, or anywhere before it.
        // With bytes 0 to 65535 in the buffer, position 65700 reads ahead 64 KiB, while position
        // 5000000 reads just the length asked for.
        const isNearby = position <= start + buffer.length + SMALL_CHUNK_BYTES;
        const space = Buffer.allocUnsafe(isNearby ? Math.max(length, READ_AHEAD_BYTES) : length);
        // The cut to the count that was read keeps the uninitialised rest of the allocation out of
        // sight. A miss allocates new space instead of reusing the old, so slices handed out
        // earlier keep their content.
        buffer = space.subarray(0, readSync(descriptor, space, 0, space.length, position));
        start = position;
      }
      return buffer.subarray(position - start, position - start + length);
    },
  };
}

const hex = (digits: string) => Buffer.from(digits, 'hex');
/**
 * The digits must be lower case, as toString writes them. A head that is too short gives a shorter
 * string and does not match.
 */
const startsWith = (digits: string) => (bytes: Buffer) => bytes.toString('hex', 0, digits.length / 2) === digits;
const tagAt = (bytes: Buffer, offset: number) => bytes.toString('latin1', offset, offset + 4);

function isCompletePng(file: MediaFile): boolean {
  if (file.size > 128 * MIB) return false;
  // These 16 bytes hold the first chunk's length and type, then width and height. They exist
  // because the caller has already refused files under 57 bytes: 8 of signature, 25 of IHDR, 12 of
  // an IDAT frame and 12 of IEND.
  const first = file.read(8, 16);
  if (first.readUInt32BE(0) !== 13 || tagAt(first, 4) !== 'IHDR') return false;
  if (first.readUInt32BE(8) === 0 || first.readUInt32BE(12) === 0) return false;
  let hasImageData = false;
  for (let position = 8; position + 12 <= file.size;) {
    const header = file.read(position, 8);
    const length = header.readUInt32BE(0);
    const type = tagAt(header, 4);
    // The 12 bytes are the chunk's length, type and checksum. IHDR at position 8 with length 13
    // leads to position 33. Moving before the test below refuses a chunk that is cut off by the
    // end of the file.
    position += 12 + length;
    if (position > file.size) return false;
    if (type === 'IEND') return length === 0 && hasImageData;
    hasImageData ||= type === 'IDAT' && length > 0;
  }
  return false;
}

/**
 * C4, C8 and CC are left out of the range because they do not start a frame.
 */
const START_OF_FRAME_MARKERS = [0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf];
const START_OF_SCAN_MARKER = 0xda;

function isCompleteJpeg(file: MediaFile): boolean {
  // The frame and scan markers must appear within the first MiB, while the end marker must be the
  // very last two bytes.
  const head = file.read(0, MIB);
  const hasMarker = (marker: number) => head.includes(Buffer.of(0xff, marker));
  return (
    START_OF_FRAME_MARKERS.some(hasMarker) &&
    hasMarker(START_OF_SCAN_MARKER) &&
    file.read(file.size - 2, 2).equals(hex('ffd9'))
  );
}

const WAV_MINIMUM_BYTES = 44;
/**
 * The length is a multiple of 8, the size of an empty chunk, so one step passes exactly 512 of
 * them and lands on a chunk boundary.
 */
const ZEROS = Buffer.alloc(4096);

function isCompleteWav(file: MediaFile): boolean {
  const declaredSize = file.read(4, 4).readUInt32LE() + 8;
  if (declaredSize < WAV_MINIMUM_BYTES || declaredSize > file.size) return false;
  let hasFormat = false;
  let hasData = false;
  for (let position = 12; position + 8 <= file.size;) {
    // Near the end this returns fewer than 4096 bytes, which cannot equal the zero block, so the
    // last empty chunks are passed 8 bytes at a time. The loop condition guarantees the 8 header
    // bytes.
    const ahead = file.read(position, ZEROS.length);
    const length = ahead.readUInt32LE(4);
    // Space that a recorder reserved and never filled is all empty chunks; pass many of them in one step.
    const end = position + (ahead.equals(ZEROS) ? ZEROS.length : 8 + length);
    if (end > file.size) return false;
    hasFormat ||= tagAt(ahead, 0) === 'fmt ' && length >= 16;
    hasData ||= tagAt(ahead, 0) === 'data' && length > 0;
    // Chunks are padded to an even length. A chunk with 5 bytes of content at position 12 ends at
    // 25, and the next starts at 26. The pad byte is added after the bounds test, so a file may
    // end without it.
    position = end + (length % 2);
  }
  return hasFormat && hasData;
}

/** A size of 0 means "to the end of the file", and 1 that a 64-bit size follows. */
function boxSizes(header: Buffer, remaining: number) {
  const size = header.readUInt32BE(0);
  if (size !== 1) return { headerSize: 8, size: size || remaining };
  // Infinity stands for a 64-bit size that is itself cut off, and makes the caller's bounds test
  // fail.
  return { headerSize: 16, size: header.length < 16 ? Infinity : Number(header.readBigUInt64BE(8)) };
}

function isCompleteIsoMedia(file: MediaFile): boolean {
  const missing = new Set(['ftyp', 'moov', 'mdat']);
  for (let position = 0; position + 8 <= file.size;) {
    const header = file.read(position, 16);
    const { headerSize, size } = boxSizes(header, file.size - position);
    position += size;
    // A size below its own header is refused, which also guarantees that the loop moves forward.
    if (size < headerSize || position > file.size) return false;
    const type = tagAt(header, 4);
    // An ftyp box needs 4 bytes after its 8-byte header. The other boxes need at least one byte of
    // content, so an mdat box of size 8 still counts as missing.
    if (type === 'ftyp' ? size >= 12 : size > headerSize) missing.delete(type);
  }
  return missing.size === 0;
}

const MATROSKA_IDS = { header: '1a45dfa3', segment: '18538067', tracks: '1654ae6b', cluster: '1f43b675' };

function isCompleteMatroska(file: MediaFile): boolean {
  let missing = Object.values(MATROSKA_IDS).map(hex);
  for (let position = 0; position < Math.min(file.size, 64 * MIB) && missing.length > 0; position += MIB) {
    // The overlap finds an id that lies across two blocks.
    const overlap = Math.min(position, 8);
    // The ids are 4 bytes long, so at most 3 of their bytes can lie in the previous block, and an
    // overlap of 8 is enough. The search stops early once the four ids are found.
    const block = file.read(position - overlap, overlap + MIB);
    missing = missing.filter((id) => !block.includes(id));
  }
  return missing.length === 0;
}

const jpeg: MediaFormat = { hasSignature: startsWith('ffd8ff'), minimumBytes: 32, isComplete: isCompleteJpeg };
const isoMedia: MediaFormat = {
  hasSignature: (head) => head.length >= 12 && tagAt(head, 4) === 'ftyp',
  minimumBytes: 32,
  isComplete: isCompleteIsoMedia,
};

/**
 * The keys are also the list of allowed extensions, so a format added here is accepted at once.
 */
export const MEDIA_FORMATS: Readonly<Record<string, MediaFormat>> = {
  '.mp4': isoMedia,
  '.mov': isoMedia,
  '.mkv': { hasSignature: startsWith(MATROSKA_IDS.header), minimumBytes: 32, isComplete: isCompleteMatroska },
  '.wav': {
    hasSignature: (head) => tagAt(head, 0) === 'RIFF' && tagAt(head, 8) === 'WAVE',
    minimumBytes: WAV_MINIMUM_BYTES,
    isComplete: isCompleteWav,
  },
  '.m4a': isoMedia,
  '.png': { hasSignature: startsWith('89504e470d0a1a0a'), minimumBytes: 57, isComplete: isCompletePng },
  '.jpg': jpeg,
  '.jpeg': jpeg,
};
