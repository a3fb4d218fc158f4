/** The part of the DevTools protocol that the shell speaks. */

export interface TargetInfo {
  readonly targetId: string;
  readonly type: string;
  readonly url: string;
  readonly title: string;
  /**
   * Absent if no other page opened this one.
   */
  readonly openerId?: string;
  /**
   * False for a window opened with `noopener`, even though the browser itself still knows which
   * page opened it.
   */
  readonly canAccessOpener: boolean;
}

export interface WindowBounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  /**
   * Any state but "normal" can't be combined with a position or size in the same command. A
   * maximized window must therefore be set to "normal" before it can be moved.
   */
  windowState?: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

interface Viewport {
  readonly pageX: number;
  readonly pageY: number;
  readonly clientWidth: number;
  readonly clientHeight: number;
}

interface ScreenInfo {
  readonly width: number;
  readonly height: number;
  /**
   * The `avail` fields leave out what the system keeps for itself, such as a taskbar. With a bar
   * of 40 at the top of the screen, `availTop` is 40 more than the screen's own top edge.
   */
  readonly availLeft: number;
  readonly availTop: number;
  readonly availWidth: number;
  readonly availHeight: number;
  readonly devicePixelRatio: number;
  readonly isPrimary: boolean;
}

interface RemoteValue {
  readonly type: string;
  readonly value?: unknown;
  readonly description?: string;
  /**
   * Stands for an object that stays in the page, such as the blob of a parcel. The page can't free
   * that object until `Runtime.releaseObject` is sent or its document goes away.
   */
  readonly objectId?: string;
}

interface Evaluation {
  readonly result: RemoteValue;
  /**
   * A script that throws doesn't make the command fail. The reply arrives as usual with this field
   * set, so whoever needs the result must look here first.
   */
  readonly exceptionDetails?: { readonly text: string; readonly exception?: RemoteValue };
}

type Nothing = Record<string, never>;

/** Each command's parameters and result. */
export interface ProtocolCommands {
  'Browser.close': [Nothing, Nothing];
  'Browser.getWindowForTarget': [Nothing, { windowId: number; bounds: WindowBounds }];
  'Browser.setWindowBounds': [{ windowId: number; bounds: WindowBounds }, Nothing];
  'Browser.setPermission': [
    {
      permission: { name: string };
      setting: 'granted' | 'denied';
      origin: string;
    },
    Nothing,
  ];
  /** Of the browser's whole profile. */
  'Storage.getCookies': [Nothing, { cookies: { name: string; value: string; domain: string }[] }];
  'Target.setAutoAttach': [
    {
      autoAttach: true;
      /**
       * Holds each new page before it runs anything, until `Runtime.runIfWaitingForDebugger` is
       * sent to it. Scripts and bindings added in between are in place for its first document.
       */
      waitForDebuggerOnStart: true;
      /**
       * Messages of all sessions then share one connection and are told apart by their
       * `sessionId`.
       */
      flatten: true;
      filter: { type: 'page' }[];
    },
    Nothing,
  ];
  'Target.getTargetInfo': [Nothing, { targetInfo: TargetInfo }];
  'Target.createTarget': [{ url: string; newWindow: boolean }, { targetId: string }];
  'Target.closeTarget': [{ targetId: string }, Nothing];
  'Runtime.enable': [Nothing, Nothing];
  'Runtime.runIfWaitingForDebugger': [Nothing, Nothing];
  'Runtime.addBinding': [{ name: string; executionContextName: string }, Nothing];
  'Runtime.evaluate': [
    {
      expression: string;
      /**
       * Makes the reply wait until the promise that the expression returns has settled. Otherwise
       * the result describes the promise itself.
       */
      awaitPromise?: boolean;
      /**
       * Sends the result as JSON in `value`, where an object would otherwise come back only as an
       * `objectId`.
       */
      returnByValue?: boolean;
      userGesture?: boolean;
    },
    Evaluation,
  ];
  'Runtime.callFunctionOn': [
    {
      functionDeclaration: string;
      /**
       * Unlike the numeric id of a context, this one is never used again for another document, not
       * even in another process. A late call therefore fails instead of running in the wrong page.
       */
      uniqueContextId: string;
      arguments: { value: unknown }[];
      /**
       * Runs the function as if the user had just clicked, which `open` needs to get past the
       * popup blocker.
       */
      userGesture?: boolean;
    },
    Evaluation,
  ];
  'Runtime.releaseObject': [{ objectId: string }, Nothing];
  'IO.resolveBlob': [{ objectId: string }, { uuid: string }];
  'IO.read': [
    { handle: string; size: number },
    { data: string; base64Encoded?: boolean; eof: boolean },
  ];
  'Page.enable': [Nothing, Nothing];
  'Page.getLayoutMetrics': [
    Nothing,
    /** In the page's own units, and in pixels. */
    { cssVisualViewport: Viewport; visualViewport: Viewport },
  ];
  'Page.captureScreenshot': [
    {
      format: 'jpeg';
      /**
       * From 0 to 100.
       */
      quality: number;
      clip: { x: number; y: number; width: number; height: number; scale: number };
    },
    { data: string },
  ];
  'Emulation.setScriptExecutionDisabled': [{ value: boolean }, Nothing];
  'Emulation.getScreenInfos': [Nothing, { screenInfos: ScreenInfo[] }];
  'Page.handleJavaScriptDialog': [{ accept: boolean }, Nothing];
  'Page.bringToFront': [Nothing, Nothing];
  'Page.addScriptToEvaluateOnNewDocument': [
    { source: string; worldName?: string },
    { identifier: string },
  ];
  'Page.navigate': [{ url: string }, { loaderId?: string; errorText?: string }];
  'Fetch.enable': [{ patterns: { resourceType: 'Document' }[] }, Nothing];
  'Fetch.continueRequest': [{ requestId: string }, Nothing];
  'Fetch.fulfillRequest': [{ requestId: string; responseCode: number }, Nothing];
  'Fetch.failRequest': [{ requestId: string; errorReason: 'Aborted' }, Nothing];
}

