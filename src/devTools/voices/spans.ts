/** A stretch of a recording, in milliseconds from its start. The end is exclusive. */
export interface Span {
  readonly a: number;
  readonly b: number;
}

/** Returns how much of a stretch the intervals cover in total. */
export function overlapMs(intervals: readonly Span[], startMs: number, endMs: number): number {
  return intervals.reduce(
    (sum, { a, b }) => sum + Math.max(0, Math.min(b, endMs) - Math.max(a, startMs)),
    0,
  );
}

/** Does the work once for each distinct span, since the repetitions of a window hear the same audio. */
export function oncePerSpan<Result>(work: (span: Span) => Result): (span: Span) => Result {
  const known = new Map<string, { result: Result }>();
  return (span) => {
    const key = spanKey(span);
    let entry = known.get(key);
    if (!entry) known.set(key, (entry = { result: work(span) }));
    return entry.result;
  };
}

export function spanKey({ a, b }: Span): string {
  return `${a}|${b}`;
}

/** Returns the first item for each distinct span. */
export function distinctSpans<Item extends Span>(items: readonly Item[]): Item[] {
  const first = new Map<string, Item>();
  for (const item of items) if (!first.has(spanKey(item))) first.set(spanKey(item), item);
  return [...first.values()];
}
