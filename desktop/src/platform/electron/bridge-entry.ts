// Runs in a page's preload script, in an isolated world: the page gets the bridge's members but never `ipcRenderer`.
import { contextBridge, ipcRenderer } from 'electron';
import type { BridgeChannel, BridgeScript } from '../../shared/bridge/bridge-channel.ts';
import type { Reply } from '../request-router.ts';
import { EVENT_CHANNEL, REQUEST_CHANNEL } from './channels.ts';

export function exposeBridge(bridge: BridgeScript): void {
  const subscriptions = new Set<{ kind: string; callback: (payload: unknown) => void }>();
  ipcRenderer.on(EVENT_CHANNEL, (_event, kind: string, payload: unknown) => {
    for (const { callback } of [...subscriptions].filter((subscription) => subscription.kind === kind)) {
      try {
        callback(payload);
      } catch (error) {
        reportError(error);
      }
    }
  });

  const channel: BridgeChannel = {
    async request(kind, ...values) {
      // A failure travels as data, because Electron would put its own words before the host's message.
      const reply: Reply = await ipcRenderer.invoke(REQUEST_CHANNEL, kind, values);
      if (!reply.ok) throw new Error(reply.message);
      return reply.value;
    },
    listen(kind, callback) {
      const subscription = { kind, callback };
      subscriptions.add(subscription);
      return () => void subscriptions.delete(subscription);
    },
  };
  contextBridge.exposeInMainWorld(bridge.name, Object.freeze(bridge.members(channel)));
}
