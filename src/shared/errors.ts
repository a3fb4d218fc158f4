import { failureText, safeToShow } from './failureText.ts';

/**
 * Describes what went wrong in a string of reasonable length, with anything that looks like a key
 * masked.
 */
export function errorText(error: unknown): string {
  if (error instanceof Error || typeof error === 'string') return safeToShow(failureText(error));
  try {
    return safeToShow(JSON.stringify(error) ?? String(error));
  } catch {
    return safeToShow(String(error));
  }
}