export interface ProtocolEvents {
  'Target.attachedToTarget': { sessionId: string; targetInfo: TargetInfo };
  'Target.detachedFromTarget': { sessionId: string };
  'Inspector.targetCrashed': Nothing;
  'Runtime.executionContextCreated': {
    context: {
      /**
       * The number by which later events name this context, whereas commands name it by
       * `uniqueId`. Whoever handles `Runtime.bindingCalled` needs the pair to find out where to
       * send an answer.
       */
      id: number;
      uniqueId: string;
      /**
       * For an isolated world, the name it was created with, such as the `worldName` of an added
       * script.
       */
      name: string;
      origin: string;
      auxData: { frameId: string };
    };
  };
  'Runtime.executionContextDestroyed': { executionContextId: number };
  'Runtime.executionContextsCleared': Nothing;
  'Runtime.bindingCalled': { payload: string; executionContextId: number };
  'Runtime.consoleAPICalled': {
    type: string;
    args: RemoteValue[];
    /**
     * The innermost call comes first, and its `lineNumber` counts from 0, so 9 means the tenth
     * line.
     */
    stackTrace?: { callFrames: { url: string; lineNumber: number }[] };
  };
  'Page.frameStartedNavigating': { frameId: string; url: string; navigationType: string };
  'Page.frameNavigated': {
    frame: {
      id: string;
      /**
       * Absent for the top frame.
       */
      parentId?: string;
      loaderId: string;
      url: string;
      /** With its "#". */
      urlFragment?: string;
      /** The address asked for, when the document is the browser's own error page. */
      unreachableUrl?: string;
    };
  };
  'Page.navigatedWithinDocument': { frameId: string; url: string };
  'Page.frameScheduledNavigation': { frameId: string; url: string };
  'Page.frameResized': Nothing;
  'Page.javascriptDialogOpening': { type: string };
  'Page.windowOpen': { url: string };
  'Page.loadEventFired': Nothing;
  'Fetch.requestPaused': {
    /**
     * The request stands still until a `Fetch` command continues, fulfills or fails it by this id.
     */
    requestId: string;
    request: { url: string; method: string };
    frameId: string;
    /**
     * Set when the request follows a redirect, and then names the request that was redirected.
     */
    redirectedRequestId?: string;
  };
}
