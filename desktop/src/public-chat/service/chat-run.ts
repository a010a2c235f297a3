// One run of the public chat, from its start to its stop: the reply rules, the connection, and the current room.
import type { PublicChatSettings } from '../../shared/public-chat/public-chat-settings.ts';
import { RoomConnection } from '../relay/room-connection.ts';
import { validateVodIveziCredentials } from '../relay/vodivezi-credentials.ts';
import { createPublicChatReplyPolicy } from '../rules/reply-policy.ts';
import { createPublicChatSendGuard } from '../rules/send-guard.ts';
import { createBoundedTaskQueue } from './bounded-task-queue.ts';
import { checkConsent } from './chat-ports.ts';
import { ChatRoom } from './chat-room.ts';
import { MAX_TRANSLATION_QUEUE, receiveComment } from './incoming-comments.ts';
import type { RoomScope, RunContext } from './room-scope.ts';

export function createChatRun(context: RunContext, settings: PublicChatSettings) {
  const { ports, figures, keys, emit } = context;
  const { now } = ports;
  // One guard serves the policy and the room scope, so that all replies of the run count against
  // the same limits.
  const sendGuard = createPublicChatSendGuard({ settings, now });
  const policy = createPublicChatReplyPolicy({ settings, now, sendGuard });
  const queue = createBoundedTaskQueue({ concurrency: 3, maximumPending: MAX_TRANSLATION_QUEUE });
  // Belongs to the run, not to a room: moving to another room does not abort work begun in the
  // former one.
  const life = new AbortController();
  let paused = !settings.autoReplyEnabled;
  /** Kept while the line is lost, so that the comments on the screen can still be translated and answered. */
  let scope: RoomScope | null = null;
  let connected = false;
  const isPaused = () => paused;

  function enterRoom(roomId: string): void {
    const room = new ChatRoom(roomId, now);
    // Compares rooms as well as the line. A reply still being translated for a former room sees
    // itself as disconnected, even though the new room is up.
    const isConnected = () => connected && scope?.room === room;
    scope = { ...context, policy, sendGuard, isPaused, queue, signal: life.signal, room, isConnected };
  }

  const connection = new RoomConnection({
    ...ports,
    getChannel: () => ports.getSettings().channel,
    // Consent is checked on each authorization, and before the credentials are read, so a
    // rejection leaves them untouched.
    async authorize() {
      await checkConsent(ports, life.signal);
      return validateVodIveziCredentials(await ports.getCredentials());
    },
    goTo(state, error, retryInMs) {
      figures.goTo(state, error);
      // A given delay, even zero, means that another attempt follows, and only then is a reconnect
      // counted.
      if (retryInMs !== undefined) figures.count('reconnectCount');
      emit('status', retryInMs === undefined ? {} : { retryInMs });
    },
    onRoomEntered(roomId) {
      // Coming back to the same room keeps its scope, and with it the seen ids by which repeated
      // comments are recognized. A different id starts with an empty room.
      if (scope?.room.id !== roomId) enterRoom(roomId);
      connected = true;
      keys.noteWorks('relay');
      figures.stamp('lastConnectedAt', now());
    },
    onLineLost: () => void (connected = false),
    onKeyRefused: (text) => keys.noteRefused('relay', text),
    onDropped: () => void figures.count('droppedCount'),
    // Gives false as long as no room has been entered.
    onComment: (comment) => scope !== null && receiveComment(scope, comment),
  });

  return Object.freeze({
    isPaused,
    // Changes only this run, not the settings. An automatic reply asks again right before posting,
    // so a pause also stops one that is being translated.
    setPaused: (value: boolean) => void (paused = value),
    /** Null while no room is confirmed. */
    roomScope: () => (connected ? scope : null),
    connect: () => connection.connect(),
    noteNetwork: (isUp: boolean) => connection.noteNetwork(isUp),
    // Final, since neither the signal nor the queue can be opened again. Aborting comes first, so
    // that tasks still running find the signal set and report nothing more. Resetting the policy
    // also clears the shared send guard.
    end(reason: string): void {
      life.abort();
      queue.close();
      connection.close(reason);
      policy.reset();
    },
  });
}

export type ChatRun = ReturnType<typeof createChatRun>;
