import type { KeyObject } from 'node:crypto';

/** Maps key ids to Ed25519 public keys, as PEM text or ready to use. */
export type SigningKeys = Readonly<Record<string, string | KeyObject>>;

/**
 * The keys for checking signed overrides. The private halves are never anywhere near the back end. To
 * change a key, release the new one under a new id, sign the live overrides again, and remove the old
 * id in a later release.
 */
export const BUNDLE_SIGNING_KEYS: SigningKeys = {
  main: `-----BEGIN PUBLIC KEY-----
MCowBQYDK2VwAyEAN1B+hrGvOHh6yGCL8xKSPRwApqbLq3iPAia7IHx/Vdk=
-----END PUBLIC KEY-----`,
};
