// The two scripts that run in a page before any of its own. Both are sent as text, so they use nothing from outside
// themselves. The isolated world owns the channel to the host; the page's world gets one message port to that.
import type { BridgeChannel, BridgeScript } from '../../../shared/bridge/bridge-channel.ts';
import type { Reply } from '../../request-router.ts';
import { createWireFormat } from './wire-format.ts';

export type PageRequest = { type: 'request'; id: number; kind: string; values: unknown[] };
export type PageMessage = PageRequest | { type: 'drag'; x: number; y: number };
export type HostMessage =
  | { type: 'reply'; id: number; reply: Reply }
  | { type: 'event'; kind: string; payload: unknown };

/** The globals of the isolated world. */
export interface HostWorld {
  /** The raw binding, put there by the browser. */
  hostSend(text: string): void;
  receive(text: string): void;
  /** Receives the text that the window's own origin serves at that path. */
  download(path: string): Promise<void>;
  keepAwake(on: boolean): void;
}

/** Page scripts share this world's document, but none of its globals and prototypes. */
function hostWorld(wireFormat: typeof createWireFormat): void {
  if (window !== top) return;
  const world = globalThis as unknown as HostWorld;
  const wire = wireFormat({ encode: (bytes) => bytes.toBase64(), decode: (text) => Uint8Array.fromBase64(text) });
  const send = (message: PageMessage) => world.hostSend(wire.write(message));

  function relayMessages(): void {
    const { port1: port, port2: pagePort } = new MessageChannel();
    world.receive = (text) => port.postMessage(wire.read(text));
    world.download = async (path) => world.receive(await (await fetch(path)).text());
    port.onmessage = ({ data: { id, kind, values } }: MessageEvent<PageRequest>) => {
      try {
        send({ type: 'request', id, kind, values });
      } catch (error) {
        port.postMessage({ type: 'reply', id, reply: { ok: false, message: (error as Error).message } });
      }
    };
    // Synchronous, so the bridge has the port before the first page script runs.
    dispatchEvent(new MessageEvent('host-port', { ports: [pagePort] }));
  }

  function holdThePage(): void {
    let reload: NavigateEvent | null = null;
    function judge(event: NavigateEvent): void {
      if (event.navigationType === 'reload') reload = event;
      else if (!event.destination.sameDocument) event.preventDefault();
    }
    /** The "leave this page?" prompt goes to the host, which can then keep a window that the user closes. */
    function askBeforeClosing(event: Event): void {
      if (!reload || reload.defaultPrevented) event.preventDefault();
      reload = null;
    }
    navigation.addEventListener('navigate', judge, { capture: true });
    addEventListener('beforeunload', askBeforeClosing, { capture: true });
  }

  /** `app-region: drag` does nothing in a browser's window. */
  function reportDragging(): void {
    let grip: { x: number; y: number } | null = null;
    function regionOf(element: Element | null): string {
      if (!element) return 'none';
      const own = getComputedStyle(element).getPropertyValue('-webkit-app-region');
      return own === 'none' ? regionOf(element.parentElement) : own;
    }
    function press({ isTrusted, button, target, pointerId, clientX, clientY }: PointerEvent): void {
      if (!isTrusted || button !== 0 || !(target instanceof Element) || regionOf(target) !== 'drag') return;
      grip = { x: clientX, y: clientY };
      target.setPointerCapture(pointerId);
    }
    function move({ isTrusted, screenX, screenY }: PointerEvent): void {
      if (grip && isTrusted) send({ type: 'drag', x: Math.round(screenX - grip.x), y: Math.round(screenY - grip.y) });
    }
    addEventListener('pointerdown', press, { capture: true });
    addEventListener('pointermove', move, { capture: true });
    addEventListener('lostpointercapture', () => (grip = null), { capture: true });
  }

  function offerWakeLock(): void {
    let wanted = false;
    let lock: Promise<WakeLockSentinel | null> | null = null;
    function renew(): void {
      void lock?.then((held) => held?.release());
      // A hidden page is refused, and loses the lock that it had: hence the listener below.
      lock = wanted ? navigator.wakeLock.request('screen').catch(() => null) : null;
    }
    document.addEventListener('visibilitychange', renew);
    world.keepAwake = (on) => {
      wanted = on;
      renew();
    };
  }

  relayMessages();
  holdThePage();
  reportDragging();
  offerWakeLock();
}

/**
 * Here the page can later replace any built-in. So whatever is used after the start is taken now, the tables have no
 * prototype, and nothing is iterated, spread or turned into JSON.
 */
function pageWorld(bridge: BridgeScript): void {
  if (window !== top) return;
  const { Promise, Error, reportError } = globalThis;
  const { apply } = Reflect;
  const dataOf = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data')!.get!;
  const postTask = scheduler.postTask.bind(scheduler);
  const waiting: Record<number, (reply: Reply) => void> = Object.create(null);
  const subscriptions: Record<number, { kind: string; callback: (payload: unknown) => void }> = Object.create(null);
  let lastId = 0;

  function deliver(message: HostMessage): void {
    if (message.type === 'reply') {
      waiting[message.id]?.(message.reply);
      delete waiting[message.id];
      return;
    }
    for (const id in subscriptions) {
      const { kind, callback } = subscriptions[id]!;
      try {
        if (kind === message.kind) callback(message.payload);
      } catch (error) {
        reportError(error);
      }
    }
  }

  function channelOver(port: MessagePort): BridgeChannel {
    const post: (request: PageRequest) => void = port.postMessage.bind(port);
    port.onmessage = (event) => {
      const message = apply(dataOf, event, []) as HostMessage;
      // In a task of its own: page code that ran within this one would find the port as `window.event.target`.
      void postTask(() => deliver(message));
    };
    return {
      request: (kind, ...values) =>
        new Promise((resolve, reject) => {
          const id = ++lastId;
          post({ type: 'request', id, kind, values });
          waiting[id] = (reply) => (reply.ok ? resolve(reply.value) : reject(new Error(reply.message)));
        }),
      listen(kind, callback) {
        const id = ++lastId;
        subscriptions[id] = { kind, callback };
        return () => delete subscriptions[id];
      },
    };
  }

  function expose(event: Event): void {
    const members = bridge.members(channelOver((event as MessageEvent).ports[0]!));
    Object.defineProperty(globalThis, bridge.name, { value: Object.freeze(members), enumerable: true });
  }
  addEventListener('host-port', expose, { once: true });
}

export const hostWorldScript = `(${String(hostWorld)})(${String(createWireFormat)})`;

/** Takes a built bridge script, which declares `bridge`. Strict mode hides our functions from `caller`. */
export const pageWorldScript = (builtBridge: string) =>
  `(() => { 'use strict';\n${builtBridge}\n;(${String(pageWorld)})(bridge); })()`;
