/**
 * What the page's bridge script gets from the shell that runs it. The script is one built file; it
 * runs before any script of the page, in a world of its own, in the top frame of each document.
 */
export interface BridgeHost {
  /**
   * Publishes an object under a global name of the page. The page gets copies of plain values and
   * proxies of functions, frozen; it reaches nothing behind them. Functions may be nested, may take
   * callbacks, and may return promises or functions.
   */
  lend(name: string, object: object): void;
  /** The reply of the channel's handler; rejects when it fails, refuses or is absent. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** A message without a reply. */
  send(channel: string, ...args: unknown[]): void;
  /** Calls back with the arguments of each push; gives the function that ends it. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /** Asks for a window on that address, as a link of the page would: the program decides. */
  openWindow(url: string): void;
  /** Holds the window's `additionalArguments`. */
  readonly argv: readonly string[];
  readonly env: BridgeEnv;
  readonly execPath: string;
  readonly platform: string;
  /** Absent where a page's process can't know it. */
  readonly isPackaged?: boolean;
  /** Address of the document that the script runs in. */
  readonly pageUrl: string;
}

/** The only variables that a page's process is told: the rest of the environment holds keys. */
export const BRIDGE_ENV_NAMES = [
  'KELVO_RUN_MODE',
  'KELVO_CAPTURE_DUMP',
  'KELVO_PERSIST_FRAMES',
  'KELVO_BAKEOFF_RECORD',
  'KELVO_INTERACTIONS_DUMP',
  'npm_package_version',
] as const;

export type BridgeEnv = Readonly<
  Partial<Record<(typeof BRIDGE_ENV_NAMES)[number], string | undefined>>
>;

/** The named variables of an environment that holds more. */
export function bridgeEnv(env: Readonly<Record<string, string | undefined>>): BridgeEnv {
  return Object.fromEntries(
    BRIDGE_ENV_NAMES.flatMap((name) => (env[name] === undefined ? [] : [[name, env[name]]])),
  );
}
