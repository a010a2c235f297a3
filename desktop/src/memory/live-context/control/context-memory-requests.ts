// The bridge's members for the context memory's settings panel, and the questions that the seller must confirm.
import type { BridgeHandlers, RequestOf } from '../../../shared/bridge/bridge-sides.ts';
import { CONTEXT_MEMORY_BUSY } from '../../../shared/memory/context-memory.ts';
import type { LiveContextTextConfig } from '../live-context-text-config.ts';
import { checkConnection } from './connection-check.ts';
import type { ContextMemory } from './context-memory-control.ts';
import type { ContextMemoryPorts, ContextQuestion } from './ports.ts';
import { checkedContextConfig } from './text-model.ts';

/**
 * Written both when the memory is switched off and when the connection is removed. The owner hash
 * is emptied with the flag, so no account stays on record as having opted in.
 */
const OPTED_OUT = { contextMemoryEnabled: false, contextMemoryOwnerHash: '' };

/**
 * Only the host name of the endpoint is shown. The URL constructor throws on text that is no
 * absolute address, so pass a config that checkedContextConfig has returned.
 */
const saveQuestion = ({ endpoint, model }: LiveContextTextConfig): ContextQuestion => ({
  title: '保存本场记忆接口',
  message: '将独立文本接口加密保存在当前会员账号下？',
  detail: [
    model,
    `服务地址：${new URL(endpoint).hostname}`,
    '不会复用语音密钥。保存不会调用模型；主动开启后，会向此接口发送本场定稿原文和已批准的商品资料用于整理，并产生接口费用。',
  ].join('\n'),
  verb: '加密保存',
});

const SWITCH_ON_QUESTION: ContextQuestion = {
  title: '启用本场记忆',
  message: '从下次开始同传时，启用本场记忆整理？',
  detail:
    '整理使用单独的千问文本接口，会发送本场定稿原文及已批准的商品资料并产生费用。它不纠正主播、不改译文、不自动回复公屏；关闭或停场会清空临时记忆。',
  verb: '启用',
};

const TEST_QUESTION: ContextQuestion = {
  title: '检查真实文本接口',
  message: '使用一条软件自带的虚构商品说明，调用一次千问文本模型？',
  detail:
    '会产生少量接口费用。不发送你的直播内容或商品资料，不启动语音、不发送公屏消息。通过只代表这次接口及简单提取可用，不代表直播准确性已经验收。',
  verb: '调用一次',
};

/** Throws when a stop, another member or a session has overtaken the action. It follows every wait. */
type Check = () => void;

