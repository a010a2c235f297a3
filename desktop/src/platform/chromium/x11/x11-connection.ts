// Just enough of the X11 protocol to send requests, read replies and talk to the window manager.
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { createConnection, type Socket } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';

const Opcode = {
  changeWindowAttributes: 2,
  internAtom: 16,
  changeProperty: 18,
  getProperty: 20,
  sendEvent: 25,
  getInputFocus: 43,
  queryExtension: 98,
} as const;
const Packet = { error: 0, reply: 1, destroyed: 17, configured: 22, propertyChanged: 28, clientMessage: 33 } as const;
/** Set in the first byte of an event that another client, such as the window manager, has sent. */
const SENT_BY_CLIENT = 0x80;
const PACKET_SIZE = 32;
const WORD_FORMAT = 32;
const LITTLE_ENDIAN = 0x6c;
const PROTOCOL_VERSION = 11;
const SETUP_ACCEPTED = 1;
const COOKIE_NAME = 'MIT-MAGIC-COOKIE-1';
/** SubstructureNotify and SubstructureRedirect: what a window manager listens to on the root window. */
const WINDOW_MANAGER_EVENTS = 0x180000;
const EVENT_MASK_ATTRIBUTE = 0x800;
/** StructureNotify and PropertyChange: a window's place, size and state. */
const WINDOW_CHANGE_EVENTS = 0x420000;
const LONGEST_PROPERTY_WORDS = 4096;

export const words = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
export const halves = (...values: number[]) => Buffer.from(Int16Array.from(values).buffer);
const wholeWords = (length: number) => Math.ceil(length / 4) * 4;
const padded = (bytes: Buffer) => Buffer.concat([bytes], wholeWords(bytes.length));
/** How a request carries the name of an atom or an extension. */
const counted = (name: string) => Buffer.concat([words(name.length), padded(Buffer.from(name))]);

/** The display's key from the authority file; empty for a display that is open to all. */
function cookieFor(displayNumber: string, authorityFile = join(homedir(), '.Xauthority')): Buffer {
  const file = existsSync(authorityFile) ? readFileSync(authorityFile) : Buffer.of();
  let offset = 0;
  function nextField(): Buffer {
    const start = offset + 2;
    offset = start + (start <= file.length ? file.readUInt16BE(offset) : 0);
    return file.subarray(start, offset);
  }
  while (offset < file.length) {
    offset += 2; // the address family
    const [, number, name, cookie] = [nextField(), String(nextField()), String(nextField()), nextField()];
    if (name === COOKIE_NAME && (number === '' || number === displayNumber)) return cookie;
  }
  return Buffer.of();
}

/** Reads exactly that many bytes from a socket that is not flowing yet. */
async function readBytes(socket: Socket, count: number): Promise<Buffer> {
  for (;;) {
    const bytes = socket.read(count) as Buffer | null;
    if (bytes) return bytes;
    if (socket.readableEnded) throw new Error('The X server hung up');
    await once(socket, 'readable');
  }
}

/** Opens the session and gives the first screen's root window. */
async function greet(socket: Socket, cookie: Buffer): Promise<number> {
  const name = Buffer.from(cookie.length > 0 ? COOKIE_NAME : '');
  const greeting = halves(LITTLE_ENDIAN, PROTOCOL_VERSION, 0, name.length, cookie.length, 0);
  socket.write(Buffer.concat([greeting, padded(name), padded(cookie)]));
  const verdict = await readBytes(socket, 8);
  if (verdict[0] !== SETUP_ACCEPTED) throw new Error('The X server refused the connection');
  const setup = await readBytes(socket, 4 * verdict.readUInt16LE(6));
  const [vendorLength, formatCount] = [setup.readUInt16LE(16), setup.readUInt8(21)];
  return setup.readUInt32LE(32 + wholeWords(vendorLength) + 8 * formatCount);
}

export class X11Connection {
  readonly root: number;
  readonly #socket: Socket;
  readonly #waiting = new Map<number, (reply: Buffer | null) => void>();
  readonly #atoms = new Map<string, Promise<number>>();
  readonly #watchers = new Map<number, () => void>();
  #sequence = 0;
  #unread: Buffer = Buffer.of();

  /** Returns null when no local X server accepts the connection. */
  static async open({ DISPLAY = '', XAUTHORITY }: NodeJS.ProcessEnv): Promise<X11Connection | null> {
    const displayNumber = /^:(\d+)/.exec(DISPLAY)?.[1];
    if (!displayNumber) return null;
    // An error is followed by "close", which settles the pending requests.
    const socket = createConnection(`/tmp/.X11-unix/X${displayNumber}`).on('error', () => {});
    try {
      return new X11Connection(socket, await greet(socket, cookieFor(displayNumber, XAUTHORITY)));
    } catch {
      socket.destroy();
      return null;
    }
  }

