/*
 * Plays provider frames through the router of a session that uses Volcengine's own voice, and
 * compares what was spoken and why it fell back to subtitles. Each case gives the frames in order
 * of arrival, the sentences to be heard, and the fallback reason, left out where no fallback may
 * happen.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { encodeBase64Pcm16 } from '../../../audio/testing/signals.ts';
import { VolcengineRealtimeEventParser } from '../../provider-events/volcengine-event-parser.ts';
import { createSessionContext } from '../../session-context.ts';
import { createSessionParts } from '../../session-parts.ts';
import { translationOf, voiceLevelOf } from '../../testing/numbered-sentences.ts';
import { SessionRig } from '../../testing/session-rig.ts';

const partial = { type: 'translation.text', text: 'Item' };
const final = (sentence: number) => ({ type: 'translation.done', text: translationOf(sentence) });
const voice = (sentence: number) => [
  { type: 'response.audio.started' },
  { type: 'response.audio.delta', delta: encodeBase64Pcm16(new Int16Array(2400).fill(voiceLevelOf(sentence))) },
  { type: 'response.audio.done' },
];

const cases: [string, object[], number[], string?][] = [
  ['finals before their voices', [final(1), ...voice(1), final(2), ...voice(2)], [1, 2]],
  ['a voice before its final', [partial, ...voice(1), final(1)], [1]],
  ['two finals before a voice', [final(1), final(2), ...voice(1)], [], 'provider-boundary-missing-before-next-final'],
  ['a voice without any text', voice(1), [], 'missing-translation-text'],
  ['a final whose voice never comes', [final(1)], [], 'provider-boundary-timeout'],
];
for (const [what, frames, spoken, degradeReason] of cases)
  test(`Volcengine's own voice with ${what}`, async () => {
    const rig = new SessionRig({ provider: 'volcengine', outputMode: 'voice' });
    // Must come before the context is created, which works out the output road once. Without a
    // separate voice service, `usesProviderVoice` becomes true.
    rig.facts.directStatuses.volcengine.splitTtsConfigured = false;
    const { output, providerVoice, router } = createSessionParts(createSessionContext(rig.plan, rig.ports));
    await output.prepare();
    providerVoice.createPlayer();
    for (const frame of frames) router.stream.accept(new VolcengineRealtimeEventParser().parse(frame));
    // Long enough for the boundary timer to run out; otherwise the final without a voice would
    // give no reason.
    await rig.clock.advance(15_000);
    assert.deepEqual(rig.spoken, spoken);
    // Only the first reason counts: after two finals, the voice that follows finds no text either.
    assert.equal(rig.recorded('volcengine.queue.degraded_to_subtitles')[0]?.reason, degradeReason);
  });
