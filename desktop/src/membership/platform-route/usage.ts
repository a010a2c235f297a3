// Counting a platform session's tokens and reporting them, so that none is lost and none is charged twice.
import { SingleFlight } from '../../shared/async.ts';
import { codedError } from '../../shared/errors.ts';
import type { QwenUsage } from '../../shared/providers/realtime-events.ts';
import { optional, orElse, record, whole } from '../../shared/readers.ts';
import { endsPlatformSale } from '../lease.ts';
import { isRefusal } from '../service/errors.ts';
import type { FinalUsage, UsageReport } from './contract.ts';
import type { UsageAcknowledgement } from './replies.ts';

const tokens = optional(whole(), 0);
const details = optional(record({ text_tokens: tokens, audio_tokens: tokens }), { text_tokens: 0, audio_tokens: 0 });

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
  /** `unanswered` is the report before the final one, if the service may lack it. */
  stop(final: UsageReport, unanswered: UsageReport | null): Promise<UsageAcknowledgement | null>;
}

export function createUsageMeter(sessionId: string, requests: UsageRequests) {
  const totals = noTokens();
  let acknowledged = 0;
  /** The service may have it. It keeps its number and its totals, because new totals under a known number are ignored. */
  let unanswered: UsageReport | null = null;
  let finalUsage: FinalUsage | null = null;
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

  async function deliver(report: UsageReport): Promise<UsageAcknowledgement> {
    unanswered = report;
    const acknowledgement = await requests.heartbeat(report);
    unanswered = null;
    acknowledged = report.sequence;
    return acknowledgement;
  }

  const refusesReport = (error: unknown) => isRefusal(error) && !endsPlatformSale(error);

  async function send(): Promise<UsageAcknowledgement> {
    const repeated = unanswered;
    try {
      return await deliver(repeated ?? reportOf(acknowledged + 1));
    } catch (error) {
      if (!repeated || finalUsage || !refusesReport(error)) throw error;
    }
    // A service may refuse a repeat because it has the first. If it takes no next one either, it lacks the first.
    try {
      return await deliver(reportOf(repeated.sequence + 1));
    } catch (error) {
      if (refusesReport(error)) unanswered = repeated;
      throw error;
    }
  }

  const report = () => reporting.run(send);

  return {
    report,

    /**
     * Returns the counter for one provider connection. The `usage` of a "response.done" is the running total of its
     * connection, so only its growth is added, and one that is missing is made good by the next. The counter throws
     * "DIRECT_USAGE_INVALID" when it cannot read one, or when the connection begins without any.
     */
    connectionCounter(): (usage: unknown) => void {
      const counted = noTokens();
      let hasCounted = false;
      return (usage) => {
        if (usage == null && hasCounted) return;
        const running = tokensOf(usage);
        hasCounted = true;
        for (const kind of BILLED) {
          const growth = Math.max(0, running[kind] - counted[kind]);
          counted[kind] += growth;
          totals[kind] += growth;
        }
      };
    },

    /** Sends the final report; after a failure the same one again. It does not wait for a report that is under way. */
    settle() {
      finalUsage ??= { final: reportOf((unanswered?.sequence ?? acknowledged) + 1), unanswered };
      return requests.stop(finalUsage.final, finalUsage.unanswered);
    },
  };
}
