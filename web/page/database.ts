/**
 * Opens a browser database with these stores. Add new ones at the end. What is written there survives a
 * crash. On a full disk, the browser can't open the database, or closes it; the next use tries again.
 */
export function openDatabase(name: string, ...stores: string[]): () => Promise<IDBDatabase> {
  let database: Promise<IDBDatabase> | undefined;
  const open = async (): Promise<IDBDatabase> => {
    const request = indexedDB.open(name, stores.length);
    request.addEventListener('upgradeneeded', ({ oldVersion }) => {
      for (const store of stores.slice(oldVersion)) request.result.createObjectStore(store);
    });
    const forget = (): void => {
      database = undefined;
    };
    try {
      const opened = await resultOf(request);
      opened.addEventListener('close', forget);
      return opened;
    } catch (error) {
      forget();
      throw error;
    }
  };
  return () => (database ??= open());
}

export function resultOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.addEventListener('success', () => resolve(request.result));
    request.addEventListener('error', () => reject(request.error ?? new Error('No database')));
  });
}
