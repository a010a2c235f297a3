// "Check my connection": dials everything that a live session with this provider, target and output mode would dial.
import type { ProviderProbeResult } from '../../../shared/providers/provider-probe.ts';
import type { ProviderId } from '../../../shared/providers/provider-types.ts';
import { isSupportedTarget, PROVIDER_CATALOG, supportsAudioOutput } from '../../catalog/provider-catalog.ts';
import { resolveProviderContext, servesTarget, statusOf, type ProviderContext } from '../context.ts';
import { auditEndpoint } from '../endpoint-audit.ts';
import type { ProviderGatewayOptions } from '../options.ts';
import { classifyProviderProbeFailure } from './probe-failures.ts';
import { runProbePhase, type PhaseResult } from './probe-phase.ts';
import { probeVolcengineTts } from './seed-tts-probe.ts';
import { probeQwen, probeQwenTts, probeVolcengine } from './socket-probes.ts';

interface ProviderProbeRequest {
  readonly provider: ProviderId;
  readonly targetLanguage: string;
  /** Whatever is neither "subtitles" nor "original" counts as "voice". */
  readonly outputMode: unknown;
  readonly connectionId: string;
}

/**
 * Everything the phases need, settled once before the first of them runs: the provider's context,
 * the target and who will speak.
 */
interface Probe extends ProviderContext {
  readonly targetLanguage: string;
  /** Who speaks the translation: nobody, the translating model itself, or a TTS service. */
  readonly voice: 'none' | 'own' | 'separate';
}

/**
 * Shared by all skipped probes, hence frozen. It is ok without any call having been made, which
 * the skipped flag tells apart from a real pass.
 */
const SKIPPED: ProviderProbeResult = Object.freeze({
  ok: true,
  latencyMs: 0,
  translationLatencyMs: 0,
  ttsLatencyMs: null,
  splitTtsReady: false,
  actualProviderCall: false,
  skipped: true,
});

/**
 * Decides how many phases there will be: only "separate" leads to a TTS phase. Qwen speaks for
 * itself except on the platform, and Volcengine always needs the separate service unless only
 * subtitles are wanted.
 */
function voiceOf({ provider, settings }: ProviderContext, outputMode: unknown): Probe['voice'] {
  if (outputMode === 'subtitles') return 'none';
  return provider === 'qwen' && settings.apiSource !== 'platform' ? 'own' : 'separate';
}

/**
 * Throws before anything is dialled if the probe cannot succeed as configured. The checks go from
 * the general to the voice, so the first error names the most basic obstacle.
 */
function checkPreconditions({ logger }: ProviderGatewayOptions, probe: Probe): void {
  const { provider, targetLanguage, voice } = probe;
  const { configured, splitTtsConfigured, detail } = statusOf(probe);
  if (!configured) throw new Error(detail);
  if (!isSupportedTarget(provider, targetLanguage))
    throw new Error(`${PROVIDER_CATALOG[provider].label}当前配置不支持该目标语言`);
  // A target can be supported for text and still have no voice. For Qwen "yue" passes the check
  // above and fails here, while with "subtitles" it would pass both.
  if (voice === 'own' && !supportsAudioOutput(provider, targetLanguage))
    throw new Error('千问该目标语言只支持字幕输出');
  // The remaining checks concern the TTS service, which is not dialled in the other cases.
  if (voice !== 'separate') return;

  // Logs and throws the same kind of failure as a TTS phase that went wrong, although none has
  // started. The return type never tells the compiler that control does not come back.
  function refuseVoice(reason: string): never {
    const failure = classifyProviderProbeFailure(reason, { provider, phase: 'tts' });
    logger(`direct.${provider}.probe_failed`, { ...failure.logDetail, actualProviderCall: false });
    throw failure;
  }
  if (!servesTarget(provider, 'tts', targetLanguage)) refuseVoice('当前助手的独立发声不支持该目标语言');
  if (!splitTtsConfigured) refuseVoice('独立发声凭证未配置或不满足当前厂商要求');
}

function translationPhase(options: ProviderGatewayOptions, probe: Probe): Promise<PhaseResult> {
  const { provider, configs, credentials, targetLanguage, voice } = probe;
  const { probeTranslation: substitute, logger } = options;
  // With a separate voice the translating model is asked for subtitles only, since another service
  // will do the speaking.
  const outputMode = voice === 'own' ? 'voice' : 'subtitles';
  function operation() {
    // The two providers are called with different arguments: Qwen is told the output mode, whereas
    // a substitute for Volcengine gets neither that nor the options.
    if (provider === 'qwen')
      return (substitute ?? probeQwen)(configs.qwen, credentials, targetLanguage, outputMode, options);
    if (substitute) return substitute(configs.volcengine, credentials, targetLanguage);
    return probeVolcengine(configs.volcengine, credentials, targetLanguage, options);
  }
  // Stands outside runProbePhase, so an error thrown by the audit reaches the caller unclassified,
  // and the operation is not started.
  auditEndpoint(options, probe, 'translation');
  return runProbePhase(provider, 'translation', operation, { injected: Boolean(substitute), logger });
}

