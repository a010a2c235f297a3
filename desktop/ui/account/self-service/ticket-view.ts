// How a support ticket is worded, and what its text must be like.
import type { Ticket } from '../../../src/shared/membership/membership-types.ts';
import { TICKET_LIMITS } from '../../../src/shared/membership/ticket-limits.ts';

export const CATEGORY_LABELS: Readonly<Record<Ticket['category'], string>> = {
  ACCOUNT: '账号问题',
  SERVICE: '翻译服务',
  PAYMENT: '支付问题',
  OTHER: '其他',
  SUPPORT_REPORT: '问题报告',
};

const STATUS_LABELS: ReadonlyMap<string, string> = new Map([
  ['OPEN', '处理中'],
  ['CLOSED', '已关闭'],
]);

export function isClosed(ticket: Ticket): boolean {
  return ticket.status === 'CLOSED';
}

/** The service may use further statuses; they are shown as they come. */
export function ticketStatusLabel({ status }: Ticket): string {
  return STATUS_LABELS.get(status) ?? status;
}

export function ticketSummary(tickets: readonly Ticket[]): string {
  const open = tickets.filter((ticket) => !isClosed(ticket)).length;
  if (tickets.length === 0) return '暂无工单';
  return `共 ${tickets.length} 个，${open > 0 ? `${open} 个未关闭` : '均已关闭'}`;
}

/** Null when the service will take the trimmed text. */
export function bodyProblem({ length }: string): string | null {
  const { minBody, maxBody } = TICKET_LIMITS;
  return length < minBody || length > maxBody ? `请填写 ${minBody}～${maxBody} 个字，现在是 ${length} 个。` : null;
}
