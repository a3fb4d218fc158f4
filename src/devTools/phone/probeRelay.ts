/*
 * Connects a probe to a relay with a token and user id given by the caller, instead of a stored
 * sign-in. The relay client and each doorbell share the same account object, so both act as the
 * same user.
 */
import { createRtdbDoorbell, type Doorbell } from '../../agent/mobile/doorbell/doorbell.ts';
import { createFirebaseRtdbConnector } from '../../agent/mobile/doorbell/firebaseConnector.ts';
import { createRelayClient, type RelayClient } from '../../agent/mobile/relay/relayClient.ts';
import type { Account, SignedInAccount } from '../../data/account/signedInAccount.ts';
import type { UserId } from '../../shared/ids.ts';

/** A relay as a probe uses it, for one fixed account. */
interface ProbeRelay {
  readonly relay: RelayClient;
  readonly account: Pick<SignedInAccount, 'current' | 'getToken' | 'pageUser' | 'tokenFor'>;
  /** Returns the live connection on which rings arrive, over the real database. */
  createDoorbell(apiKey: string, onDoorbell: () => void): Doorbell;
}

export function openProbeRelay(relayUrl: string, token: string, userId: UserId): ProbeRelay {
  const known: Account = { token, userId, name: undefined };
  // Each method returns the fixed values, and `tokenFor` ignores what it is asked for. The token
  // is never renewed here, so it has to outlast the probe.
  const account = {
    current: () => known,
    getToken: () => token,
    pageUser: () => userId,
    tokenFor: () => Promise.resolve(token),
  };
  const relay = createRelayClient({ relayUrl, account });
  return {
    relay,
    account,
    // Nothing connects to the database until this is called, and each call makes a new doorbell
    // with its own connector.
    createDoorbell: (apiKey, onDoorbell) =>
      createRtdbDoorbell({
        relay,
        account,
        apiKey,
        connector: createFirebaseRtdbConnector(),
        onDoorbell,
      }),
  };
}
