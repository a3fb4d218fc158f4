import type { BridgeTable } from './members.ts';
import { CODING_PAGE_BRIDGE, DESKTOP_BRIDGE } from './table.ts';

/** Returns the channels on which the pages call the program, for tests. */
export function calledChannels(): string[] {
  return [DESKTOP_BRIDGE, CODING_PAGE_BRIDGE].flatMap(channelsOf);
}

function channelsOf(table: BridgeTable): string[] {
  return Object.values(table).flatMap((entry) => {
    if (typeof entry.kind !== 'string') return channelsOf(entry as BridgeTable);
    if (entry.kind === 'choice') return [entry.withArgument, entry.withoutArgument];
    return entry.kind === 'subscription' ? [] : [entry.channel];
  });
}
