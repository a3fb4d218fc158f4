import { readFile } from 'node:fs/promises';

import * as z from 'zod';

/**
 * Reads a file that was written by people or other tools. Throws an error that says what is wrong with
 * it.
 */
export async function readJsonFile<Output>(path: string, form: z.ZodType<Output>): Promise<Output> {
  return parseJsonAs(await readFile(path, 'utf8'), form, path);
}

/** Parses JSON text from such a file. Throws an error that says what is wrong with it, and where. */
export function parseJsonAs<Output>(text: string, form: z.ZodType<Output>, where: string): Output {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    throw new Error(`${where} isn't JSON`, { cause: error });
  }
  const { data, error } = form.safeParse(value);
  if (error) throw new Error(`${where} has the wrong format:\n${z.prettifyError(error)}`);
  return data;
}
