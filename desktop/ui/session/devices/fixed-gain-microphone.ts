// Opens a microphone without automatic gain, which would raise the room's noise in every pause.
import { withDeadline } from '../../../src/shared/async.ts';
import { asRecord } from '../../../src/shared/values.ts';
import { releaseStream } from '../../audio/microphone/microphone-capture.ts';
import type { InputStream } from '../../audio/playback/audio-graph.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';

/** The system's sound service or a driver can hang, and then never answers. A wireless headset takes some seconds. */
const ANSWER_LIMIT_MS = 15_000;

export type CaptureConstraintProfile = 'fixed-gain-exact' | 'fixed-gain-compatible';

/** `navigator.mediaDevices` fits this type as it is. */
export interface MicrophoneSource<Stream> {
  getUserMedia(constraints: MediaStreamConstraints): Promise<Stream>;
}

export interface OpenedMicrophone<Stream> {
  readonly stream: Stream;
  readonly captureConstraintProfile: CaptureConstraintProfile;
}

function constraintsOf(
  microphoneId: string,
  cancelsEcho: boolean,
  autoGainControl: ConstrainBoolean,
): MediaStreamConstraints {
  return {
    audio: {
      ...(microphoneId && { deviceId: { exact: microphoneId } }),
      channelCount: { ideal: 1 },
      echoCancellation: { ideal: cancelsEcho },
      noiseSuppression: { ideal: true },
      autoGainControl,
      sampleRate: { ideal: 48_000 },
    },
    video: false,
  };
}

function refusesFixedGain(error: unknown): boolean {
  const { name, constraint } = asRecord(error);
  return name === 'OverconstrainedError' && (!constraint || constraint === 'autoGainControl');
}

/** For a missing device that was asked for by its id, the browser has an error without a text. */
function namedFault(error: unknown): unknown {
  const { name, constraint } = asRecord(error);
  const missing = name === 'OverconstrainedError' && constraint === 'deviceId';
  return missing ? new DOMException(SESSION_REFUSALS.chosenMicrophoneMissing, 'NotFoundError') : error;
}

async function ask<Stream extends InputStream>(
  devices: MicrophoneSource<Stream>,
  constraints: MediaStreamConstraints,
): Promise<Stream> {
  const answer = devices.getUserMedia(constraints);
  try {
    const timeoutError = () => new Error(SESSION_REFUSALS.microphoneHangs);
    return await withDeadline(() => answer, { timeoutMs: ANSWER_LIMIT_MS, timeoutError });
  } catch (error) {
    // What comes too late must not stay open.
    answer.then(releaseStream, () => {});
    throw error;
  }
}

/** A saved device that is missing is a failure: the default device never takes its place. */
export async function openFixedGainMicrophone<Stream extends InputStream>(
  devices: MicrophoneSource<Stream>,
  microphoneId = '',
  cancelsEcho = true,
): Promise<OpenedMicrophone<Stream>> {
  try {
    const stream = await ask(devices, constraintsOf(microphoneId, cancelsEcho, { exact: false }));
    return { stream, captureConstraintProfile: 'fixed-gain-exact' };
  } catch (error) {
    if (!refusesFixedGain(error)) throw namedFault(error);
    const stream = await ask(devices, constraintsOf(microphoneId, cancelsEcho, { ideal: false }));
    return { stream, captureConstraintProfile: 'fixed-gain-compatible' };
  }
}
