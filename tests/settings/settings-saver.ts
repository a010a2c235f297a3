// The process that `settings-kills.ts` kills: it saves a rising number without end, and prints each one that was saved.
import { writeSync } from 'node:fs';
import { markRunStarted } from '../../desktop/src/host/run-state.ts';
import { openStoredSettings } from '../../desktop/src/host/testing/stored-settings.ts';

const folder = process.argv[2]!;
const { settings, change } = openStoredSettings(folder);
markRunStarted(folder, '1.0.0');
for (let number = Number(settings.current().microphoneId) + 1; ; number++) {
  change({ microphoneId: String(number) });
  writeSync(process.stdout.fd, `${number}\n`);
}
