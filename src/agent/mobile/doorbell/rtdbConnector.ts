/** An open connection to the realtime database, as far as a doorbell needs it. */
export interface RtdbSession {
  /** Called at each ring. What stood there before the session began is none. */
  onDoorbell(listener: () => void): void;
  onConnectionLost(listener: () => void): void;
  /** Nobody is called any more. Done when nothing is left of the session; never fails. */
  close(): Promise<void>;
}

export interface RtdbAccess {
  readonly databaseUrl: string;
  /** Names the project; it opens nothing. */
  readonly apiKey: string;
  /** Good for one user's subtree of the database, and for a short time. */
  readonly customToken: string;
  readonly uid: string;
}

export interface RtdbConnector {
  /** Rejects when there is no connection within 20 seconds, or the token isn't taken. */
  connect(access: RtdbAccess): Promise<RtdbSession>;
}
