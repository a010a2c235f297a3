// A request of a money screen. Its failure says what became of the money, which the lookup's general text does not.
import { errorText } from '../../messages/user-message.ts';
import { writeOwnMessage } from '../../state/message-line.ts';
import { runPanelAction, type Fresh, type PanelAction } from '../panel-action.ts';

/** Its message is a sentence of these screens, and is shown as it is. */
export class MoneyRefusal extends Error {}

/** Never rejects. */
export function runMoneyAction(action: PanelAction, work: (fresh: Fresh) => Promise<unknown>): Promise<void> {
  return runPanelAction(action, (fresh) =>
    work(fresh).catch((error: unknown) => {
      const text = error instanceof MoneyRefusal ? error.message : errorText(error, action.failureText);
      if (action.mark.isCurrent()) writeOwnMessage(action.line, text, 'error');
    }),
  );
}
