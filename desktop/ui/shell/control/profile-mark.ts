// Notices that the browser's profile was lost: the prepared answers, the set-up and the look live nowhere else.
import { readLocalText, writeLocalText } from '../../dom/local-storage.ts';

export const PROFILE_MARK = 'tingfan.shell.profile.v1';

/** Call it once for each window. Whoever is signed in from the start has had a window before, which left its mark. */
export function profileWasLost(signedInFromTheStart: boolean): boolean {
  const { readable, text } = readLocalText(PROFILE_MARK);
  const lost = signedInFromTheStart && readable && text === null && localStorage.length === 0;
  writeLocalText(PROFILE_MARK, 'kept');
  return lost;
}
