// The real service and translator, over TLS against the stand-ins, on a clock that the test moves.
import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import type { WebSocket } from 'ws';
import { STAND_IN_COOKIE } from '../../../../stand-ins/chat-relay/server.ts';
import { STAND_IN_KEY } from '../../../../stand-ins/network/routes.ts';
import { startStandIns } from '../../../../stand-ins/network/start-stand-ins.ts';
import { until } from '../../base/testing/until.ts';
import type { PublicChatEvent, PublicChatEventKind } from '../../shared/public-chat/public-chat-events.ts';
import type { PublicChatSettings } from '../../shared/public-chat/public-chat-settings.ts';
import type { ChatConnectionState } from '../../shared/public-chat/public-chat-status.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import type { PlainRecord } from '../../shared/values.ts';
import { sanitizePublicChatSettings } from '../public-chat-settings.ts';
import { socketClassOf } from '../relay/socket-class.ts';
import type { PublicChatOptions } from '../service/chat-ports.ts';
import { createVodIveziPublicChatService } from '../service/vodivezi-public-chat.ts';
import { createQwenPublicChatTranslator } from '../translation/public-chat-translation.ts';

export async function chatRig(
  t: TestContext,
  block: Partial<PublicChatSettings> = {},
  options: Partial<PublicChatOptions> = {},
  { pings = false } = {},
) {
  const { chatRelay: relay, text: model, network, close } = await startStandIns();
  const clock = new ManualClock();
  const events: PublicChatEvent[] = [];
  const lines: WebSocket[] = [];
  const records: { type: string; detail?: PlainRecord }[] = [];
  const settings = sanitizePublicChatSettings({ enabled: true, autoReplyEnabled: true, channel: 'Shop.One', ...block });
  const shared = {
    fetch: network.fetch,
    timers: clock,
    now: clock.now,
    logger: (type: string, detail?: PlainRecord) => void records.push({ type, detail }),
  };
  const translator = createQwenPublicChatTranslator({
    ...shared,
    getCredentials: async () => ({ apiKey: STAND_IN_KEY }),
    getConfig: () => ({}),
  });
  const service = createVodIveziPublicChatService({
    ...shared,
    translator,
    WebSocketImpl: socketClassOf((...values) => {
      const line = network.dial(...values);
      lines.push(line);
      // A clock that jumps leaves no time for the answers, and the line would seem dead.
      return pings ? line : Object.assign(line, { ping() {} });
    }),
    async requireConsent() {},
    getScope: () => 'member',
    getSettings: () => settings,
    getTargetLanguage: () => 'en',
    getCredentials: async () => ({ apiKey: STAND_IN_KEY, sessionCookie: STAND_IN_COOKIE }),
    onEvent: (event) => events.push(event),
    ...options,
  });
  t.after(async () => {
    service.stop();
    await clock.advance(0);
    await close();
    assert.equal(clock.pendingTimers, 0);
    assert.doesNotMatch(JSON.stringify([events, records]), /stand-in/);
  });

  const details = <Kind extends PublicChatEventKind>(kind: Kind) =>
    events.filter((event) => event.kind === kind).map(({ detail }) => detail as PublicChatEvent<Kind>['detail']);
  const reach = (state: ChatConnectionState) => until(() => service.snapshot().connectionState === state);

  return {
    service,
    translator,
    relay,
    model,
    clock,
    /** The service's sockets, in their order. */
    lines,
    details,
    reach,
    forgetNotes: () => void (events.length = records.length = 0),
    logged: (type: string) =>
      records.filter((record) => record.type === `public_chat.${type}`).map(({ detail }) => detail),
    async connect(): Promise<void> {
      await service.start();
      await reach('connected');
    },
    /** Resolves with the comment's id once its translation has ended. */
    async hear(comment: string, viewer?: string): Promise<string> {
      const before = details('chat').length;
      relay.say(comment, viewer);
      const { id } = await until(() => details('chat').find(({ text }, index) => index >= before && text === comment));
      await until(() => details('translation').some((translation) => translation.id === id));
      return id;
    },
  };
}
