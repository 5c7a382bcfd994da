/** What the engine answers to the commands whose answers are read, and what it reports. Sizes are in CSS pixels. */
export interface Answers {
  'Browser.getWindowForTarget': { windowId: number; bounds: WindowBounds };
  'DOM.getFileInfo': { path: string };
  'Emulation.getScreenInfos': { screenInfos: ScreenInfo[] };
  'Page.captureScreenshot': { data: string };
  'Page.navigate': { frameId: string; loaderId?: string; errorText?: string };
  'Page.printToPDF': { data: string };
  'Runtime.callFunctionOn': Evaluation;
  'Runtime.evaluate': Evaluation;
  'Target.createTarget': { targetId: string };
  'Target.getTargetInfo': { targetInfo: TargetInfo };
}

/**
 * Keyed by the name of the event. `Report` looks a name up here, so a listener gets the right
 * shape from the name alone.
 */
export interface Reports {
  'Fetch.requestPaused': PausedRequest;
  'Inspector.targetCrashed': object;
  'Log.entryAdded': { entry: { source: string; level: string; text: string; url?: string; lineNumber?: number } };
  'Page.frameNavigated': { frame: Frame };
  'Page.frameRequestedNavigation': { frameId: string; url: string; disposition: string };
  'Page.frameStartedNavigating': { frameId: string; url: string };
  'Page.javascriptDialogOpening': { type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'; message: string };
  'Page.lifecycleEvent': { frameId: string; loaderId: string; name: string };
  'Page.windowOpen': { url: string };
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number };
  'Runtime.consoleAPICalled': { type: string; args: RemoteValue[]; stackTrace?: StackTrace };
  'Runtime.exceptionThrown': { exceptionDetails: ExceptionDetails };
  'Runtime.executionContextCreated': {
    /**
     * `frameId` ties the context to its frame, and `isDefault` tells the page's own world from
     * isolated ones.
     */
    context: { id: number; uniqueId: string; name: string; auxData: { frameId: string; isDefault: boolean } };
  };
  'Target.attachedToTarget': { sessionId: string; targetInfo: TargetInfo };
}

export interface WindowBounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

/** Places and sizes in the pixels of the whole desktop; `avail…` is what panels leave free. */
export interface ScreenInfo {
  left: number;
  top: number;
  width: number;
  height: number;
  /**
   * The four `avail…` values become a display's `workArea`, the four before them its `bounds`.
   */
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  isPrimary: boolean;
}

export interface TargetInfo {
  targetId: string;
  type: string;
  title: string;
  url: string;
  openerId?: string;
}

export interface Frame {
  id: string;
  /**
   * Missing for the main frame of a page.
   */
  parentId?: string;
  loaderId: string;
  url: string;
}

export interface RemoteValue {
  type: string;
  value?: unknown;
  /**
   * Holds what JSON cannot carry, such as `NaN`, `-0` or a bigint; `value` is then absent.
   */
  unserializableValue?: string;
  description?: string;
  /**
   * A handle on an object that stays in the page, to be passed to later commands. Primitives and
   * `undefined` have none, which is how `chooseInPage` sees that its list is used up.
   */
  objectId?: string;
}

interface StackTrace {
  /**
   * Lines count from 0 here, so the first line of a script is 0.
   */
  callFrames: { url: string; lineNumber: number }[];
}

export interface ExceptionDetails {
  text: string;
  url?: string;
  lineNumber: number;
  exception?: RemoteValue;
}

export interface Evaluation {
  result: RemoteValue;
  /**
   * A script that throws still yields an answer, not a failed command: the error shows here.
   */
  exceptionDetails?: ExceptionDetails;
}

/**
 * The request stands still until a command that names its `requestId` decides about it.
 */
export interface PausedRequest {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: { url: string; method: string; headers: Record<string, string> };
}

/**
 * A command that is not listed gives `unknown`: `Answer<'Page.printToPDF'>` has `data`, while
 * `Answer<'Browser.close'>` must be added to `Answers` before anything can be read from it.
 */
export type Answer<Method extends string> = Method extends keyof Answers ? Answers[Method] : unknown;
export type Report<Method extends string> = Method extends keyof Reports ? Reports[Method] : unknown;
