// The header's more-menu. It closes like any menu: after a command, on a click elsewhere, and on Escape.
import { on, type Listener } from '../../dom/listeners.ts';
import type { Port } from '../workbench-ports.ts';

type Ports = Port<'elements', 'headerMoreMenu' | 'audioRoutingButton'> & Port<'account', 'audioRoutingWizard'>;

export function moreMenuListeners({ elements, account }: Ports): Listener[] {
  const { headerMoreMenu: menu } = elements;
  const opener = menu.querySelector('summary');

  function close(): void {
    // The focus must not stay on a command that is no longer displayed.
    if (menu.contains(document.activeElement)) opener?.focus();
    menu.open = false;
  }

  return [
    on(elements.audioRoutingButton, 'click', () => account.audioRoutingWizard.open()),
    on(document, 'click', ({ target }) => (menu.open && target !== opener ? close() : undefined)),
    on(menu, 'keydown', ({ key }) => (key === 'Escape' ? close() : undefined)),
  ];
}
