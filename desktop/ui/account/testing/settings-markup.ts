// A body with the real markup of the settings panels, and an empty element for everything else.
import { join } from 'node:path';
import { joinMarkup } from '../../../scripts/join-markup.ts';
import { bareMarkup } from '../../state/testing/bare-markup.ts';

const PARTIALS = [
  'service/service',
  'devices/devices',
  'settings/voice',
  'settings/context-memory',
  'settings/presenter-profiles',
];

export function settingsMarkup(): string {
  const partials = PARTIALS.map((name) => joinMarkup(join(import.meta.dirname, '..', `${name}.html`)));
  return bareMarkup(`<main class="tf-dense">${partials.join('')}</main>`);
}
