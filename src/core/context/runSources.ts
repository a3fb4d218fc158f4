import type { UserMemory } from '../../data/memory/memoryManager.ts';
import { envText } from '../../shared/env.ts';
import type { UserId } from '../../shared/ids.ts';
import type { ConnectorDeps } from '../connectors/connectorDeps.ts';
import { connectorsForRun } from '../connectors/connectors.ts';
import type { MeetingsDeps } from '../meetings/archive.ts';
import type { AgentContext } from './agentContext.ts';

// What one run gets from the engineer's sources. Call these functions when its request arrives.

export function connectorsOf(context: AgentContext): ConnectorDeps {
  const connectors = connectorsForRun(context.connectorClients, context.keyStore, context.env);
  return { ...connectors, egressPolicy: () => context.discovery.egressPolicy({ connectors }) };
}

/** Returns the engineer's own name, or undefined until the account is known. */
export function userNameOf(
  { getSelfName, env = process.env }: AgentContext,
  userId?: UserId,
): string | undefined {
  return envText(env, 'KELVO_LOCAL_USER_NAME')?.trim() || getSelfName(userId);
}

/** Resolves to undefined without a user, or if their memory can't be opened. */
export async function meetingsOf(
  context: AgentContext,
  userId: UserId | undefined,
  currentMeeting?: MeetingsDeps['currentMeeting'],
): Promise<MeetingsDeps | undefined> {
  const userName = userNameOf(context, userId);
  if (!userId) return undefined;
  try {
    const memory = await context.getMemory()?.forUser(userId);
    return memory && meetingsIn(memory, userName, currentMeeting);
  } catch {
    return undefined;
  }
}

export function meetingsIn(
  { db, store, userId }: UserMemory,
  userName: string | undefined,
  currentMeeting: MeetingsDeps['currentMeeting'],
): MeetingsDeps {
  return { db, store, userId, userName, currentMeeting };
}
