import { type Env, envText } from '../../../shared/env.ts';

/** Set by the build. Missing if the program runs from its source. */
declare const BUILT_FIREBASE_WEB_API_KEY: string | undefined;

/**
 * Returns the key that identifies the realtime database's project. Without one there is no doorbell.
 */
export function resolveFirebaseWebApiKey(env: Env): string | undefined {
  const built =
    typeof BUILT_FIREBASE_WEB_API_KEY === 'string' ? BUILT_FIREBASE_WEB_API_KEY : undefined;
  return envText(env, 'KELVO_FIREBASE_WEB_API_KEY') ?? (built || undefined);
}
