import { fromEngine } from './addresses.ts';
import type { RemoteValue } from './devtools.ts';
import type { EnginePage } from './page.ts';

export interface ConsoleMessage {
  level: 'info' | 'warning' | 'error' | 'debug';
  message: string;
  sourceId: string;
  lineNumber: number;
}

const LEVELS: Record<string, ConsoleMessage['level']> = {
  warning: 'warning',
  error: 'error',
  assert: 'error',
  debug: 'debug',
  verbose: 'debug',
};

/** The engine's word on the question that holds pages of ours back from leaving. The page knows nothing of it. */
const OWN_DOING = "Blocked attempt to show a 'beforeunload' confirmation panel";

/** The engine tells of a page's complaints in three ways: refusals of the page's policy come only in the last. */
export function watchConsole(page: EnginePage, tell: (message: ConsoleMessage) => void): void {
  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    const place = stackTrace?.callFrames[0];
    tell({
      level: LEVELS[type] ?? 'info',
      message: args.map(textOf).join(' '),
      sourceId: fromEngine(place?.url ?? ''),
      lineNumber: (place?.lineNumber ?? -1) + 1,
    });
  });
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, url, lineNumber } }) => {
    const message = exception ? `${text} ${textOf(exception)}` : text;
    tell({ level: 'error', message, sourceId: fromEngine(url ?? ''), lineNumber: lineNumber + 1 });
  });
  page.on('Log.entryAdded', ({ entry: { level, text, url, lineNumber } }) => {
    if (text.startsWith(OWN_DOING)) return;
    const place = { sourceId: fromEngine(url ?? ''), lineNumber: (lineNumber ?? -1) + 1 };
    tell({ level: LEVELS[level] ?? 'info', message: text, ...place });
  });
}

const textOf = ({ value, unserializableValue, description }: RemoteValue): string =>
  String(description ?? unserializableValue ?? value);
