import type { MeetingId } from '../../shared/ids.ts';
import type { CredentialSource } from '../connectors/connectorDeps.ts';
import { allCredentials } from '../connectors/credentials.ts';
import { HARD_FAILURE_CODES } from '../connectors/errorCodes.ts';
import { sourceOfTool, toolsLimitedBy } from '../tools/definitions/access.ts';
import { CONNECTOR_TOOLS_BY_SERVICE } from '../tools/registry.ts';
import { type KelvoTool, TOOL_NAME_PREFIX, type ToolContentResult } from '../tools/toolTypes.ts';
import { refusal } from './refusal.ts';

const DEFAULT_CONSECUTIVE_LIMIT = 2;

const SERVICE_OF_TOOL = new Map<string, string>(
  Object.entries(CONNECTOR_TOOLS_BY_SERVICE).flatMap(([service, tools]) =>
    tools.map((tool) => [tool, service] as const),
  ),
);

/**
 * Their NOT_FOUND means that the service itself can't be found. From any other tool, it only means that
 * the model named something that doesn't exist, and so it does for a search within a design file.
 */
const SERVICE_SEARCHES: ReadonlySet<string> = new Set(
  toolsLimitedBy('callsAndMisses').filter((name) => sourceOfTool(name) !== 'figma'),
);

interface ConnectorBreakerOptions {
  /** How many consecutive failures switch a service off. */
  readonly consecutiveLimit?: number | undefined;
}

/** Keeps a meeting's runs from calling a broken work tool again and again. */
export interface ConnectorBreaker {
  /**
   * Returns the tool wrapped in its service's breaker. A tool without a service is returned unchanged.
   */
  wrap(tool: KelvoTool): KelvoTool;
  stats(): {
    readonly hardFailures: Readonly<Record<string, number>>;
    readonly blocked: Readonly<Record<string, number>>;
    /** In the order in which they were switched off. */
    readonly trippedServices: readonly string[];
  };
}

export function createConnectorBreaker({
  consecutiveLimit = DEFAULT_CONSECUTIVE_LIMIT,
}: ConnectorBreakerOptions = {}): ConnectorBreaker {
  const services = new Map<string, { streak: number; hardFailures: number; blocked: number }>();
  const tripped = new Set<string>();
  const stateOf = (service: string) => {
    const state = services.get(service) ?? { streak: 0, hardFailures: 0, blocked: 0 };
    services.set(service, state);
    return state;
  };
  const countsOf = (member: 'hardFailures' | 'blocked') =>
    Object.fromEntries(
      [...services].map(([service, state]) => [service, state[member]]).filter(([, n]) => n !== 0),
    ) as Record<string, number>;

  return {
    wrap(tool) {
      // A run's own copy of a tool may have the short name.
      const name = SERVICE_OF_TOOL.has(tool.name) ? tool.name : `${TOOL_NAME_PREFIX}${tool.name}`;
      const service = SERVICE_OF_TOOL.get(name);
      if (service === undefined) return tool;
      const state = stateOf(service);
      return {
        ...tool,
        async execute(args, deps) {
          if (tripped.has(service)) {
            state.blocked += 1;
            return refusal('CONNECTOR_UNAVAILABLE', unavailableText(service, consecutiveLimit));
          }
          const result = await tool.execute(args, deps);
          if (isHardFailure(result)) {
            if (result.errorCode === 'NOT_FOUND' && !SERVICE_SEARCHES.has(name)) return result;
            state.hardFailures += 1;
            state.streak += 1;
            if (state.streak >= consecutiveLimit) tripped.add(service);
          } else {
            state.streak = 0;
          }
          return result;
        },
      };
    },
    stats: () => ({
      hardFailures: countsOf('hardFailures'),
      blocked: countsOf('blocked'),
      trippedServices: [...tripped],
    }),
  };
}

/**
 * Returns the breaker of the current meeting. A new meeting id starts with a fresh one, and so do
 * changed credentials: the engineer may have fixed what switched a service off.
 */
export function createCaptureBreakerSlot(options?: ConnectorBreakerOptions) {
  let current: { meetingId: MeetingId; credentials: string; breaker: ConnectorBreaker } | undefined;
  return {
    forMeeting(meetingId: MeetingId, keyStore?: CredentialSource): ConnectorBreaker {
      const credentials = allCredentials(keyStore);
      if (current?.meetingId !== meetingId || current.credentials !== credentials) {
        current = { meetingId, credentials, breaker: createConnectorBreaker(options) };
      }
      return current.breaker;
    },
  };
}

function isHardFailure({ errorCode }: ToolContentResult): boolean {
  return HARD_FAILURE_CODES.some((code) => code === errorCode);
}

function unavailableText(service: string, limit: number): string {
  const name = service.toUpperCase();
  return `${name} is UNAVAILABLE for the rest of this meeting — ${limit} consecutive hard failures (the service is down or unreachable; this is NOT your query being wrong). Do NOT call ${service} tools again in this meeting; they will fail the same way. Answer from the sources you can still reach, and if something in ${name} matters, say plainly that it could not be reached — never imply it does not exist just because you could not look.`;
}
