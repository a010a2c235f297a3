// The function that builds each screen.
import { renderAccountView } from '../screens/account/account-screen.ts';
import { renderHistoryView } from '../screens/history/history-screen.ts';
import { renderHomeView } from '../screens/home/home-screen.ts';
import { renderLiveView } from '../screens/live/live-screen.ts';
import { renderSettingsView } from '../screens/settings/settings-screen.ts';
import { renderSetupView } from '../screens/setup/setup-screen.ts';
import { renderSummaryView } from '../screens/summary/summary-screen.ts';
import type { ScreenName } from './screen-choice.ts';
import type { Screen, ShellViewContext } from './screen.ts';

/**
 * The record needs an entry for each `ScreenName`, so a name added to that union does not compile
 * until its builder stands in the table.
 */
export type ScreenTable = Readonly<Record<ScreenName, (context: ShellViewContext, section: string) => Screen>>;

/**
 * `mountShell` uses this table unless it is given another. It looks up the name that
 * `chooseScreen` returned.
 */
export const SCREENS: ScreenTable = {
  setup: renderSetupView,
  settings: renderSettingsView,
  account: renderAccountView,
  history: renderHistoryView,
  live: renderLiveView,
  summary: renderSummaryView,
  home: renderHomeView,
};
