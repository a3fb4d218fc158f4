import { readFile } from 'node:fs/promises';

import { appendLine } from './appendLine.ts';
import { replaceFile } from './settingsFile.ts';

/**
 * Throws for a damaged file and names its path. The parser's own message would quote what was said in a
 * meeting.
 */
export async function readJsonFile<Content = unknown>(path: string): Promise<Content> {
  const text = await readFile(path, 'utf8');
  try {
    return JSON.parse(text) as Content;
  } catch (error) {
    throw new Error(`${path} isn't JSON`, { cause: error });
  }
}

/**
 * Replaces the whole file or nothing, even if the program is killed in the meantime. The file may
 * contain what was said in a meeting.
 */
export async function writeJsonFile(path: string, value: unknown, indent = 2): Promise<void> {
  await replaceFile(path, `${JSON.stringify(value, null, indent)}\n`);
}

/** Adds a line to a file with one JSON value per line, whatever a killed run has left at its end. */
export async function appendJsonLine(path: string, value: unknown): Promise<void> {
  await appendLine(path, `${JSON.stringify(value)}\n`);
}
