/** Shows the page. Returns the browser's id for the new document, if there is one. */
type Navigate = () => Promise<{ readonly loaderId?: string; readonly errorText?: string }>;

/** The loads that the program itself requests for a page. Only the latest counts. */
interface OwnLoads {
  /**
   * Resolves when the page has loaded. Rejects if it can't be loaded, or if another load replaces it.
   */
  start(url: string, prepared: Promise<Navigate>): Promise<void>;
  /** Returns whether a request for that address is the one that the program made. */
  includes(url: string): boolean;
  /** Resolves when no load is in progress. */
  finished(): Promise<void>;
  /** The page shows another document, identified by the browser's id for it. */
  onDocument(loaderId: string): void;
  /** The page's document has loaded, as far as it ever will. */
  onLoaded(): void;
  fail(reason: Error): void;
}

interface Load {
  readonly url: string;
  readonly done: Promise<void>;
  succeed(): void;
  fail(error: Error): void;
  /** Its document, once the browser has started loading it. */
  loaderId?: string;
}

export function createOwnLoads(): OwnLoads {
  let current: Load | undefined;
  let shown: string | undefined;
  let isLoaded = false;

  /**
   * Whether the page shows what was requested. At first neither has an id, which doesn't count as a
   * match.
   */
  const isShown = () => current?.loaderId !== undefined && current.loaderId === shown;
  const check = () => {
    if (isLoaded && isShown()) current?.succeed();
  };

  async function begin(load: Load, navigate: Navigate): Promise<void> {
    if (current !== load) return;
    const { loaderId, errorText } = await navigate();
    if (errorText) {
      load.fail(loadError(errorText.replace('net::', ''), load.url));
    } else if (loaderId === undefined) {
      // Only the fragment or the content changed, so the document stays.
      load.succeed();
    } else {
      load.loaderId = loaderId;
      check();
    }
  }

  return {
    async start(url, prepared) {
      current?.fail(loadError('ERR_ABORTED', current.url));
      const load = createLoad(url);
      current = load;
      prepared.then((navigate) => begin(load, navigate)).catch(load.fail);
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
      // If a page redirects before it has loaded, the load is complete when the next page has loaded.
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

/** Ignores fragments, which requests don't have. */
function isSameAddress(one: string, other: string): boolean {
  const bare = (url: string) => new URL(url).href.replace(/#.*$/s, '');
  return URL.canParse(other) && bare(one) === bare(other);
}
