// A body for tests of the whole window: the account panels' markup, and bare elements for the rest.
import { join } from 'node:path';
import { joinMarkup } from '../../../scripts/join-markup.ts';
import { bareMarkup } from '../../state/testing/bare-markup.ts';

const PARTIALS = [
  'membership/membership-panel',
  'membership/member-dialogs',
  'service/service',
  'devices/devices',
  'settings/voice',
  'settings/context-memory',
];

export function windowMarkup(): string {
  const partials = PARTIALS.map((name) => joinMarkup(join(import.meta.dirname, '../../account', `${name}.html`)));
  const shellRoot = '<div id="shell-root"><p class="shell-loading" role="status">正在准备汀帆同传…</p></div>';
  return shellRoot + bareMarkup(partials.join(''));
}
