// All that the work on one comment or reply may touch: the host's ports, the run's rules and figures, and the room.
import type { BoundedSet } from '../../shared/bounded.ts';
import type { PublicChatEventDetails, PublicChatEventKind } from '../../shared/public-chat/public-chat-events.ts';
import type { PublicChatReplyPolicy } from '../rules/reply-policy.ts';
import type { PublicChatSendGuard } from '../rules/send-guard.ts';
import type { PublicChatTranslationGuard } from '../rules/translation-guard.ts';
import type { createBoundedTaskQueue } from './bounded-task-queue.ts';
import type { ChatFigures } from './chat-figures.ts';
import type { ChatPorts } from './chat-ports.ts';
import type { ChatRoom } from './chat-room.ts';
import type { KeyVerdicts } from './key-verdicts.ts';

export type Emit = <Kind extends PublicChatEventKind>(kind: Kind, detail: PublicChatEventDetails[Kind]) => void;

export interface RunContext {
  readonly ports: ChatPorts;
  readonly emit: Emit;
  readonly figures: ChatFigures;
  readonly translationGuard: PublicChatTranslationGuard;
  readonly keys: KeyVerdicts;
  /** The ids of the comments that got a reply, also in earlier runs: the relay may repeat them at the next start. */
  readonly answered: BoundedSet<string>;
  /** The ids under which the room has echoed our replies. Repeated later, one would read like a viewer's question. */
  readonly echoes: BoundedSet<string>;
}

export interface RoomScope extends RunContext {
  readonly policy: PublicChatReplyPolicy;
  readonly sendGuard: PublicChatSendGuard;
  readonly isPaused: () => boolean;
  readonly queue: ReturnType<typeof createBoundedTaskQueue>;
  /** Aborted when the run ends. What ends after that is neither told nor counted. */
  readonly signal: AbortSignal;
  readonly room: ChatRoom;
  /** False while the line is lost, and for good once another room was entered. */
  readonly isConnected: () => boolean;
}
