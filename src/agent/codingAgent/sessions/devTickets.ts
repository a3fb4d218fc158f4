import {
  asRecord,
  parseJson,
  recordsOf,
  textField,
  type UnknownRecord,
} from '../../../shared/input.ts';

export interface CodingTicket {
  readonly key: string;
  readonly summary: string;
  readonly description: string;
  /** Always empty for tickets from the issue tracker. */
  readonly comments: readonly UnknownRecord[];
}

type TicketResult =
  | { readonly ok: true; readonly ticket: CodingTicket }
  /** A message for the engineer. */
  | { readonly ok: false; readonly error: string };

export type FetchTicket = (key: string) => Promise<TicketResult>;

/**
 * Returns a source that reads tickets from a file instead of the issue tracker, for trials with your
 * own texts. The file is read again each time, so that edits apply immediately. Returns undefined in a
 * packaged build.
 */
export function devTicketSource(
  isPackaged: boolean,
  path: string | undefined,
  readText: (path: string) => Promise<string>,
): FetchTicket | undefined {
  if (isPackaged || !path) return undefined;
  return async (key) => {
    const tickets = parseJson(await readText(path));
    if (tickets === undefined) throw new Error(`The dev ticket file ${path} isn't JSON.`);
    const all = asRecord(tickets);
    if (!Object.hasOwn(all, key)) {
      return { ok: false, error: `Couldn't find ${key} in the dev ticket file.` };
    }
    const entry = asRecord(all[key]);
    const ticket = {
      key,
      summary: textField(entry, 'summary') ?? '',
      description: textField(entry, 'description') ?? '',
      comments: recordsOf(entry['comments']),
    };
    return { ok: true, ticket };
  };
}
