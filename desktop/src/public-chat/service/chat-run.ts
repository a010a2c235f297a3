// One run of the public chat, from its start to its stop: the reply rules, the connection, and the current room.
import type { PublicChatSettings } from '../../shared/public-chat/public-chat-settings.ts';
import { RoomConnection } from '../relay/room-connection.ts';
import { validateVodIveziCredentials } from '../relay/vodivezi-credentials.ts';
import { createPublicChatReplyPolicy } from '../rules/reply-policy.ts';
import { createPublicChatSendGuard } from '../rules/send-guard.ts';
import { checkConsent } from './chat-ports.ts';
import { ChatRoom } from './chat-room.ts';
import { receiveComment } from './incoming-comments.ts';
import type { RoomScope, RunContext } from './room-scope.ts';

export function createChatRun(context: RunContext, settings: PublicChatSettings) {
  const { ports, figures, emit } = context;
  const { now } = ports;
  const sendGuard = createPublicChatSendGuard({ settings, now });
  const policy = createPublicChatReplyPolicy({ settings, now, sendGuard });
  let paused = !settings.autoReplyEnabled;
  let scope: RoomScope | null = null;
  const isPaused = () => paused;

  const connection = new RoomConnection({
    ...ports,
    getChannel: () => ports.getSettings().channel,
    async authorize() {
      await checkConsent(ports);
      return validateVodIveziCredentials(await ports.getCredentials());
    },
    goTo(state, error, retryInMs) {
      figures.goTo(state, error);
      if (retryInMs !== undefined) figures.count('reconnectCount');
      emit('status', retryInMs === undefined ? {} : { retryInMs });
    },
    onRoomEntered() {
      scope = { ...context, policy, sendGuard, isPaused, room: new ChatRoom(now) };
      figures.stamp('lastConnectedAt', now());
    },
    onRoomLeft() {
      scope?.room.retire();
      scope = null;
    },
    onComment(comment) {
      if (scope) receiveComment(scope, comment);
    },
  });

  return Object.freeze({
    isPaused,
    setPaused: (value: boolean) => void (paused = value),
    /** Null while no room is confirmed. */
    roomScope: () => scope,
    connect: () => connection.connect(),
    end(reason: string): void {
      connection.close(reason);
      policy.reset();
    },
  });
}

export type ChatRun = ReturnType<typeof createChatRun>;
