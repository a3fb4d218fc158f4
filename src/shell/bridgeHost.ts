/**
 * What the page's bridge script gets from the shell that runs it. The script is a single built file. It
 * runs before any script of the page, in a separate world, in the top frame of each document.
 */
export interface BridgeHost {
  /**
   * Publishes an object under a global name of the page. The page gets copies of plain values and
   * proxies of functions, all frozen, and can reach nothing behind them. Functions may be nested, may
   * accept callbacks, and may return promises or functions.
   */
  expose(name: string, object: object): void;
  /**
   * Resolves to the reply of the channel's handler. Rejects if the handler fails, refuses or doesn't
   * exist.
   */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Sends a message without a reply. */
  send(channel: string, ...args: unknown[]): void;
  /** Calls the listener with the arguments of each push. Returns a function that ends this. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /** Requests a window for this address, as a link on the page would. The program decides. */
  openWindow(url: string): void;
  /** Contains the window's `additionalArguments`. */
  readonly argv: readonly string[];
  readonly env: BridgeEnv;
  readonly execPath: string;
  readonly platform: string;
  /** Undefined if a page's process can't know it. */
  readonly isPackaged?: boolean;
  /** The address of the document in which the script runs. */
  readonly pageUrl: string;
}

/**
 * The only variables that a page's process can read, because the rest of the environment contains keys.
 */
const BRIDGE_ENV_NAMES = [
  'KELVO_RUN_MODE',
  'KELVO_CAPTURE_DUMP',
  'KELVO_PERSIST_FRAMES',
  'KELVO_BAKEOFF_RECORD',
  'KELVO_INTERACTIONS_DUMP',
  'npm_package_version',
] as const;

type BridgeEnv = Readonly<Partial<Record<(typeof BRIDGE_ENV_NAMES)[number], string | undefined>>>;

/** Returns only the named variables of an environment. */
export function bridgeEnv(env: Readonly<Record<string, string | undefined>>): BridgeEnv {
  return Object.fromEntries(
    BRIDGE_ENV_NAMES.flatMap((name) => (env[name] === undefined ? [] : [[name, env[name]]])),
  );
}
