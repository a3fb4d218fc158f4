import type { Database } from '@firebase/database';

import type { RtdbConnector } from './rtdbConnector.ts';

const CONNECT_TIMEOUT_MS = 20_000;

/** The only place that knows the realtime database's client. It is loaded with the first connection. */
export function createFirebaseRtdbConnector(connectTimeoutMs = CONNECT_TIMEOUT_MS): RtdbConnector {
  let connections = 0;
  return {
    async connect({ databaseUrl, apiKey, customToken, uid }) {
      const [{ deleteApp, initializeApp }, auth, database] = await Promise.all([
        import('@firebase/app'),
        import('@firebase/auth'),
        import('@firebase/database'),
      ]);
      // An earlier connection may still be closing, and two clients can't have the same name.
      connections += 1;
      const name = `kelvo-doorbell-${Date.now()}-${connections}`;
      const app = initializeApp({ apiKey, databaseURL: databaseUrl }, name);
      const signIn = auth.initializeAuth(app, { persistence: auth.inMemoryPersistence });
      let isClosed = false;
      let db: Database | undefined;
      const close = async (): Promise<void> => {
        isClosed = true;
        if (db) database.goOffline(db);
        // Without this, renewing the sign-in would keep the process alive for minutes.
        await signIn.signOut().catch(() => undefined);
        await deleteApp(app).catch(() => undefined);
      };

      // The client gives up on a sign-in without a reply, but not on one whose reply breaks off.
      let timer: NodeJS.Timeout | undefined;
      const tooLate = new Promise<never>((_resolve, reject) => {
        const fail = () => reject(new Error('rtdb connect timeout'));
        timer = setTimeout(fail, connectTimeoutMs);
      });
      try {
        await Promise.race([auth.signInWithCustomToken(signIn, customToken), tooLate]);
        db = database.getDatabase(app);
        const bell = database.ref(db, `desktops/${uid}/doorbell`);
        const rings = listeners(() => isClosed);
        const losses = listeners(() => isClosed);
        const isUp = new Promise<void>((resolve) => {
          let wasUp = false;
          database.onValue(database.ref(db as Database, '.info/connected'), (state) => {
            if (state.val() === true) {
              wasUp = true;
              resolve();
            } else if (wasUp) losses.call();
          });
        });
        await Promise.race([isUp, tooLate]);
        let isFirst = true;
        database.onValue(bell, () => {
          if (!isFirst) rings.call();
          isFirst = false;
        });
        return { onDoorbell: rings.add, onConnectionLost: losses.add, close };
      } catch (error) {
        await close();
        throw error;
      } finally {
        clearTimeout(timer);
      }
    },
  };
}

/** If one fails, the others are still called. */
function listeners(isClosed: () => boolean) {
  const all: (() => void)[] = [];
  return {
    add: (listener: () => void): void => void all.push(listener),
    call(): void {
      for (const listener of all) {
        if (isClosed()) return;
        try {
          listener();
        } catch {
          // The listener is responsible for its own errors.
        }
      }
    },
  };
}
