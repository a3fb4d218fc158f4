import type { BridgeHost } from '../shell/bridgeHost.ts';
import type { BridgeMember, BridgeTable } from './members.ts';

type Wire = Pick<BridgeHost, 'invoke' | 'send' | 'on'>;

/** Creates the object that a page gets, with one function per member of the table. */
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
            // If this were thrown, later subscribers wouldn't receive the push.
            console.error(`A subscriber of '${member.channel}' failed:`, error);
          }
        });
  }
}
