import type { ProtocolSession } from './protocol.ts';

/** The loads that the program itself asks of one page; only the latest counts. */
export interface OwnLoads {
  /** Done when the page has loaded; rejects when it can't be, or another load takes its place. */
  start(url: string, session: Promise<ProtocolSession>): Promise<void>;
  /** Whether a request for that address is the one that was asked for. */
  includes(url: string): boolean;
  /** Settles when none is under way. */
  finished(): Promise<void>;
  /** The page shows another document, by the browser's name for it. */
  onDocument(loaderId: string): void;
  /** The document that the page shows has loaded, as far as it ever will. */
  onLoaded(): void;
  fail(reason: Error): void;
}

interface Load {
  readonly url: string;
  readonly done: Promise<void>;
  succeed(): void;
  fail(error: Error): void;
  /** Its document, once the browser has begun on that. */
  loaderId?: string;
}

export function createOwnLoads(): OwnLoads {
  let current: Load | undefined;
  let shown: string | undefined;
  let isLoaded = false;

  /** Whether the page shows what was asked for: at first neither has a name, which is no match. */
  const isShown = () => current?.loaderId !== undefined && current.loaderId === shown;
  const check = () => {
    if (isLoaded && isShown()) current?.succeed();
  };

  async function begin(load: Load, session: ProtocolSession): Promise<void> {
    if (current !== load) return;
    const { loaderId, errorText } = await session.send('Page.navigate', { url: load.url });
    if (errorText) {
      load.fail(loadError(errorText.replace('net::', ''), load.url));
    } else if (loaderId === undefined) {
      // Only the fragment changed: the document stays.
      load.succeed();
    } else {
      load.loaderId = loaderId;
      check();
    }
  }

  return {
    async start(url, session) {
      current?.fail(loadError('ERR_ABORTED', current.url));
      const load = createLoad(url);
      current = load;
      session.then((ready) => begin(load, ready)).catch(load.fail);
      try {
        await load.done;
      } finally {
        if (current === load) current = undefined;
      }
    },
    includes: (url) => current !== undefined && isSameAddress(url, current.url),
    async finished() {
      await current?.done.catch(() => undefined);
    },
    onDocument(loaderId) {
      // A page that sends itself on before it has loaded is done when the next one has.
      if (current && isShown()) current.loaderId = loaderId;
      shown = loaderId;
      isLoaded = false;
    },
    onLoaded() {
      isLoaded = true;
      check();
    },
    fail: (reason) => current?.fail(reason),
  };
}

function createLoad(url: string): Load {
  let succeed!: () => void;
  let fail!: (error: Error) => void;
  const done = new Promise<void>((resolve, reject) => {
    succeed = resolve;
    fail = reject;
  });
  done.catch(() => undefined);
  return { url, done, succeed, fail };
}

function loadError(code: string, url: string): Error {
  return Object.assign(new Error(`${code} loading '${url}'`), { code });
}

/** Fragments don't count: a request has none. */
function isSameAddress(one: string, other: string): boolean {
  const bare = (url: string) => new URL(url).href.replace(/#.*$/s, '');
  return URL.canParse(other) && bare(one) === bare(other);
}
