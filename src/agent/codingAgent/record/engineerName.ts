/** What prompts and messages call the engineer while the name isn't known. */
export const UNNAMED_ENGINEER = 'the engineer';

/** Returns what to call the engineer at the start of a sentence. */
export const atSentenceStart = (engineer: string): string =>
  engineer === UNNAMED_ENGINEER ? 'The engineer' : engineer;

const MACHINES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Mac',
  linux: 'Linux computer',
  win32: 'Windows computer',
};

/** What the program is running on. */
export const MACHINE = MACHINES[process.platform] ?? 'computer';
