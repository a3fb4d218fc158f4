import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import { callService } from './callService.ts';
import type { FigmaService } from './clients/figma.ts';
import type { ConnectorDeps } from './connectorDeps.ts';
import { resolveFigmaToken } from './credentials.ts';
import { failure, numberArgument, success, textArgument } from './results.ts';

const MAX_CANDIDATES = 8;
const DEFAULT_COMMENTS = 10;

const RENDER_FAILURES = {
  view_only: 'FIGMA_VIEW_ONLY',
  not_found: 'FIGMA_NODE_NOT_FOUND',
  fetch_failed: 'FIGMA_IMAGE_FETCH_FAILED',
} as const;

export function listFigmaFrameCandidatesImpl(
  input: UnknownRecord,
  deps: ConnectorDeps,
): Promise<ToolResult> {
  return callFigma(input, deps, async (figma, token, fileKey) => {
    const frames = await figma.searchFrames(token, fileKey, textArgument(input, 'query'));
    const candidates = frames
      .slice(0, MAX_CANDIDATES)
      .map(({ name, pageName, type, nodeId }) => ({ frameName: name, pageName, type, nodeId }));
    const note =
      'Frame names are routing hints only — they may be stale. Use render_figma_frame to see actual content.';
    return success({ fileKey, candidates, note }, candidates.length);
  });
}

export function getFigmaCommentsImpl(
  input: UnknownRecord,
  deps: ConnectorDeps,
): Promise<ToolResult> {
  return callFigma(input, deps, async (figma, token, fileKey) => {
    const query = textArgument(input, 'query').toLowerCase();
    const all = await figma.getComments(token, fileKey);
    const matched = all.filter(({ message }) => message.toLowerCase().includes(query));
    const limit = Math.max(0, numberArgument(input, 'limit', DEFAULT_COMMENTS));
    const comments = matched.slice(0, limit);
    return success({ fileKey, comments, totalMatched: matched.length }, matched.length);
  });
}

export function renderFigmaFrameImpl(
  input: UnknownRecord,
  deps: ConnectorDeps,
): Promise<ToolResult> {
  return callFigma(input, deps, async (figma, token, fileKey) => {
    // Links write it with a hyphen, older ones with an encoded colon.
    const nodeId = textArgument(input, 'nodeId').replace(/(\d)(?:-|%3A)(\d)/gi, '$1:$2');
    const render = await figma.renderFrame(token, fileKey, nodeId);
    if (render.kind !== 'success') return failure(RENDER_FAILURES[render.kind], render.message);
    return {
      ok: true,
      resultCount: 1,
      text: `Rendered Figma frame (fileKey: ${fileKey}, nodeId: ${nodeId}). Describe only what you can see in the image. Do not quote frame, page, or layer names as design content — they may be stale.`,
      media: { data: render.imageBase64, mimeType: render.mimeType },
    };
  });
}

/** Every design tool reads one file: the one that the call names, or the default. */
function callFigma(
  input: UnknownRecord,
  deps: ConnectorDeps,
  call: (figma: FigmaService, token: string, fileKey: string) => Promise<ToolResult>,
): Promise<ToolResult> {
  return callService(
    'figma',
    resolveFigmaToken(deps.keyStore),
    deps.figma,
    async (token, figma) => {
      const fileKey = textArgument(input, 'fileKey') || deps.defaultFigmaFileKey;
      if (fileKey) return call(figma, token, fileKey);
      return failure(
        'NO_FIGMA_FILE',
        'No fileKey provided and no default Figma file is configured.',
      );
    },
  );
}
