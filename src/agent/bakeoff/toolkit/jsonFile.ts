import { readFile } from 'node:fs/promises';

/** Throws for a damaged one with its path: the parser's own message quotes what a meeting said. */
export async function readJsonFile<Content = unknown>(path: string): Promise<Content> {
  const text = await readFile(path, 'utf8');
  try {
    return JSON.parse(text) as Content;
  } catch (error) {
    throw new Error(`${path} holds no JSON`, { cause: error });
  }
}
