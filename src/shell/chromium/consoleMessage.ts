/*
 * Turns three kinds of protocol event into one form of console message. The event's method selects
 * how level, text, address and line are read, and a shared last step fills in what is absent and
 * shifts the line number.
 */
import type { ShellConsoleMessage } from '../types.ts';
import type { EventParams, ProtocolEvent } from './protocol.ts';

type ConsoleEvent = Extract<
  ProtocolEvent,
  { method: 'Runtime.consoleAPICalled' | 'Runtime.exceptionThrown' | 'Log.entryAdded' }
>;

/**
 * Types without an entry, such as log and info, give undefined, which makes message use its
 * default level, info.
 */
const LEVELS: Readonly<Record<string, ShellConsoleMessage['level']>> = {
  debug: 'debug',
  verbose: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};

/**
 * Converts a line on a page's console to Electron's form: what the page logged or left uncaught, or
 * what the browser noted there.
 */
export function consoleMessage(event: ConsoleEvent): ShellConsoleMessage {
  switch (event.method) {
    case 'Runtime.consoleAPICalled':
      return written(event.params);
    case 'Runtime.exceptionThrown':
      return uncaught(event.params);
    case 'Log.entryAdded': {
      const { level, text, url, lineNumber } = event.params.entry;
      return message(LEVELS[level], text, url, lineNumber);
    }
  }
}

function written({
  type,
  args,
  stackTrace,
}: EventParams<'Runtime.consoleAPICalled'>): ShellConsoleMessage {
  // The top frame is the place of the logging call itself.
  const place = stackTrace?.callFrames[0];
  // Strings appear without quotes, and other values by their description or else as JSON, so null
  // becomes "null".
  const texts = args.map(({ value, description = '' }: { value?: unknown; description?: string }) =>
    typeof value === 'string' ? value : description || JSON.stringify(value),
  );
  return message(LEVELS[type], texts.join(' '), place?.url, place?.lineNumber);
}

function uncaught({
  exceptionDetails,
}: EventParams<'Runtime.exceptionThrown'>): ShellConsoleMessage {
  const { text, exception, lineNumber, url, stackTrace } = exceptionDetails;
  // An Error's description includes its stack. A thrown string has no description, so its value is
  // used.
  const thrown = exception?.description ?? String(exception?.value ?? '');
  const place = url ?? stackTrace?.callFrames[0]?.url;
  return message('error', `${text} ${thrown}`.trim(), place, lineNumber);
}

/** The browser numbers lines from 0, people from 1. Without a position, the line is 0. */
function message(
  level: ShellConsoleMessage['level'] = 'info',
  text: string,
  sourceId = '',
  line = -1,
): ShellConsoleMessage {
  return { level, message: text, lineNumber: line + 1, sourceId };
}
