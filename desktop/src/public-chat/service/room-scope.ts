// All that the work on one comment or reply may touch: the host's ports, the run's rules and figures, and the room.
import type { PublicChatEventDetails, PublicChatEventKind } from '../../shared/public-chat/public-chat-events.ts';
import type { PublicChatReplyPolicy } from '../rules/reply-policy.ts';
import type { PublicChatSendGuard } from '../rules/send-guard.ts';
import type { PublicChatTranslationGuard } from '../rules/translation-guard.ts';
import type { ChatFigures } from './chat-figures.ts';
import type { ChatPorts } from './chat-ports.ts';
import type { ChatRoom } from './chat-room.ts';

export type Emit = <Kind extends PublicChatEventKind>(kind: Kind, detail: PublicChatEventDetails[Kind]) => void;

export interface RunContext {
  readonly ports: ChatPorts;
  readonly emit: Emit;
  readonly figures: ChatFigures;
  readonly translationGuard: PublicChatTranslationGuard;
}

export interface RoomScope extends RunContext {
  readonly policy: PublicChatReplyPolicy;
  readonly sendGuard: PublicChatSendGuard;
  readonly isPaused: () => boolean;
  readonly room: ChatRoom;
}
