// Where local sockets can be created: the path of one may have only about 100 bytes.

/** Leaves room for the longest name that the browser or the instance lock adds. */
const MAX_FOLDER_BYTES = 56;

/** Returns the given temporary folder, or the system's own when that one is too long. Windows uses named pipes. */
export function socketFolder(temporary: string): string {
  return process.platform === 'win32' || Buffer.byteLength(temporary) <= MAX_FOLDER_BYTES ? temporary : '/tmp';
}
