// `npm start`: builds the pages, provides a display and the membership stand-in where there are none, and opens the
// application on the Chromium platform. Arguments after `--` reach the host as its switches.
import { startMembershipService } from '../../stand-ins/membership/server.ts';
import { buildConfig } from '../src/base/build-config.ts';
import { errorCode, errorMessage } from '../src/shared/errors.ts';
import { build } from './build.ts';
import { inRepository } from './repository.ts';
import { startVirtualDisplay } from './virtual-display.ts';

async function provideDisplay(): Promise<void> {
  if (process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return;
  const { name } = await startVirtualDisplay();
  process.env.DISPLAY = name;
  console.log(`There is no display, so the windows open on the virtual display ${name}.`);
  console.log(`To see them, run \`x11vnc -localhost -display ${name}\` and connect a VNC viewer to it.`);
}

async function provideMembershipService(): Promise<void> {
  if (process.env.MORVIK_MEMBERSHIP_URL?.trim()) return;
  const port = Number(new URL(buildConfig.developmentMembershipUrl).port);
  try {
    await startMembershipService({ port, file: inRepository('.local', 'membership-stand-in.json') });
  } catch (error) {
    // An earlier `npm start` still runs, and its stand-in serves this one too.
    if (errorCode(error) !== 'EADDRINUSE') throw error;
  }
}

try {
  await Promise.all([build(), provideDisplay(), provideMembershipService()]);
} catch (error) {
  console.error(`The application could not be prepared: ${errorMessage(error)}`);
  process.exit(1);
}
await import('../src/start-chromium.ts');
