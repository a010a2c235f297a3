// Listeners as rows: a panel lists [element, event, action] beside its code, and one loop attaches them all.

export interface Listener {
  readonly target: EventTarget;
  readonly type: string;
  /** May be asynchronous. What it throws or rejects with is reported, never left unhandled. */
  action(event: Event): unknown;
  /** Shown for a failure that has no message of its own. */
  readonly failureText?: string;
}

export type ReportFailure = (error: unknown, failureText?: string) => void;

type PageEvents = HTMLElementEventMap & WindowEventMap & MediaDevicesEventMap;

export function on<Type extends keyof PageEvents>(
  target: EventTarget,
  type: Type,
  action: (event: PageEvents[Type]) => unknown,
  failureText?: string,
): Listener {
  return { target, type, action, failureText };
}

/** Enter in a field, but not the Enter with which the input method confirms pinyin. */
export function onEnter(field: HTMLElement, action: () => unknown): Listener {
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.isComposing || event.shiftKey) return undefined;
    // Otherwise a form around the field would be submitted as well.
    event.preventDefault();
    return action();
  };
  return on(field, 'keydown', onKey);
}

export function attachListeners(listeners: readonly Listener[], report: ReportFailure, signal?: AbortSignal): void {
  for (const { target, type, action, failureText } of listeners) {
    const run = (event: Event) => {
      // A form that really submits changes the page's address, and the host then refuses the microphone.
      if (type === 'submit') event.preventDefault();
      Promise.try(action, event).catch((error: unknown) => report(error, failureText));
    };
    target.addEventListener(type, run, { signal });
  }
}
