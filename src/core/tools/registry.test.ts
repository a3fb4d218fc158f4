import { expect, test } from 'vitest';
import { z } from 'zod';

import type { ServiceKey } from '../../data/secureStore/serviceKeys.ts';
import { TOOL_ACCESS, toolsOver } from './definitions/access.ts';
import {
  configuredConnectorToolNames,
  CONNECTOR_TOOLS_BY_SERVICE,
  KELVO_TOOLS,
  REGISTRY_TOOL_NAMES_BY_GROUP,
} from './registry.ts';
import { shortToolName } from './toolTypes.ts';

test('every tool that declares where it looks belongs to one group', () => {
  const named = KELVO_TOOLS.map(({ name }) => shortToolName(name));
  expect(named.toSorted()).toEqual(Object.keys(TOOL_ACCESS).toSorted());
});

test('descriptions stay short, and mention only tools and arguments that exist', () => {
  const known = new Set(KELVO_TOOLS.map(({ name }) => shortToolName(name)));
  for (const { description, inputSchema } of KELVO_TOOLS) {
    // Every model request includes every description.
    expect(description.length).toBeLessThanOrEqual(700);
    const schema = z.toJSONSchema(inputSchema, { io: 'input' });
    const withoutTexts = JSON.stringify(schema, (key, value: unknown) =>
      key === 'description' ? undefined : value,
    );
    const own = new Set(namesIn(withoutTexts));
    const named = namesIn(description + JSON.stringify(schema));
    expect(named.filter((name) => !known.has(name) && !own.has(name))).toEqual([]);
  }
});

/** Returns everything written with underscores. */
function namesIn(text: string): string[] {
  return text.match(/\b[a-z]+(?:_[a-z]+)+\b/g) ?? [];
}

test('only what writes outside the program’s own memory waits for the engineer', () => {
  const gated = KELVO_TOOLS.filter((tool) => tool.gated).map(({ name }) => name);
  expect(gated).toEqual(REGISTRY_TOOL_NAMES_BY_GROUP.handoff);
  expect(gated).toEqual(['mcp__kelvo__write_handoff', 'mcp__kelvo__update']);
});

test('the tools of a group look where the group is meant to', () => {
  const { meetings, repo, connector } = REGISTRY_TOOL_NAMES_BY_GROUP;
  expect(new Set(toolsOver('archive'))).toEqual(new Set(meetings));
  expect(new Set(toolsOver('repo'))).toEqual(new Set(repo));
  expect(new Set(Object.values(CONNECTOR_TOOLS_BY_SERVICE).flat())).toEqual(new Set(connector));
});

test('a run is offered the connector tools whose credentials exist at that moment', () => {
  const { figma, slack, jira, confluence, brave } = CONNECTOR_TOOLS_BY_SERVICE;
  const account = { apiKey: 'key', serviceUrl: 'https://a.example', serviceEmail: 'a@b.example' };
  const keys: Partial<Record<ServiceKey, string>> = {};
  const keyStore = { get: (service: ServiceKey) => keys[service] ?? null };
  expect(configuredConnectorToolNames(undefined)).toEqual([]);
  keys.brave = 'key';
  keys.jira = JSON.stringify(account);
  expect(configuredConnectorToolNames(keyStore)).toEqual([...jira, ...confluence, ...brave]);
  delete keys.brave;
  keys.jira = JSON.stringify({ ...account, serviceEmail: '' });
  keys.slack_session = 'not JSON';
  keys.slack = 'token';
  keys.figma = 'token';
  expect(configuredConnectorToolNames(keyStore)).toEqual([...figma, ...slack]);
});
