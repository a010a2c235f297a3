// The function that builds each screen.
import { renderHomeView } from '../screens/home/home-screen.ts';
import { renderLiveView } from '../screens/live/live-screen.ts';
import { renderSummaryView } from '../screens/summary/summary-screen.ts';
import { unbuiltScreen } from '../unbuilt/unbuilt-screen.ts';
import type { ScreenName } from './screen-choice.ts';
import type { Screen, ShellViewContext } from './screen.ts';

export type ScreenTable = Readonly<Record<ScreenName, (context: ShellViewContext, section: string) => Screen>>;

export const SCREENS: ScreenTable = {
  setup: unbuiltScreen,
  settings: unbuiltScreen,
  account: unbuiltScreen,
  history: unbuiltScreen,

  live: renderLiveView,
  summary: renderSummaryView,
  home: renderHomeView,
};
