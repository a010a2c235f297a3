// A private sound server: a microphone that plays a given file, and a virtual cable that records what a page plays.
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, writeFileSync } from 'node:fs';
import { startHelper, stopHelper, type Helper } from '../../desktop/scripts/helper-process.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { pcmSamples, type Sound } from '../../stand-ins/wav.ts';

/**
 * As `enumerateDevices` reports them. The speakers are the default output, so only a page that chooses it is recorded.
 */
export const DEVICE_LABELS = { microphone: '桌面麦克风', cable: 'CABLE Input', speakers: '扬声器' } as const;

export interface Recording {
  /** What came out of the cable so far. */
  sound(): Sound;
  stop(): Promise<Sound>;
}

export interface VirtualAudio {
  /** From now on the microphone hears a quiet room. In exact silence the speech detector never calibrates. */
  addRoomNoise(): void;
  /** Plays a WAV file into the microphone, in real time; settles when it is over. */
  speak(wavFile: string): Promise<void>;
  /** Settles once the recording runs. */
  recordCable(sampleRate?: number): Promise<Recording>;
  unplug(device: keyof typeof PLUGS): void;
  plugIn(device: keyof typeof PLUGS): void;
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
    // Loaded last, so that everything is ready once the socket exists.
    `load-module module-native-protocol-unix socket=${socket} auth-anonymous=1`,
  ].join('\n');

export async function startVirtualAudio(socket: string, environment: NodeJS.ProcessEnv): Promise<VirtualAudio> {
  const helpers: Helper[] = [];
  function start(program: string, ...args: string[]): Helper {
    helpers.push(startHelper(program, args, environment));
    return helpers.at(-1)!;
  }

  const script = `${socket}.pa`;
  writeFileSync(script, serverScript(socket));
  const server = start('pulseaudio', '-n', '-F', script, '--exit-idle-time=-1', '--daemonize=no', '--use-pid-file=no');
  await until(() => existsSync(socket) || server.child.exitCode !== null);
  if (!existsSync(socket)) throw new Error(`The sound server did not start: ${server.errorOutput()}`);

  const control = (...args: string[]) => execFileSync('pactl', args, { env: environment }).toString();

  return {
    unplug(device) {
      const modules = control('list', 'short', 'modules').split('\n');
      control('unload-module', modules.find((line) => line.includes(`_name=${device} `))!.split('\t')[0]!);
    },
    plugIn: (device) => void control(...PLUGS[device].split(' ')),
    async speak(wavFile) {
      const player = start('paplay', '--device=mouth', wavFile);
      // There is no exit code if the desktop was closed during playback.
      if (await player.exited) throw new Error(`${wavFile} could not be spoken: ${player.errorOutput()}`);
    },
    addRoomNoise() {
      // Random bytes are white noise; this volume puts it at about -62 dBFS.
      const format = ['--format=s16le', '--rate=48000', '--channels=1', '--volume=8900'];
      start('pacat', '--device=mouth', ...format, '/dev/urandom');
    },
    async recordCable(sampleRate = 24_000) {
      const format = ['--format=s16le', `--rate=${sampleRate}`, '--channels=1', '--latency-msec=50'];
      const recorder = start('parec', '--device=cable.monitor', ...format);
      const chunks: Buffer[] = [];
      await once(
        recorder.child.stdout.on('data', (chunk: Buffer) => chunks.push(chunk)),
        'data',
      );
      const sound = () => ({ sampleRate, samples: pcmSamples(Buffer.concat(chunks)) });
      return { sound, stop: () => stopHelper(recorder).then(sound) };
    },
    async stop() {
      await Promise.all(helpers.map((helper) => stopHelper(helper, 'SIGKILL')));
    },
  };
}