export function createContextMemoryRequests(ports: ContextMemoryPorts, memory: ContextMemory) {
  const { contextMemoryConfiguration, stopContextMemory, textModel } = memory;
  // Shared by the save, remove, switch-on and test actions, so that one runs at a time. A second
  // one is refused, not queued.
  let busy = false;

  async function contextMemoryControl<Result>(action: (check: Check) => Promise<Result>): Promise<Result> {
    if (busy || ports.isRuntimeBusy()) throw new Error(CONTEXT_MEMORY_BUSY);
    if (!ports.accountScope()) throw new Error('请先登录会员账号');
    // Marked before the first wait, so every later check compares against the moment when the
    // action began.
    const state = memory.markState();
    busy = true;
    try {
      // The await matters: without it the finally block would clear the busy flag at the action's
      // first wait, while its dialog or request was still open.
      return await action(() => {
        if (!state.isCurrent() || ports.isRuntimeBusy()) throw new Error('状态已变化，本场记忆操作已取消');
      });
    } finally {
      busy = false;
    }
  }

  // The check also follows a refusal, so an answer to a dialog that was overtaken in the meantime
  // throws instead of returning false.
  async function ask(question: ContextQuestion, check: Check): Promise<boolean> {
    const confirmed = await ports.confirm(question);
    check();
    return confirmed;
  }

  /** Returns the stored connection, with the tokenizer loaded for it. */
  async function prepareStoredConnection(check: Check) {
    const connection = await memory.readConnection();
    check();
    if (!connection) throw new Error('请先保存独立文本接口');
    textModel.prepareContextTokenizer();
    return connection;
  }

  /** A stored key never goes to another region than the one for which it was entered. */
  async function storedKeyFor({ endpoint, model }: LiveContextTextConfig, check: Check) {
    // Endpoint and model must both match the stored record. A changed endpoint with an empty key
    // field therefore throws instead of reusing the old key.
    const stored = await ports.connection.read();
    check();
    if (stored?.endpoint === endpoint && stored.model === model) return stored.apiKey;
    throw new Error('首次配置或更换服务区域时，请重新填写独立文本 API Key');
  }

  async function save(request: RequestOf<'saveContextMemoryConnection'>, check: Check) {
    const config = checkedContextConfig(request ?? {});
    // A key that is missing, empty or no string counts as not given, and the stored one is looked
    // up instead.
    const givenKey = typeof request?.apiKey === 'string' ? request.apiKey : '';
    const connection = ports.connection.normalize({
      ...config,
      apiKey: givenKey || (await storedKeyFor(config, check)),
    });
    const confirmed = await ask(saveQuestion(config), check);
    if (confirmed) {
      // Loaded before the write, so a tokenizer that fails to load leaves the stored connection as
      // it was.
      textModel.prepareContextTokenizer();
      await ports.connection.save(connection);
      check();
      // Stays behind the last check, because a stop makes later checks of the same action throw.
      stopContextMemory(ports.optIn().contextMemoryEnabled ? 'idle' : 'disabled');
    }
    return { canceled: !confirmed, configuration: await contextMemoryConfiguration() };
  }

  function optOut(state: 'disabled' | 'unconfigured') {
    stopContextMemory(state);
    ports.saveOptIn(OPTED_OUT);
    return contextMemoryConfiguration();
  }

  // If the removal fails or is overtaken, the opt-in is left untouched.
  async function remove(check: Check) {
    await ports.connection.remove();
    check();
    return optOut('unconfigured');
  }

  async function switchOn(check: Check) {
    // Connection and tokenizer come first, so the seller is not asked to confirm something that
    // cannot start.
    await prepareStoredConnection(check);
    const confirmed = await ask(SWITCH_ON_QUESTION, check);
    if (confirmed)
      ports.saveOptIn({ contextMemoryEnabled: true, contextMemoryOwnerHash: memory.contextMemoryOwnerHash() });
    memory.publishContextMemoryStatus(confirmed ? 'idle' : undefined);
    return contextMemoryConfiguration();
  }

  async function test(check: Check) {
    const connection = await prepareStoredConnection(check);
    // A refusal throws here, while a refused save returns normally with canceled set.
    if (!(await ask(TEST_QUESTION, check))) throw new Error('已取消真实接口检查');
    const passed = await checkConnection(ports, memory, { connection, check });
    return { configuration: await contextMemoryConfiguration(), ...passed };
  }

  const handlers = {
    getContextMemoryConfiguration: () => contextMemoryConfiguration(),
    saveContextMemoryConnection: (request) => contextMemoryControl((check) => save(request, check)),
    removeContextMemoryConnection: () => contextMemoryControl(remove),
    setContextMemoryEnabled(enabled) {
      // Checked by type, so a truthy value such as 1 or "false" cannot switch the memory on.
      if (typeof enabled !== 'boolean') throw new Error('本场记忆开关值无效');
      // Switching off waits for nothing: it must work during a session, and it overtakes every other action.
      return enabled ? contextMemoryControl(switchOn) : optOut('disabled');
    },
    testContextMemoryConnection: () => contextMemoryControl(test),
  } satisfies Partial<BridgeHandlers>;

  // Handed out as a function, since a plain value would freeze the flag at false.
  return Object.freeze({ handlers, contextControlBusy: () => busy });
}

export type ContextMemoryRequests = ReturnType<typeof createContextMemoryRequests>;
