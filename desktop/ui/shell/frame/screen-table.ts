// The function that builds each screen.
import { unbuiltScreen } from '../unbuilt/unbuilt-screen.ts';
import type { ScreenName } from './screen-choice.ts';
import type { Screen, ShellViewContext } from './screen.ts';

export type ScreenTable = Readonly<Record<ScreenName, (context: ShellViewContext, section: string) => Screen>>;

export const SCREENS: ScreenTable = {
  setup: unbuiltScreen,
  settings: unbuiltScreen,
  account: unbuiltScreen,
  history: unbuiltScreen,

  live: unbuiltScreen,
  summary: unbuiltScreen,
  home: unbuiltScreen,
};
