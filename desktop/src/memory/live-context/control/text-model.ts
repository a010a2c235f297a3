// The text model as the host uses it: the tokenizer, the accepted connections, and an organizer within both budgets.
import { setImmediate as nextTurn } from 'node:timers/promises';
import { codedError } from '../../../shared/errors.ts';
import { CONTEXT_TEXT_MODEL } from '../../../shared/memory/context-memory.ts';
import { MAX_PROMPT_TOKENS } from '../completion-request.ts';
import { createLiveContextOrganizer, messagesFor, type OrganizerRequest } from '../live-context-organizer.ts';
import { createLiveContextTextClient, type TextClientOptions } from '../live-context-text-client.ts';
import { normalizeLiveContextTextConfig } from '../live-context-text-config.ts';
import { countedPieces, createLiveContextTokenizer, type LiveContextTokenizer } from '../live-context-tokenizer.ts';

/** Refuses every other model, because the shipped tokenizer would count it wrongly. */
export function checkedContextConfig({ endpoint, model }: { readonly endpoint?: unknown; readonly model?: unknown }) {
  const config = normalizeLiveContextTextConfig({ endpoint, model });
  if (config.model !== CONTEXT_TEXT_MODEL) throw new Error('请选择本版支持的固定千问文本模型');
  return config;
}

export interface TextModelPorts {
  readonly appPath: string;
  readonly liveSessionId: () => string | null;
}

export function createTextModel({ appPath, liveSessionId }: TextModelPorts) {
  let tokenizer: LiveContextTokenizer | undefined;

  function prepareContextTokenizer(): void {
    if (tokenizer) return;
    // Loading would stop the live sound for most of a second.
    if (liveSessionId() !== null) throw new Error('请在开播前完成本场记忆配置');
    try {
      tokenizer = createLiveContextTokenizer({ appPath });
    } catch (cause) {
      throw new Error('本场记忆计量文件缺失或校验失败，请修复软件后再开启；同传不受影响', { cause });
    }
  }

  function countTokens(text: string): number {
    if (!tokenizer) throw codedError('CONTEXT_TOKENIZER_UNAVAILABLE');
    return tokenizer.countTokens(text);
  }

  /**
   * The organizer counts a whole request or reply in one call, which would stop the live sound for tens of milliseconds.
   * After this it finds every piece counted already.
   */
  async function countAhead(text: string): Promise<void> {
    for (const piece of countedPieces(text)) {
      countTokens(piece);
      await nextTurn();
    }
  }

  /** Each step of a batch gets its own turn of the event loop, between the live sound's. */
  function createOrganizer(clientOptions: TextClientOptions) {
    const client = createLiveContextTextClient(clientOptions);
    const organize = createLiveContextOrganizer({
      countTokens,
      async complete(request) {
        await nextTurn();
        if (!tokenizer || tokenizer.countMessagesTokens(request.messages) > MAX_PROMPT_TOKENS)
          throw codedError('CONTEXT_REQUEST_BUDGET_EXCEEDED');
        await nextTurn();
        const reply = await client.complete(request);
        await countAhead(reply);
        return reply;
      },
    });
    return async (request: OrganizerRequest) => {
      await nextTurn();
      await countAhead(JSON.stringify(messagesFor(request.sources)));
      const result = await organize(request);
      await nextTurn();
      return result;
    };
  }

  return Object.freeze({
    hasTokenizer: () => tokenizer !== undefined,
    prepareContextTokenizer,
    countTokens,
    createOrganizer,
  });
}
