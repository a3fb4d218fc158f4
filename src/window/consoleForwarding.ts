import type { ShellConsoleMessage, ShellPage } from '../shell/types.ts';

const LABELS: Readonly<Record<string, { label: string; colour: number }>> = {
  debug: { label: 'DEBUG', colour: 90 },
  info: { label: 'INFO', colour: 36 },
  warning: { label: 'WARN', colour: 33 },
  error: { label: 'ERROR', colour: 31 },
};

/** Copies what the page writes to its console into the program's log (development only). */
export function forwardConsole(page: ShellPage, print: (line: string) => void = console.log): void {
  page.on('console-message', (message: ShellConsoleMessage) => print(consoleLine(message)));
}

export function consoleLine(message: ShellConsoleMessage): string {
  const { label, colour } = LABELS[message.level] ?? { label: 'LOG', colour: 37 };
  const file = message.sourceId.replace(/\?.*$/s, '').split('/').at(-1) || 'unknown';
  const coloured = (text: string) => `\u001b[${colour}m${text}\u001b[0m`;
  return `${coloured(`[Renderer ${label}]`)} ${message.message} ${coloured(`(${file}:${message.lineNumber})`)}`;
}
