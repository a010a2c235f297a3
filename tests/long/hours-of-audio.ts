// Ten hours of audio at high speed through a session: the memory must stay flat.
import { measureMemoryWhileListening } from '../audio/ear/hours-of-audio.ts';

const weights = await measureMemoryWhileListening(10, 3_600_000);
weights.forEach((bytes, hour) => console.log(`after hour ${hour + 1}: ${(bytes / 1e6).toFixed(2)} MB`));
if (weights.at(-1)! - weights[0]! > 1e6) process.exitCode = 1;