/**
 * The counterpart of translationPhase for the separate voice. probeProvider calls it only after
 * the translation phase has returned.
 */
function ttsPhase(options: ProviderGatewayOptions, probe: Probe): Promise<PhaseResult> {
  const { provider, configs, credentials, targetLanguage } = probe;
  const { createVolcengineTtsClient: createTtsClient, dial, logger, timers, now } = options;
  const { probeQwenTts: qwen = probeQwenTts, probeVolcengineTts: volcengine = probeVolcengineTts } = options;
  const operation = () =>
    provider === 'qwen'
      ? qwen(configs.qwen, credentials, targetLanguage, { dial, timers, now })
      : volcengine(configs.volcengine, credentials, targetLanguage, {
          createTtsClient,
          socketFactory: dial,
          logger,
          timers,
          now,
        });
  // For Volcengine an injected TTS client counts as a substitute just like an injected probe,
  // because in both cases no real service needs to have answered.
  const substitute = provider === 'qwen' ? options.probeQwenTts : (options.probeVolcengineTts ?? createTtsClient);
  // The voice has an address of its own and is audited under its own purpose; the audit of the
  // translation does not cover it.
  auditEndpoint(options, probe, 'tts');
  return runProbePhase(provider, 'tts', operation, { injected: Boolean(substitute), logger });
}

/**
 * A phase may succeed without proving anything, for example when a substitute ran. Both conditions
 * are needed for a pass.
 */
const isReal = ({ ok, actualProviderCall }: PhaseResult) => ok && actualProviderCall;

/**
 * Runs the phases one after the other and merges them into one result. Failures reject, so a
 * returned result that is not ok means that the phases finished without real evidence.
 */
export async function probeProvider(
  options: ProviderGatewayOptions,
  { provider, targetLanguage, outputMode, connectionId }: ProviderProbeRequest,
): Promise<ProviderProbeResult> {
  // Must come before the context is resolved, so that this mode works without a stored key.
  if (outputMode === 'original') {
    const reason = 'original_output_mode';
    options.logger('direct.speech_probe.skipped', { provider, outputMode, reason, actualProviderCall: false });
    return SKIPPED;
  }
  const context = await resolveProviderContext(options, provider, connectionId);
  const probe = { ...context, targetLanguage, voice: voiceOf(context, outputMode) };
  checkPreconditions(options, probe);

  const translation = await translationPhase(options, probe);
  const tts = probe.voice === 'separate' ? await ttsPhase(options, probe) : undefined;
  // Three states: true or false for Volcengine, whose probe has to receive audio, and null for
  // Qwen, whose TTS probe receives none.
  const ttsAudioVerified = provider === 'volcengine' ? tts?.audioVerified === true : null;
  // Comparing with false lets null pass, so a Qwen voice is not failed for audio that was never
  // requested. A Volcengine voice without verified audio does fail the probe.
  const ok = isReal(translation) && (!tts || (isReal(tts) && ttsAudioVerified !== false));
  const latencies = tts && { translationLatencyMs: translation.latencyMs, ttsLatencyMs: tts.latencyMs };

  options.logger(`direct.${provider}.probe`, {
    outcome: ok ? 'passed' : 'non-real-evidence',
    outputMode: probe.voice === 'none' ? 'subtitles' : 'voice',
    ...(tts ? { ...latencies, ttsAudioVerified } : { latencyMs: translation.latencyMs }),
    translationProbed: true,
    ttsProbed: Boolean(tts),
    actualProviderCall: ok,
  });
  // The translation's result is the base, and the later fields overwrite it. actualProviderCall
  // therefore speaks for the whole probe: a real translation with a substituted voice gives false.
  return {
    ...translation,
    ok,
    actualProviderCall: ok,
    splitTtsReady: ok && Boolean(tts),
    ...(tts && {
      ...latencies,
      translationEvidenceClass: translation.evidenceClass,
      ttsEvidenceClass: tts.evidenceClass,
    }),
    ...(probe.voice === 'own' && {
      integratedAudioSessionReady: ok && translation.integratedAudioSessionReady === true,
      audioVerified: false,
    }),
  };
}
