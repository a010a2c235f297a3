// Speaks the Mandarin sentences into the virtual microphone of a real window that shows the listening page.
import { join } from 'node:path';
import { writeWav } from '../../../stand-ins/wav.ts';
import type { TestDesktop } from '../../harness/desktop.ts';
import type * as ListeningPage from './listening-page.ts';
import { speechInRoom } from './rooms.ts';

declare const testPage: typeof ListeningPage;

export async function listenInWindow(desktop: TestDesktop) {
  const room = speechInRoom();
  const recording = join(desktop.folder, 'room.wav');
  writeWav(recording, room);
  const audio = await desktop.startAudio();
  const { page } = await desktop.openTestPage({ script: join(import.meta.dirname, 'listening-page.ts') });
  await page.evaluate(() => testPage.listen());
  await audio.speak(recording);
  return { page, spans: room.spans, ...(await page.evaluate(() => testPage.heard())) };
}
