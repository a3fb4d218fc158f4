import type { BridgeHost } from '../shell/bridgeHost.ts';
import type { BridgeMember, BridgeTable } from './members.ts';

type Wire = Pick<BridgeHost, 'invoke' | 'send' | 'on'>;

/** The object that a page is lent: one function for each member of the table. */
export function makeBridge(table: BridgeTable, wire: Wire): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(table).map(([name, entry]) => [
      name,
      isMember(entry) ? makeOperation(entry, wire) : makeBridge(entry, wire),
    ]),
  );
}

function isMember(entry: BridgeTable[string]): entry is BridgeMember {
  return typeof entry.kind === 'string';
}

function makeOperation(member: BridgeMember, wire: Wire): (...args: never[]) => unknown {
  switch (member.kind) {
    case 'request':
      return (...args) => wire.invoke(member.channel, ...member.pack(...args));
    case 'choice':
      return (argument: unknown) =>
        argument ? wire.invoke(member.withArgument, argument) : wire.invoke(member.withoutArgument);
    case 'message':
      return (...args) => wire.send(member.channel, ...member.pack(...args));
    case 'subscription':
      return (callback: (payload: unknown) => void) =>
        wire.on(member.channel, (payload) => {
          try {
            callback(payload);
          } catch (error) {
            // Thrown on, it would keep the push from those who subscribed later.
            console.error(`A subscriber of '${member.channel}' failed:`, error);
          }
        });
  }
}
