/** What the agent's texts call the engineer while no name is known. */
export const NAMELESS = 'the engineer';

/** The same at the start of a sentence. */
export const atStart = (engineer: string): string =>
  engineer === NAMELESS ? 'The engineer' : engineer;

const MACHINES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Mac',
  linux: 'Linux computer',
  win32: 'Windows computer',
};

/** What the program runs on. */
export const MACHINE = MACHINES[process.platform] ?? 'computer';
