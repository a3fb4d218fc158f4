import { failureText } from './failureText.ts';
import { maskSecrets } from './maskSecrets.ts';

/** What went wrong as one text, with anything that looks like a key masked. */
export function errorText(error: unknown): string {
  if (error instanceof Error || typeof error === 'string') return maskSecrets(failureText(error));
  try {
    return maskSecrets(JSON.stringify(error) ?? String(error));
  } catch {
    return maskSecrets(String(error));
  }
}
