// Stands in for a screen that is not built yet, and says so.
import type { Screen } from '../frame/screen.ts';
import { shellEmptyState } from '../widgets/blocks.ts';

export function unbuiltScreen(): Screen {
  return { element: shellEmptyState('alert', '此页面尚未提供') };
}
