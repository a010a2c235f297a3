// The answers and events of the Chrome DevTools Protocol that this platform reads, with the fields that it reads.

export interface TargetInfo {
  readonly targetId: string;
  /**
   * Matched as an exact string against the addresses that windows are being opened for; a page
   * whose url is not awaited gets closed.
   */
  readonly url: string;
}

export interface WindowBounds {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  /**
   * With 'minimized', readBounds in native-window.ts returns null instead of the four numbers
   * above.
   */
  readonly windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

export interface ScreenInfo {
  readonly id: string;
  readonly isPrimary: boolean;
  readonly devicePixelRatio: number;
  readonly availLeft: number;
  readonly availTop: number;
  readonly availWidth: number;
  readonly availHeight: number;
}

/**
 * Keyed by method name: the pipe's Result type looks a command up here, and one that is absent
 * resolves as void. Parsed JSON is cast without a check, so a wrong field shows up only at run
 * time.
 */
export interface DevToolsResults {
  'Browser.getWindowForTarget': { readonly windowId: number; readonly bounds: WindowBounds };
  'Emulation.getScreenInfos': { readonly screenInfos: readonly ScreenInfo[] };
  'Runtime.evaluate': {
    readonly result: { readonly value?: unknown; readonly objectId?: string; readonly description?: string };
    /**
     * A script that throws still resolves the call, because the pipe rejects only on the message's
     * own error; the exception shows only here.
     */
    readonly exceptionDetails?: { readonly text: string };
  };
  'Runtime.callFunctionOn': DevToolsResults['Runtime.evaluate'];
  'DOM.getFileInfo': { readonly path: string };
}

export interface DevToolsEvents {
  /** Not part of the protocol: raised by the pipe when a session ends. */
  detached(): void;
  'Target.attachedToTarget'(event: { sessionId: string; targetInfo: TargetInfo }): void;
  'Target.detachedFromTarget'(event: { sessionId: string }): void;
  'Target.targetCrashed'(event: { targetId: string; status: string; errorCode: number }): void;
  'Fetch.requestPaused'(event: { requestId: string; frameId: string; request: { url: string } }): void;
  'Page.frameStartedNavigating'(event: { frameId: string; url: string }): void;
  'Page.frameStoppedLoading'(event: { frameId: string }): void;
  'Page.frameNavigated'(event: { frame: { id: string; url: string } }): void;
  'Page.navigatedWithinDocument'(event: { frameId: string; url: string }): void;
  'Page.loadEventFired'(): void;
  'Page.javascriptDialogOpening'(event: { type: 'alert' | 'confirm' | 'prompt' | 'beforeunload' }): void;
  'Page.javascriptDialogClosed'(): void;
  'Runtime.executionContextCreated'(event: {
    /**
     * The id comes back as executionContextId in Runtime.bindingCalled, which names no frame
     * itself; frameId here makes that link.
     */
    context: { id: number; name: string; auxData: { frameId: string } };
  }): void;
  'Runtime.bindingCalled'(event: { executionContextId: number; payload: string }): void;
}
