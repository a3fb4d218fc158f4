import type { ShellConsoleMessage } from '../types.ts';
import type { ProtocolEvents } from './protocolTypes.ts';

const LEVELS: Readonly<Record<string, ShellConsoleMessage['level']>> = {
  debug: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};

/** What a page wrote to its console, in Electron's form. */
export function consoleMessage(
  call: ProtocolEvents['Runtime.consoleAPICalled'],
): ShellConsoleMessage {
  const place = call.stackTrace?.callFrames[0];
  return {
    level: LEVELS[call.type] ?? 'info',
    message: call.args
      .map(({ value, description = '' }) =>
        typeof value === 'string' ? value : description || JSON.stringify(value),
      )
      .join(' '),
    lineNumber: place ? place.lineNumber + 1 : 0,
    sourceId: place?.url ?? '',
  };
}
