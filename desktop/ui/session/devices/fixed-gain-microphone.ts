// Opens a microphone without automatic gain, which would raise the room's noise in every pause.
import { asRecord } from '../../../src/shared/values.ts';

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
  return missing ? new DOMException('Requested device not found', 'NotFoundError') : error;
}

/** A saved device that is missing is a failure: the default device never takes its place. */
export async function openFixedGainMicrophone<Stream>(
  devices: MicrophoneSource<Stream>,
  microphoneId = '',
  cancelsEcho = true,
): Promise<OpenedMicrophone<Stream>> {
  try {
    const stream = await devices.getUserMedia(constraintsOf(microphoneId, cancelsEcho, { exact: false }));
    return { stream, captureConstraintProfile: 'fixed-gain-exact' };
  } catch (error) {
    if (!refusesFixedGain(error)) throw namedFault(error);
    const stream = await devices.getUserMedia(constraintsOf(microphoneId, cancelsEcho, { ideal: false }));
    return { stream, captureConstraintProfile: 'fixed-gain-compatible' };
  }
}
