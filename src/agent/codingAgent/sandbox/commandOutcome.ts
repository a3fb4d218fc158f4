/** What a command's words and its output say about it, for the record. */

export function isSandboxDenial(output: string): boolean {
  return /operation not permitted/i.test(output);
}

const GLOBAL_INSTALLS = [
  /^(?:sudo\s+)?(?:pip3?(?:\.\d+)*|python3?(?:\.\d+)*\s+-m\s+pip)(?:\s+-\S+)*\s+install\b/,
  /^(?:sudo\s+)?npm\s+(?:i|install|add)\b.*\s(?:-g|--global)(?!\S)/s,
  /^yarn\s+global\s+add\b/,
  /^pnpm\s+(?:add|i|install)\b.*\s(?:-g|--global)(?!\S)/s,
  /^brew\s+(?:re)?install\b/,
  /^(?:cargo|gem|pipx|go)\s+install\b/,
  /^uv\s+tool\s+install\b/,
];

/** Only used for counting: it is the sandbox that keeps such a command from succeeding. */
export function isGlobalInstall(command: string): boolean {
  return command
    .split(/;|&&|\|\|?/)
    .some((part) => GLOBAL_INSTALLS.some((form) => form.test(part.trim())));
}
