// The chosen voice and its alternatives, which depend on who speaks: the translation model, or a separate service.
import type { ShellPorts } from '../shell-ports.ts';
import type { ShellSnapshot } from './shell-snapshot.ts';
import type { WorkbenchReader } from './workbench-reader.ts';

/**
 * Picks one of three sources for the voice list: native voices from the bootstrap reply, this
 * single fixed entry, or a select element read through the reader. The native-voice check comes
 * first, so it wins over the provider check.
 */
const PROVIDER_VOICE = { id: 'provider-default', label: '同传原声', disabled: true };

export function describeVoices(
  { state, account }: Pick<ShellPorts, 'state' | 'account'>,
  reader: WorkbenchReader,
): Pick<ShellSnapshot, 'voice' | 'voices'> {
  const { nativeVoice, apiSource, provider } = state.settings.loaded;
  if (account.usesProviderNativeVoice()) {
    // Without a bootstrap reply the list is empty, while the saved voice id is still returned.
    const nativeVoices = state.startup.bootstrapReply?.nativeVoices ?? [];
    return { voice: nativeVoice, voices: nativeVoices.map(({ id, label }) => ({ id, label: `${id} · ${label}` })) };
  }
  if (apiSource === 'byok' && provider === 'qwen') return { voice: PROVIDER_VOICE.id, voices: [PROVIDER_VOICE] };
  const { chosenId, options } = apiSource === 'platform' ? reader.hostedVoices() : reader.ownVoices();
  return { voice: chosenId, voices: options };
}
