import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import { callService } from './callService.ts';
import type { ConnectorDeps } from './connectorDeps.ts';
import { resolveSlackAuth } from './credentials.ts';
import { numberArgument, success, textArgument } from './results.ts';

const DEFAULT_COUNT = 20;

export function slackSearchImpl(input: UnknownRecord, deps: ConnectorDeps): Promise<ToolResult> {
  return callService('slack', resolveSlackAuth(deps.keyStore), deps.slack, async (auth, slack) => {
    const count = numberArgument(input, 'count', DEFAULT_COUNT);
    const messages = await slack.searchMessages(auth, textArgument(input, 'query'), count);
    return success({ count: messages.length, messages }, messages.length);
  });
}

export function slackReadThreadImpl(
  input: UnknownRecord,
  deps: ConnectorDeps,
): Promise<ToolResult> {
  return callService('slack', resolveSlackAuth(deps.keyStore), deps.slack, async (auth, slack) => {
    const [channel, ts] = [textArgument(input, 'channel'), textArgument(input, 'ts')];
    const messages = await slack.readThread(auth, channel, ts);
    return success({ count: messages.length, messages }, messages.length);
  });
}
