// Puts the sections of the account area together. Each loads its content when it is opened.
import { createCancellationForm, type CancellationPorts } from './cancellation-form.ts';
import { createNotificationSection } from './notification-section.ts';
import { createProfileSection } from './profile-section.ts';
import { createTicketSection } from './ticket-section.ts';

export function createSelfService(ports: CancellationPorts) {
  const cancellation = createCancellationForm(ports);
  // The cancellation form has to exist first, because its showProfile is handed to the profile
  // section, which calls it whenever it draws.
  const profile = createProfileSection({ ...ports, profileChanged: cancellation.showProfile });
  const sections = [profile, cancellation, createNotificationSection(ports), createTicketSection(ports)];
  return {
    loadMissingProfile: profile.loadMissingProfile,
    reset(): void {
      // Resets run in the order of the array, so the profile section has already called
      // showProfile when the cancellation form's own reset runs.
      for (const section of sections) section.reset();
    },
    listeners: sections.flatMap(({ listeners }) => listeners),
  };
}
