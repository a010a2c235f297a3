// Records a Volcengine session that speaks through the separate voice of either provider.
import type { ProviderId } from '../../../desktop/src/shared/providers/provider-types.ts';
import { DIRECT_STATUS } from '../../../desktop/ui/session/testing/session-notes.ts';
import { planWith, VOLCENGINE } from '../../../desktop/ui/session/testing/session-rig.ts';
import type { Studio, Take } from '../voices/studio.ts';

interface SeparateVoiceTake extends Omit<Take, 'plan'> {
  readonly provider: ProviderId;
  readonly localTimeStretchEnabled?: boolean;
}

export async function recordSeparateVoice(
  studio: Studio,
  { provider, localTimeStretchEnabled = false, ...take }: SeparateVoiceTake,
) {
  const plan = planWith({ ...VOLCENGINE, speechRate: 1, localTimeStretchEnabled });
  // Without an id the gateway uses the provider's own settings, which lead to the stand-in.
  const voice = { id: '', provider, config: plan.settings.providerConfigs[provider], directStatus: DIRECT_STATUS };
  const { recording, subtitles, recorded } = await studio.record({
    ...take,
    plan: { ...plan, apiConnectionPlan: { translation: null, voice } },
  });
  return {
    recording,
    subtitles,
    errors: recorded(`${provider}.tts.observable_error`),
    rates: recorded(`${provider}.queue.playback_mode_selected`).map(({ requestedRate }) => Number(requestedRate)),
    underflowsMs: recorded(`${provider}.queue.playback_underflow`).map(({ underflowMs }) => Number(underflowMs)),
  };
}
