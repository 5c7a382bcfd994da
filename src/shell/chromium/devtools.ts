/** What the engine answers to the commands whose answers are read, and what it reports. Sizes are in CSS pixels. */
export interface Answers {
  'Browser.getWindowForTarget': { windowId: number; bounds: WindowBounds };
}

export interface Reports {
  'Target.attachedToTarget': { sessionId: string; targetInfo: TargetInfo; waitingForDebugger: boolean };
}

export interface WindowBounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

export interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  openerId?: string;
}

export type Answer<Method extends string> = Method extends keyof Answers ? Answers[Method] : unknown;
export type Report<Method extends string> = Method extends keyof Reports ? Reports[Method] : unknown;
