// The first checks of a start: what the account has agreed to, and whether other work is in the way.
import type { SessionControlPorts } from '../../ports.ts';
import type { StartRequest } from './start-request.ts';

export interface Consents {
  readonly aiOpeningSwitchedOff: boolean;
}

export async function checkAccount(
  { membership: { compliance }, settings }: SessionControlPorts,
  request: StartRequest,
): Promise<Consents> {
  if (request.rehearsal === true) throw new Error('试讲功能已下线，请使用正常翻译。');
  await compliance.assertAgreements();
  const { consents } = await compliance.getConsents();
  if (settings.current().publicChat.enabled) await compliance.assertConsent('vodivezi_channel');
  return { aiOpeningSwitchedOff: consents.some((row) => row.consent_type === 'explicit_label_off' && row.active) };
}

/** Refuses while imports or memory settings are running. An import that only waits for its commit is dropped. */
export function clearTheWay({ memory, products }: SessionControlPorts): void {
  if (memory.materialsBusy()) throw new Error('请先完成或取消商品资料处理，再开始同传');
  if (products.importBusy()) throw new Error('请先完成或取消商品资料识别，再开始同传');
  products.dropPendingImport();
  if (memory.contextControlBusy()) throw new Error('请先完成或取消本场记忆设置或接口检查，再开始同传');
}
