// Whether the member is reminded, by SMS or by e-mail, before the membership ends.
import type { NotificationPreferences } from '../../../src/shared/membership/membership-types.ts';
import { setDisabled } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { writeMessage } from '../../state/message-line.ts';
import type { AccountPorts } from '../account-panel-types.ts';
import { markAccount, runPanelAction } from '../panel-action.ts';

const NO_ADDRESS = '账号还没有绑定邮箱，收不到邮件提醒；请改用短信提醒。';

export function createNotificationSection({
  host,
  elements,
  state,
}: Pick<AccountPorts, 'host' | 'elements' | 'state'>) {
  const { membershipNotificationDetails: details, membershipNotificationMessage: line } = elements;
  const { membershipExpirySmsEnabled: sms, membershipExpiryEmailEnabled: email } = elements;
  const controls = [elements.membershipNotificationSave, sms, email];

  /** The service also takes the wish of a member who has no address. */
  const addressNote = () => (email.checked && state.account.membershipProfile?.email === null ? NO_ADDRESS : '');
  // Without a note this writes an empty text, so unticking the e-mail box takes an earlier warning
  // away. A profile that was not loaded gives undefined and not null, and therefore no note.
  const noteAddress = () => writeMessage(line, addressNote(), 'warning');

  /** Nothing can be saved until the preferences are known: empty boxes would switch both reminders off. */
  function draw(preferences: NotificationPreferences | null): void {
    sms.checked = preferences?.expirySmsEnabled ?? false;
    email.checked = preferences?.expiryEmailEnabled ?? false;
    for (const control of controls) setDisabled(control, !preferences);
  }

  function loadNotificationPreferences(): Promise<void> {
    // The former values go before the read starts, so a read that fails leaves the controls
    // disabled. Opening the section again is the next try.
    draw(null);
    return runPanelAction(
      { mark: markAccount(state.account), line, failureText: '提醒设置读取失败。' },
      async (fresh) => {
        // The boxes are drawn first, because the note depends on whether the e-mail box is ticked.
        draw(await fresh(host.getMembershipNotificationPreferences()));
        noteAddress();
      },
    );
  }

  function saveNotificationPreferences(): Promise<void> {
    // The wish is read from the boxes before the request. Afterwards they are drawn from the
    // answer, so they show what the service reports and not what was asked for.
    const wanted = { expirySmsEnabled: sms.checked, expiryEmailEnabled: email.checked };
    const action = { mark: markAccount(state.account), line, controls, failureText: '提醒设置保存失败。' };
    return runPanelAction(action, async (fresh) => {
      draw(await fresh(host.updateMembershipNotificationPreferences(wanted)));
      // The note is worked out after the draw, from the answer: a stored e-mail reminder without
      // an address turns the success into a warning.
      writeMessage(line, `提醒设置已保存。${addressNote()}`, addressNote() ? 'warning' : 'success');
    });
  }

  return {
    reset(): void {
      // Closing also fires a toggle event, but the listener checks that the section is open and so
      // loads nothing.
      details.open = false;
      draw(null);
      writeMessage(line, '');
    },
    listeners: [
      on(details, 'toggle', () => details.open && loadNotificationPreferences()),
      on(email, 'change', noteAddress),
      on(elements.membershipNotificationSave, 'click', saveNotificationPreferences),
    ],
  };
}
