import { existsSync } from 'node:fs';

/** Returns the file if it exists. Otherwise throws an error that says which tool writes it. */
export function writtenBy(tool: string, file: string): string {
  if (!existsSync(file)) throw new Error(`there is no ${file}: run ${tool} first`);
  return file;
}
