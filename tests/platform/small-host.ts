// The least of a host: one instance, one window with the microphone, and a shutdown that holds the quit once.
import type { Platform } from '../../desktop/src/platform/platform.ts';

/**
 * A launch that does not get the single instance quits before it opens anything. Otherwise the
 * quit handler is set before `ready`, the window is loaded and shown, and a string is encrypted or
 * decrypted, with the result printed for the tests to read.
 */
export async function start({ lifecycle, profiles, windows, protectedStrings }: Platform): Promise<void> {
  if (!lifecycle.takeSingleInstance()) return lifecycle.quit();
  let shutDown = false;
  lifecycle.on('quitRequested', (hold) => {
    if (shutDown) return;
    hold();
    shutDown = true;
    process.exitCode = 7;
    // This second quit raises the event again; `shutDown` is true by then, so nothing holds it.
    setImmediate(() => lifecycle.quit());
  });
  await lifecycle.ready();
  profiles.setRules('', { allowMicrophone: () => true, allowRequest: () => false });
  const window = windows.create({ role: 'main', profile: '', title: '测试', bounds: { width: 1280, height: 840 } });
  lifecycle.on('secondLaunch', () => {
    console.log('second launch');
    window.present();
  });
  await window.loadMarkup('<title>测试</title><html style="background: #0000ff">');
  window.show();

  const { SEALED } = process.env;
  if (SEALED) console.log('opened', await protectedStrings.decrypt(Buffer.from(SEALED, 'hex')));
  else console.log('sealed', (await protectedStrings.encrypt('密钥')).toString('hex'));
}
