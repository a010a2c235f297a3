// Counting a platform session's tokens and reporting them, so that none is lost and none is charged twice.
import { SingleFlight } from '../../shared/async.ts';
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

const BILLED = ['audioInput', 'textOutput', 'audioOutput'] as const;
type Tokens = Record<(typeof BILLED)[number], number>;

const noTokens = (): Tokens => ({ audioInput: 0, textOutput: 0, audioOutput: 0 });

function tokensOf(value: unknown): Tokens {
  const usage = orElse(providerUsage, null)(value);
  const readable =
    usage &&
    isItemised(usage.input_tokens, usage.input_tokens_details) &&
    isItemised(usage.output_tokens, usage.output_tokens_details);
  if (!readable) throw codedError('DIRECT_USAGE_INVALID');
  const { input_tokens_details: input, output_tokens_details: output } = usage;
  return { audioInput: input.audio_tokens, textOutput: output.text_tokens, audioOutput: output.audio_tokens };
}

export interface UsageRequests {
  heartbeat(report: UsageReport): Promise<UsageAcknowledgement>;
  /** `renumbered` is for a service that refuses the first, because it already has a report of that number. */
  stop(report: UsageReport, renumbered?: UsageReport): Promise<UsageAcknowledgement | null>;
}

export function createUsageMeter(sessionId: string, requests: UsageRequests) {
  const totals = noTokens();
  let acknowledged = 0;
  let unacknowledged: UsageReport | null = null;
  let finalReports: [UsageReport, UsageReport?] | null = null;
  const reporting = new SingleFlight<UsageAcknowledgement>();

  const reportOf = (sequence: number): UsageReport => ({
    session_id: sessionId,
    sequence,
    usage: {
      audio_input_token: String(totals.audioInput),
      text_output_token: String(totals.textOutput),
      audio_output_token: String(totals.audioOutput),
    },
  });

  /** The service may have accepted a report whose response was lost, so that report is sent again unchanged. */
  async function send(): Promise<UsageAcknowledgement> {
    const acknowledgement = await requests.heartbeat((unacknowledged ??= reportOf(acknowledged + 1)));
    unacknowledged = null;
    acknowledged++;
    return acknowledgement;
  }

  const report = () => reporting.run(send);

  return {
    report,

    /**
     * Returns the counter for one provider connection. The `usage` of a "response.done" is the running total of its
     * connection, so only its growth is added. The counter throws "DIRECT_USAGE_INVALID" when it cannot read one.
     */
    connectionCounter(): (usage: unknown) => void {
      const counted = noTokens();
      return (usage) => {
        const running = tokensOf(usage);
        for (const kind of BILLED) {
          const growth = Math.max(0, running[kind] - counted[kind]);
          counted[kind] += growth;
          totals[kind] += growth;
        }
      };
    },

    /**
     * Sends the final report; after a failure the same one again. It does not wait for an unacknowledged report, whose
     * tokens it includes: against a silent service that would cost a second time-out. It takes that report's number,
     * because the service accepts no gap, or the next one if the service has that report.
     */
    settle() {
      finalReports ??= [reportOf(acknowledged + 1), unacknowledged ? reportOf(acknowledged + 2) : undefined];
      return requests.stop(...finalReports);
    },
  };
}
