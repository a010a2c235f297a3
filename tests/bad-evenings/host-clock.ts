// Loaded into the host before its own code: SIGUSR2 sets its clock back an hour.
import { installMovableClock } from './movable-clock.ts';

declare function setClockBack(): void;

installMovableClock();
process.on('SIGUSR2', () => setClockBack());