  private constructor(socket: Socket, root: number) {
    this.root = root;
    this.#socket = socket;
    socket.on('data', (bytes: Buffer) => this.#read(bytes));
    socket.on('close', () => this.#waiting.forEach((settle) => settle(null)));
  }

  /** A request that has no reply. `detail` is its second byte. */
  send(opcode: number, body: Buffer, detail = 0): void {
    this.#socket.write(Buffer.concat([Buffer.of(opcode, detail), halves(1 + body.length / 4), body]));
    this.#sequence = (this.#sequence + 1) & 0xffff;
  }

  /** The whole reply; null for an error, which mostly means that the window is gone. */
  async ask(opcode: number, body: Buffer, detail = 0): Promise<Buffer | null> {
    if (this.#socket.destroyed) return null;
    this.send(opcode, body, detail);
    return new Promise((settle) => this.#waiting.set(this.#sequence, settle));
  }

  /** Settles when the server has dealt with all that was sent before. */
  async flush(): Promise<void> {
    await this.ask(Opcode.getInputFocus, words());
  }

  atom(name: string): Promise<number> {
    const atom =
      this.#atoms.get(name) ?? this.ask(Opcode.internAtom, counted(name)).then((reply) => reply?.readUInt32LE(8) ?? 0);
    this.#atoms.set(name, atom);
    return atom;
  }

  /** The opcode of an extension's requests; 0 when the server lacks it. */
  async extension(name: string): Promise<number> {
    return (await this.ask(Opcode.queryExtension, counted(name)))?.readUInt8(9) ?? 0;
  }

  /** Returns an empty value when the window lacks the property. */
  async property(window: number, name: string): Promise<Buffer> {
    const reply = await this.ask(
      Opcode.getProperty,
      words(window, await this.atom(name), 0, 0, LONGEST_PROPERTY_WORDS),
    );
    if (!reply) return Buffer.of();
    const [bitsEach, count] = [reply.readUInt8(1), reply.readUInt32LE(16)];
    return reply.subarray(PACKET_SIZE, PACKET_SIZE + (count * bitsEach) / 8);
  }

  /** A property that is a list of windows, atoms or numbers. */
  async numbers(window: number, name: string): Promise<number[]> {
    const bytes = await this.property(window, name);
    return Array.from({ length: bytes.length / 4 }, (_, index) => bytes.readUInt32LE(4 * index));
  }

  async setNumbers(window: number, name: string, type: string, values: readonly number[]): Promise<void> {
    const [property, typeAtom] = await Promise.all([this.atom(name), this.atom(type)]);
    this.send(Opcode.changeProperty, words(window, property, typeAtom, WORD_FORMAT, values.length, ...values));
  }

  /** One of the messages of the Extended Window Manager Hints, with up to five values. */
  async tellWindowManager(window: number, message: string, ...values: number[]): Promise<void> {
    const head = Buffer.of(Packet.clientMessage, WORD_FORMAT, 0, 0);
    const event = Buffer.concat([head, words(window, await this.atom(message), ...values)], PACKET_SIZE);
    this.send(Opcode.sendEvent, Buffer.concat([words(this.root, WINDOW_MANAGER_EVENTS), event]));
  }

  /** Calls the listener whenever the window is moved or resized, or one of its properties changes. */
  watch(window: number, listener: () => void): void {
    this.#watchers.set(window, listener);
    this.send(Opcode.changeWindowAttributes, words(window, EVENT_MASK_ATTRIBUTE, WINDOW_CHANGE_EVENTS));
  }

  close(): void {
    this.#socket.destroy();
  }

  #read(bytes: Buffer): void {
    this.#unread = Buffer.concat([this.#unread, bytes]);
    while (this.#unread.length >= PACKET_SIZE) {
      const kind = this.#unread[0];
      const size = PACKET_SIZE + (kind === Packet.reply ? 4 * this.#unread.readUInt32LE(4) : 0);
      if (this.#unread.length < size) return;
      const packet = this.#unread.subarray(0, size);
      this.#unread = this.#unread.subarray(size);
      if (kind === Packet.reply || kind === Packet.error) this.#settle(packet);
      else this.#notify(packet);
    }
  }

  #settle(packet: Buffer): void {
    const sequence = packet.readUInt16LE(2);
    this.#waiting.get(sequence)?.(packet[0] === Packet.reply ? packet : null);
    this.#waiting.delete(sequence);
  }

  #notify(event: Buffer): void {
    const [kind, window] = [event.readUInt8(0) & ~SENT_BY_CLIENT, event.readUInt32LE(4)];
    if (kind === Packet.destroyed) this.#watchers.delete(window);
    if (kind === Packet.configured || kind === Packet.propertyChanged) this.#watchers.get(window)?.();
  }
}
