const UNIT_MS = { h: 3_600_000, m: 60_000, s: 1000, ms: 1 } as const;

/** Reads a duration like "32s", "6m0s" or "250ms". */
export function readDuration(text: string): number | undefined {
  const parts = [...text.matchAll(/(\d{1,9}(?:\.\d{1,9})?)(ms|[hms])/g)];
  if (parts.length === 0) return undefined;
  return parts.reduce((sum, [, n, unit]) => sum + Number(n) * UNIT_MS[unit as 'h'], 0);
}

/**
 * Returns how many milliseconds a vendor wants to pass before the next attempt, from the headers and the
 * message of its refusal. Undefined if it doesn't say.
 */
export function demandedWait(headers: unknown, message: string): number | undefined {
  const header = (name: string): string =>
    (headers instanceof Headers ? headers.get(name) : undefined) ?? '';
  const after = header('retry-after');
  const waits = [
    Number.parseFloat(header('retry-after-ms')),
    /^[\d.]+$/.test(after) ? Number(after) * 1000 : Date.parse(after) - Date.now(),
    readDuration(/try again in ([\d.hms]+)/i.exec(message)?.[1] ?? ''),
    // The time until nothing is used up any more, so the next request could often go earlier.
    ...['requests', 'tokens'].map((kind) =>
      header(`x-ratelimit-remaining-${kind}`) === '0'
        ? readDuration(header(`x-ratelimit-reset-${kind}`))
        : undefined,
    ),
  ];
  return waits.find((ms) => ms !== undefined && ms >= 0);
}
