import type { KeyObject } from 'node:crypto';

/** Key id to Ed25519 public key, as PEM text or ready to use. */
export type SigningKeys = Readonly<Record<string, string | KeyObject>>;

/**
 * The keys that signed overrides are checked with; the private halves are never near the back end.
 * To change a key, release the new one under a new id, sign the live overrides again, and remove the
 * old id in a later release.
 */
export const BUNDLE_SIGNING_KEYS: SigningKeys = {
  main: `-----BEGIN PUBLIC KEY-----
MCowBQYDK2VwAyEAN1B+hrGvOHh6yGCL8xKSPRwApqbLq3iPAia7IHx/Vdk=
-----END PUBLIC KEY-----`,
};
