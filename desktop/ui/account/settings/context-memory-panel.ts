// The settings of the context memory ("本场记忆"): its own text connection, and the member's opt-in.
import { Generation } from '../../../src/shared/generation.ts';
import {
  CONTEXT_REGIONS,
  CONTEXT_TEXT_MODEL as contextMemoryDefaultModel,
  DEFAULT_CONTEXT_ENDPOINT as contextMemoryDefaultEndpoint,
  type ContextMemoryConfigurationRecord,
  type ContextMemoryState,
  type ContextMemoryStatusRecord,
} from '../../../src/shared/memory/context-memory.ts';
import { plainIdentifier } from '../../../src/shared/text.ts';
import { setDisabled } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { setOptions, setText, setValue } from '../../dom/update.ts';
import { errorText, readStringField } from '../../messages/user-message.ts';
import { writeMessage } from '../../state/message-line.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';

const STATE_TEXTS: Readonly<Record<ContextMemoryState, string>> = {
  disabled: '未开启',
  idle: '已开启，等待开播',
  preparing: '正在准备',
  ready: '本场记忆运行中',
  unconfigured: '尚未保存接口',
  failed: '暂不可用，同传不受影响',
};

/**
 * The endpoint is left out because `show` takes it as an argument of its own, so `DISABLED` can do
 * without one.
 */
interface Configuration extends Pick<ContextMemoryConfigurationRecord, 'enabled' | 'configured'> {
  readonly status: Pick<ContextMemoryStatusRecord, 'state'>;
}
/**
 * Shown before the first answer and again after a reset. As `configured` is false, the switch and
 * the remove and test buttons stay locked with it.
 */
const DISABLED: Configuration = { enabled: false, configured: false, status: { state: 'disabled' } };

/** The host's new configuration, and what to tell the seller. */
type Outcome = readonly [ContextMemoryConfigurationRecord, text: string];

