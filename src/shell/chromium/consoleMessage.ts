import type { ShellConsoleMessage } from '../types.ts';
import type { EventParams } from './protocol.ts';

const LEVELS: Readonly<Record<string, ShellConsoleMessage['level']>> = {
  debug: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};

/** What a page wrote to its console, in Electron's form. */
export function consoleMessage(call: EventParams<'Runtime.consoleAPICalled'>): ShellConsoleMessage {
  const place = call.stackTrace?.callFrames[0];
  return {
    level: LEVELS[call.type] ?? 'info',
    message: call.args
      .map(({ value, description = '' }: { value?: unknown; description?: string }) =>
        typeof value === 'string' ? value : description || JSON.stringify(value),
      )
      .join(' '),
    lineNumber: place ? place.lineNumber + 1 : 0,
    sourceId: place?.url ?? '',
  };
}

/** An error that nothing in the page has caught. */
export function uncaughtError({
  exceptionDetails,
}: EventParams<'Runtime.exceptionThrown'>): ShellConsoleMessage {
  const { text, exception, lineNumber, url, stackTrace } = exceptionDetails;
  const thrown = exception?.description ?? String(exception?.value ?? '');
  return {
    level: 'error',
    message: `${text} ${thrown}`.trim(),
    lineNumber: lineNumber + 1,
    sourceId: url ?? stackTrace?.callFrames[0]?.url ?? '',
  };
}

/** What the browser itself noted in the page's console, such as a script that it refused to load. */
export function browserNote({ entry }: EventParams<'Log.entryAdded'>): ShellConsoleMessage {
  return {
    level: entry.level === 'verbose' ? 'debug' : entry.level,
    message: entry.text,
    lineNumber: (entry.lineNumber ?? -1) + 1,
    sourceId: entry.url ?? '',
  };
}
