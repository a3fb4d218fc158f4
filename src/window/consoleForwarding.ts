import type { ShellConsoleMessage, ShellPage } from '../shell/types.ts';

const LABELS: Readonly<Record<string, { label: string; colour: number }>> = {
  debug: { label: 'DEBUG', colour: 90 },
  info: { label: 'INFO', colour: 36 },
  warning: { label: 'WARN', colour: 33 },
  error: { label: 'ERROR', colour: 31 },
};

/** Copies what the page writes to its console into the program's log (development only). */
export function forwardConsole(page: ShellPage): void {
  page.on('console-message', ({ level, message, sourceId, lineNumber }: ShellConsoleMessage) => {
    const { label, colour } = LABELS[level] ?? { label: 'LOG', colour: 37 };
    const file = sourceId.replace(/\?.*$/s, '').split('/').at(-1) || 'unknown';
    const coloured = (text: string) => `\u001b[${colour}m${text}\u001b[0m`;
    console.log(coloured(`[Renderer ${label}]`), message, coloured(`(${file}:${lineNumber})`));
  });
}
