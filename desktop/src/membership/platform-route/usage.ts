// Counting a platform session's tokens and reporting them, so that none is lost and none is charged twice.
import { codedError } from '../../shared/errors.ts';
import type { QwenUsage } from '../../shared/providers/realtime-events.ts';
import { optional, orElse, record, whole } from '../../shared/readers.ts';
import type { UsageReport } from './contract.ts';
import type { UsageAcknowledgement } from './replies.ts';

const tokens = optional(whole(), 0);
const details = record({ text_tokens: tokens, audio_tokens: tokens });

const providerUsage = record({
  input_tokens: whole(),
  output_tokens: whole(),
  input_tokens_details: details,
  output_tokens_details: details,
} satisfies Partial<Record<keyof QwenUsage, unknown>>);

/**
 * If the known details do not add up to the total, the provider uses other field names and tokens would go unmetered.
 */
const isItemised = (total: number, { text_tokens, audio_tokens }: ReturnType<typeof details>) =>
  total === 0 || text_tokens + audio_tokens > 0;

function tokensOf(value: unknown) {
  const usage = orElse(providerUsage, null)(value);
  const readable =
    usage &&
    isItemised(usage.input_tokens, usage.input_tokens_details) &&
    isItemised(usage.output_tokens, usage.output_tokens_details);
  if (!readable) throw codedError('DIRECT_USAGE_INVALID');
  return { input: usage.input_tokens_details, output: usage.output_tokens_details };
}

export interface UsageRequests {
  heartbeat(report: UsageReport): Promise<UsageAcknowledgement>;
  stop(report: UsageReport): Promise<UsageAcknowledgement | null>;
}

export function createUsageMeter(sessionId: string, requests: UsageRequests) {
  const totals = { audioInput: 0, textOutput: 0, audioOutput: 0 };
  let sequence = 0;
  let unacknowledged: UsageReport | null = null;
  let finalReport: UsageReport | null = null;
  let flight: Promise<UsageAcknowledgement> | null = null;

  const nextReport = (): UsageReport => ({
    session_id: sessionId,
    sequence: ++sequence,
    usage: {
      audio_input_token: String(totals.audioInput),
      text_output_token: String(totals.textOutput),
      audio_output_token: String(totals.audioOutput),
    },
  });

  /** The service may have accepted a report whose response was lost, so that report is sent again unchanged. */
  async function send(): Promise<UsageAcknowledgement> {
    const acknowledgement = await requests.heartbeat((unacknowledged ??= nextReport()));
    unacknowledged = null;
    return acknowledgement;
  }

  const report = () => (flight ??= send().finally(() => (flight = null)));

  return {
    report,

    /** Takes the `usage` of a "response.done"; throws "DIRECT_USAGE_INVALID" when it cannot be read. */
    add(usage: unknown): void {
      const { input, output } = tokensOf(usage);
      totals.audioInput += input.audio_tokens;
      totals.textOutput += output.text_tokens;
      totals.audioOutput += output.audio_tokens;
    },

    /** Sends the final report. After a failure, the next call sends the same report again. */
    async settle(): Promise<UsageAcknowledgement | null> {
      // Sent only to avoid a gap in the sequence numbers: the final totals include that report's tokens anyway.
      if (unacknowledged && !finalReport) await report().catch(() => {});
      return requests.stop((finalReport ??= nextReport()));
    },
  };
}
