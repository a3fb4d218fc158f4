/** Calls functions across the boundary between a page's own world and the bridge script's. */
interface WorldLink {
  /** Calls the function that the other side provided when it created its end of the link. */
  call(...args: unknown[]): unknown;
}

/**
 * Creates one end of the link; the other world creates the other end, with the two names swapped.
 * Values cross as copies and functions as proxies, in both directions and at any depth, and calls are
 * answered synchronously. This is sent to pages as text, so it can't use anything outside itself.
 * Everything that it needs from the page is stored before the page's first script can change it.
 */
export function createWorldLink(
  names: { readonly own: string; readonly other: string },
  offered: (...args: never[]) => unknown,
): WorldLink {
  type Path = readonly string[];
  type Call = (...args: unknown[]) => unknown;
  /**
   * A value while it crosses. Functions and promises are left out, and referred to by their position.
   */
  interface Parcel {
    readonly value: unknown;
    readonly functions: readonly (readonly [Path, number])[];
    readonly promises: readonly (readonly [Path, number])[];
  }
  type Message =
    | { readonly call: number; readonly args: Parcel }
    | { readonly answer: Parcel }
    | { readonly failure: string; readonly promise?: number }
    | { readonly settled: Parcel; readonly promise: number }
    | { readonly dropped: number };

  const dispatch = globalThis.dispatchEvent.bind(globalThis);
  const CrossingEvent = CustomEvent;
  const functions = new Map<number, Call>([[0, offered as Call]]);
  const promises = new Map<number, { resolve: Call; reject: Call }>();
  const proxies = new FinalizationRegistry<number>((dropped) => post({ dropped }));
  let lastId = 0;
  let reply: Message | undefined;

  const post = (message: Message) => dispatch(new CrossingEvent(names.other, { detail: message }));
  const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

  function pack(root: unknown): Parcel {
    const functionsIn: [Path, number][] = [];
    const promisesIn: [Path, number][] = [];
    const path: string[] = [];
    const copy = (value: unknown): unknown => {
      if (typeof value === 'function') {
        lastId += 1;
        functions.set(lastId, value as Call);
        functionsIn.push([[...path], lastId]);
        return undefined;
      }
      if (typeof value !== 'object' || value === null) return value;
      if (value instanceof Promise) {
        lastId += 1;
        promisesIn.push([[...path], lastId]);
        settle(value, lastId);
        return undefined;
      }
      const inside = (name: string, field: unknown) => {
        path.push(name);
        const copied = copy(field);
        path.pop();
        return copied;
      };
      if (Array.isArray(value)) return value.map((item, index) => inside(String(index), item));
      if (Object.prototype.toString.call(value) !== '[object Object]') return value;
      return Object.fromEntries(
        Object.entries(value).map(([name, field]) => [name, inside(name, field)]),
      );
    };
    return { value: copy(root), functions: functionsIn, promises: promisesIn };
  }

  function settle(result: Promise<unknown>, promise: number): void {
    result.then(
      (value) => post({ settled: pack(value), promise }),
      (error: unknown) => post({ failure: textOf(error), promise }),
    );
  }

  function unpack(parcel: Parcel): unknown {
    const root = { value: parcel.value };
    const put = (path: Path, value: unknown) => {
      let holder: Record<string, unknown> = root;
      let name = 'value';
      for (const next of path) {
        holder = holder[name] as Record<string, unknown>;
        name = next;
        // A property that the value doesn't have itself would come from its prototype.
        if (!Object.hasOwn(holder, name)) return;
      }
      holder[name] = value;
    };
    for (const [path, id] of parcel.functions) {
      const proxy = (...args: unknown[]) => callOther(id, args);
      proxies.register(proxy, id);
      put(path, proxy);
    }
    for (const [path, id] of parcel.promises) {
      put(path, new Promise((resolve, reject) => promises.set(id, { resolve, reject })));
    }
    return root.value;
  }

  function callOther(id: number, args: unknown[]): unknown {
    reply = undefined;
    post({ call: id, args: pack(args) });
    const answer = reply as Message | undefined;
    reply = undefined;
    if (answer && 'answer' in answer) return unpack(answer.answer);
    throw new Error(
      answer && 'failure' in answer ? answer.failure : 'An object could not be cloned.',
    );
  }

  function answerCall(id: number, args: Parcel): void {
    try {
      post({ answer: pack(functions.get(id)?.(...(unpack(args) as unknown[]))) });
    } catch (error) {
      post({ failure: textOf(error) });
    }
  }

  globalThis.addEventListener(names.own, (event) => {
    const message = (event as CustomEvent<Message | null>).detail;
    // A value that can't be copied arrives as undefined, so the caller gets no answer.
    if (!message) return;
    if ('call' in message) {
      answerCall(message.call, message.args);
    } else if ('dropped' in message) {
      functions.delete(message.dropped);
    } else if ('promise' in message && message.promise !== undefined) {
      const waiting = promises.get(message.promise);
      promises.delete(message.promise);
      if ('settled' in message) waiting?.resolve(unpack(message.settled));
      else waiting?.reject(new Error(message.failure));
    } else {
      reply = message;
    }
  });

  return { call: (...args) => callOther(0, args) };
}