export function createContextMemoryPanel({
  host,
  elements,
  state: { account, live, settings },
}: Pick<SettingsPanelPorts, 'host' | 'elements' | 'state'>) {
  // Advanced by every request and by a reset, so that of several overlapping answers only the one
  // to the latest request counts.
  const requests = new Generation();
  let contextMemoryConfig = DISABLED;
  let contextMemoryBusy = false;

  function renderContextMemoryControls(): void {
    const { enabled, configured, status } = contextMemoryConfig;
    // Two degrees of locking: a running action or a missing account blocks every control, while a
    // session blocks all but switching off. A seller who switches the memory off in mid-session
    // therefore cannot switch it on again until the session ends: `enabled` is then false, and
    // `locked` is still true.
    const unavailable = contextMemoryBusy || account.signedInAccountId === null;
    const locked = unavailable || live.runningOrStarting;
    elements.contextMemoryEnabled.checked = enabled;
    setText(elements.contextMemoryStatus, STATE_TEXTS[status.state]);
    // It can always be switched off, also during a session.
    setDisabled(elements.contextMemoryEnabled, enabled ? unavailable : locked || !configured);
    // These do not ask for `configured`, since the first connection has to be entered through
    // them.
    for (const control of [elements.contextMemoryRegion, elements.contextMemoryApiKey, elements.contextMemorySave])
      setDisabled(control, locked);
    for (const button of [elements.contextMemoryRemove, elements.contextMemoryTest])
      setDisabled(button, locked || !configured);
  }

  function show(configuration: Configuration, endpoint: string): void {
    contextMemoryConfig = configuration;
    setOptions(elements.contextMemoryRegion, CONTEXT_REGIONS, endpoint);
    // The model is not a choice: the field shows the same constant that `save` sends, whatever the
    // record holds.
    setValue(elements.contextMemoryModel, contextMemoryDefaultModel);
    renderContextMemoryControls();
  }

  function applyContextMemoryConfiguration(record: ContextMemoryConfigurationRecord): void {
    settings.patch({ contextMemoryEnabled: record.enabled });
    show(record, record.endpoint);
  }

  function showFailure(error: unknown): void {
    const line = elements.contextMemoryMessage;
    // Not the tone "error": the lookup does not know this text, and would replace it.
    if (readStringField(error, 'message') === 'LIVE_CONTEXT_TEXT_CONFIG_INVALID')
      writeMessage(line, '本场记忆的服务区域或模型无效，请重新选择服务区域后再保存。', 'warning');
    else writeMessage(line, errorText(error), 'error');
  }

  /** Applies the outcome, unless a later request or another account came meanwhile. */
  async function request(ask: () => Promise<Outcome>, whenAnswered = () => {}): Promise<void> {
    // Both marks are taken before the host is asked. The first goes stale with a later request or
    // a reset, the second with a change of account.
    const mark = requests.advance();
    const context = account.capturePageContext();
    const isCurrent = () => mark.isCurrent() && account.isAccountUnchanged(context);
    try {
      const [record, text] = await ask();
      if (!isCurrent()) return;
      applyContextMemoryConfiguration(record);
      writeMessage(elements.contextMemoryMessage, text, 'success');
    } catch (error) {
      // A stale failure is dropped as silently as a stale success, so it cannot write over the
      // message of a newer request.
      if (isCurrent()) showFailure(error);
    } finally {
      // Asks for the mark alone: the busy lock must be lifted even if the account changed without
      // a reset. If a reset was followed by a new action, the old answer fails this test and
      // leaves the new action's lock in place.
      if (mark.isCurrent()) whenAnswered();
    }
  }

  function setBusy(busy: boolean): void {
    contextMemoryBusy = busy;
    renderContextMemoryControls();
  }

  async function runContextMemoryAction(action: () => Promise<Outcome>): Promise<void> {
    // A second click is dropped, not queued.
    if (contextMemoryBusy) return;
    // Started before the redraw, which puts the switch back to the stored value.
    const answered = request(action, () => setBusy(false));
    // `request` runs without a pause up to the host call, so `toggle` has read the switch and
    // `save` the key before this redraw. The unlocking cannot come first, because the `await` in
    // `request` yields even when the answer is already there.
    setBusy(true);
    await answered;
  }

  async function save(): Promise<Outcome> {
    const apiKey = plainIdentifier(elements.contextMemoryApiKey.value);
    const endpoint = elements.contextMemoryRegion.value;
    // Emptied before the host answers, so the key does not linger in the form. After a cancelled
    // or failed host call it has to be typed again.
    setValue(elements.contextMemoryApiKey, '');
    const reply = await host.saveContextMemoryConnection({ endpoint, model: contextMemoryDefaultModel, apiKey });
    // A cancel is a normal reply that carries a configuration, so it is drawn and reported on the
    // same path as a save.
    return [reply.configuration, reply.canceled ? '已取消，接口没有改变。' : '本场记忆接口已加密保存。'];
  }

  async function toggle(): Promise<Outcome> {
    const record = await host.setContextMemoryEnabled(elements.contextMemoryEnabled.checked);
    // The text follows the host's record, not the click: if true was asked and the record says
    // false, the redraw also clears the tick.
    return [record, record.enabled ? '本场记忆已开启。' : '本场记忆未开启。'];
  }

  async function remove(): Promise<Outcome> {
    const record = await host.removeContextMemoryConnection();
    // A record that is still configured means that the connection was not removed, which is told
    // as a cancel.
    return [record, record.configured ? '已取消，接口没有改变。' : '本场记忆接口已删除。'];
  }

  async function test(): Promise<Outcome> {
    const { configuration, latencyMs } = await host.testContextMemoryConnection();
    return [configuration, `接口检查通过，用时 ${latencyMs} 毫秒。`];
  }

  return {
    applyContextMemoryConfiguration,
    renderContextMemoryControls,
    applyContextMemoryStatus(status: ContextMemoryStatusRecord): void {
      if (account.signedInAccountId === null) return;
      // Replaces the status alone and leaves the generation as it is, so the answer to a running
      // request still applies.
      contextMemoryConfig = { ...contextMemoryConfig, status };
      renderContextMemoryControls();
    },
    async loadContextMemoryConfiguration(): Promise<void> {
      // Skipped during an action: a load would advance the generation, the action's answer would
      // count as stale, and its busy lock would never be lifted.
      if (!contextMemoryBusy) await request(async () => [await host.getContextMemoryConfiguration(), '']);
    },
    resetContextMemoryPanel(): void {
      // Outdates the answers still under way, so none can fill the panel for the next account.
      // Their unlocking is skipped as well, which is why the busy flag is cleared by hand below.
      requests.advance();
      contextMemoryBusy = false;
      setValue(elements.contextMemoryApiKey, '');
      writeMessage(elements.contextMemoryMessage, '');
      show(DISABLED, contextMemoryDefaultEndpoint);
    },
    listeners: [
      on(elements.contextMemorySave, 'click', () => runContextMemoryAction(save)),
      on(elements.contextMemoryEnabled, 'change', () => runContextMemoryAction(toggle)),
      on(elements.contextMemoryRemove, 'click', () => runContextMemoryAction(remove)),
      on(elements.contextMemoryTest, 'click', () => runContextMemoryAction(test)),
    ],
  };
}
