// A private sound server: a microphone that plays a given file, and a virtual cable that records what a page plays.
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { startHelper, stopHelper, type Helper } from '../../desktop/scripts/helper-process.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { durationMs, type Sound } from '../../stand-ins/wav.ts';

/**
 * As `enumerateDevices` reports them. The speakers are the default output, so only a page that chooses it is recorded.
 */
export const DEVICE_LABELS = { microphone: '桌面麦克风', cable: 'CABLE Input', speakers: '扬声器' } as const;

export interface Recording {
  /** What was played so far. */
  sound(): Sound;
  /** When that place of the recording was played, by the wall clock. */
  timeOf(offsetMs: number): number;
  stop(): Promise<Sound>;
}

export interface VirtualAudio {
  /** From now on the microphone hears a quiet room. In exact silence the speech detector never calibrates. */
  addRoomNoise(): void;
  /** Plays a WAV file into the microphone, in real time; settles when it is over. */
  speak(wavFile: string): Promise<void>;
  /** Settles once the recording runs. */
  recordCable(sampleRate?: number): Promise<Recording>;
  /** The cable is also heard on loudspeakers, so the microphone hears it: 80 ms late and 18 dB quieter. */
  playCableAloud(): void;
  unplug(device: keyof typeof PLUGS): void;
  plugIn(device: keyof typeof PLUGS): void;
  /** The same for any output. The "mouth" is what `speak` plays into the microphone. */
  record(sink: 'cable' | 'speakers' | 'mouth', sampleRate?: number): Promise<Recording>;
  stop(): Promise<void>;
}

const described = (label: string) => `'device.description="${label}"'`;
// Without `norewinds` an idle sink works two seconds ahead, and the first sound waits for that.
const sink = (name: string, label: string) =>
  `load-module module-null-sink sink_name=${name} rate=48000 norewinds=1 sink_properties=${described(label)}`;

const PLUGS = {
  cable: sink('cable', DEVICE_LABELS.cable),
  // Chromium lists no monitor as a microphone, but it does list a copy of one.
  microphone: `load-module module-remap-source master=mouth.monitor source_name=microphone source_properties=${described(DEVICE_LABELS.microphone)}`,
};

const serverScript = (socket: string) =>
  [
    sink('speakers', DEVICE_LABELS.speakers),
    PLUGS.cable,
    sink('mouth', 'Mouth'),
    PLUGS.microphone,
    'set-default-sink speakers',
    'set-default-source microphone',
    // Loaded last, so that everything is ready once the socket accepts a client.
    `load-module module-native-protocol-unix socket=${socket} auth-anonymous=1`,
  ].join('\n');

/** A socket exists some time before it accepts a client. */
async function accepts(socket: string): Promise<boolean> {
  const client = connect(socket);
  try {
    await once(client, 'connect');
    return true;
  } catch {
    return false;
  } finally {
    client.destroy();
  }
}

/** The server's files lie in `folder`; `environment` leads its clients to the socket. */
export async function startVirtualAudio(
  socket: string,
  folder: string,
  environment: NodeJS.ProcessEnv,
): Promise<VirtualAudio> {
  // As on Windows, a stream ends with its device. The server would otherwise move it to the speakers.
  const settings = join(folder, 'sound.conf');
  writeFileSync(settings, 'rescue-streams = no\n');
  const helpers: Helper[] = [];
  function start(program: string, ...args: string[]): Helper {
    helpers.push(startHelper(program, args, { ...environment, PULSE_CONFIG: settings }));
    return helpers.at(-1)!;
  }

  const script = join(folder, 'sound.pa');
  writeFileSync(script, serverScript(socket));
  const server = start('pulseaudio', '-n', '-F', script, '--exit-idle-time=-1', '--daemonize=no', '--use-pid-file=no');
  await until(async () => server.child.exitCode !== null || (await accepts(socket)));
  if (server.child.exitCode !== null) throw new Error(`The sound server did not start: ${server.errorOutput()}`);

  const control = (...args: string[]) => execFileSync('pactl', args, { env: environment }).toString();

  async function record(sinkName: string, sampleRate = 24_000): Promise<Recording> {
    const format = ['--format=s16le', `--rate=${sampleRate}`, '--channels=1', '--latency-msec=50'];
    const recorder = start('parec', `--device=${sinkName}.monitor`, ...format);
    // `sound` returns a view of it and no copy, because tests look at a long recording many times a second.
    let bytes = Buffer.alloc(2 ** 20);
    let length = 0;
    const sound = () => ({ sampleRate, samples: new Int16Array(bytes.buffer, bytes.byteOffset, length >> 1) });
    let beganAt = Infinity;
    recorder.child.stdout.on('data', (chunk: Buffer) => {
      if (length + chunk.length > bytes.length) bytes = Buffer.concat([bytes], 2 * bytes.length);
      length += chunk.copy(bytes, length);
      // The samples come in blocks, each somewhat late. The freshest block tells when the recording began.
      beganAt = Math.min(beganAt, Date.now() - durationMs(sound()));
    });
    await once(recorder.child.stdout, 'data');
    return { sound, timeOf: (offsetMs) => beganAt + offsetMs, stop: () => stopHelper(recorder).then(sound) };
  }

  return {
    playCableAloud() {
      control('load-module', 'module-loopback', 'source=cable.monitor', 'sink=mouth', 'latency_msec=80');
      const streams = control('list', 'short', 'sink-inputs').split('\n');
      control('set-sink-input-volume', streams.find((line) => line.includes('loopback'))!.split('\t')[0]!, '-18dB');
    },
    unplug(device) {
      const modules = control('list', 'short', 'modules').split('\n');
      control('unload-module', modules.find((line) => line.includes(`_name=${device} `))!.split('\t')[0]!);
    },
    plugIn: (device) => void control(...PLUGS[device].split(' ')),
    async speak(wavFile) {
      // The whole sentence goes to the server at once. A player that a busy machine holds up would cut it in two.
      const player = start('paplay', '--device=mouth', '--latency-msec=20000', wavFile);
      // There is no exit code if the desktop was closed during playback.
      if (await player.exited) throw new Error(`${wavFile} could not be spoken: ${player.errorOutput()}`);
    },
    addRoomNoise() {
      // Random bytes are white noise; this volume puts it at about -62 dBFS.
      const format = ['--format=s16le', '--rate=48000', '--channels=1', '--volume=8900'];
      start('pacat', '--device=mouth', ...format, '/dev/urandom');
    },
    record,
    recordCable: (sampleRate) => record('cable', sampleRate),
    async stop() {
      await Promise.all(helpers.map((helper) => stopHelper(helper, 'SIGKILL')));
      rmSync(socket, { force: true });
    },
  };
}
