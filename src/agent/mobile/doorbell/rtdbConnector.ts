/** An open connection to the realtime database, with what a doorbell needs. */
export interface RtdbSession {
  /** Called at each ring. A value from before the session doesn't count. */
  onDoorbell(listener: () => void): void;
  onConnectionLost(listener: () => void): void;
  /** Stops all calls to listeners. Resolves when nothing is left of the session, and never rejects. */
  close(): Promise<void>;
}

export interface RtdbAccess {
  readonly databaseUrl: string;
  /** Only identifies the project; it grants no access. */
  readonly apiKey: string;
  /** Valid for a short time, and only for one user's subtree of the database. */
  readonly customToken: string;
  readonly uid: string;
}

export interface RtdbConnector {
  /** Rejects if there is no connection within 20 seconds, or if the token isn't accepted. */
  connect(access: RtdbAccess): Promise<RtdbSession>;
}
