/*
 * Checks how a presenter style settles into a style id, a custom text and a TTS model, and which
 * instruction the voice receives. The table covers complete records; the next test passes records
 * with missing parts, even null. The last one concerns only the spoken instruction.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Settings } from '../../shared/host/settings.ts';
import { DEFAULT_SETTINGS } from './settings-record.ts';
import {
  applyPresenterStyleSettings,
  INSTRUCT_TTS_MODEL,
  NATURAL_TTS_MODEL,
  voiceInstruction,
} from './style-policy.ts';

/**
 * Provider and given style come first, then the expected style, custom text and model. 'Gentle'
 * misses on its capital letter and becomes 'natural'.
 */
const styles = [
  ['volcengine', 'gentle', 'natural', '', NATURAL_TTS_MODEL],
  ['qwen', 'Gentle', 'natural', '', NATURAL_TTS_MODEL],
  ['qwen', 'friendly', 'friendly', '', INSTRUCT_TTS_MODEL],
  ['qwen', 'custom', 'custom', 'very calm', INSTRUCT_TTS_MODEL],
] as const;
for (const [provider, presenterStyle, ...expected] of styles)
  test(`"${presenterStyle}" with ${provider} settles as ${expected[0]}`, () => {
    const settled = applyPresenterStyleSettings({
      ...DEFAULT_SETTINGS,
      provider,
      presenterStyle,
      customStyle: ' ｖｅｒｙ\t calm ',
    });
    assert.deepEqual([settled.presenterStyle, settled.customStyle, settled.providerConfigs.qwen.ttsModel], expected);
  });

test('an incomplete record gets its style and model all the same', () => {
  for (const [given, presenterStyle, ttsModel] of [
    [{ provider: 'qwen', presenterStyle: 'gentle' }, 'gentle', INSTRUCT_TTS_MODEL],
    [{ provider: 'qwen', presenterStyle: 'custom' }, 'custom', INSTRUCT_TTS_MODEL],
    [null, 'natural', NATURAL_TTS_MODEL],
  ] as const)
    assert.deepEqual(applyPresenterStyleSettings(given as unknown as Settings), {
      ...given,
      presenterStyle,
      customStyle: '',
      providerConfigs: { qwen: { ttsModel } },
    });
});

test("only the custom style's instruction carries the seller's wishes, and only 160 characters of them", () => {
  // Of 200 characters, 160 remain.
  assert.equal(
    voiceInstruction('custom', 'x'.repeat(200)),
    `${voiceInstruction('custom')} Requested delivery qualities: ${'x'.repeat(160)}`,
  );
  assert.equal(voiceInstruction('unknown', 'loud'), 'Speak naturally and clearly, without exaggerated emotion.');
});
