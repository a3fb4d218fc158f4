import { asRecord, recordsOf, textField } from '../../../shared/input.ts';

/** A node with a matching name. The name is only a hint, because it often outlives a copied design. */
export interface FigmaFrameMatch {
  readonly name: string;
  readonly type: string;
  readonly pageName: string;
  readonly nodeId: string;
}

type Problem = { readonly kind: 'view_only' | 'not_found'; readonly message: string };

/**
 * Returns the nodes below a document's pages whose name contains the query, in the order of the file.
 */
export function walkMatchingFrames(document: unknown, query: string): FigmaFrameMatch[] {
  const lowerCaseQuery = query.toLowerCase();
  const matchesBelow = (parent: unknown, pageName: string): FigmaFrameMatch[] =>
    recordsOf(asRecord(parent)['children']).flatMap((node) => {
      const name = textField(node, 'name') ?? '';
      const nodeId = textField(node, 'id') ?? '';
      const match = { name, type: textField(node, 'type') ?? '', pageName, nodeId };
      const own = name.toLowerCase().includes(lowerCaseQuery) ? [match] : [];
      return [...own, ...matchesBelow(node, pageName)];
    });
  return recordsOf(asRecord(document)['children']).flatMap((page) =>
    matchesBelow(page, textField(page, 'name') ?? ''),
  );
}

/** Returns what the service's map of image addresses says about one node. */
export function interpretFigmaImages(
  images: unknown,
  nodeId: string,
  fileKey: string,
): { readonly kind: 'success'; readonly imageUrl: string } | Problem {
  const map = asRecord(images);
  if (!Object.hasOwn(map, nodeId)) {
    return {
      kind: 'not_found',
      message: `Figma did not return an image for nodeId "${nodeId}" in file "${fileKey}". The node may not exist or may not be exportable.`,
    };
  }
  const imageUrl = textField(map, nodeId);
  if (imageUrl) return { kind: 'success', imageUrl };
  return {
    kind: 'view_only',
    message: `Figma returned a null image for nodeId "${nodeId}" in file "${fileKey}" — this is the view-only-file signal (org-level share settings restrict image rendering even with view access). Do not retry; do not fan out to list_figma_frame_candidates (those will also return null). Fall back to metadata/comments grounding for this file.`,
  };
}

export function figmaNodeExists(nodesResponse: unknown, nodeId: string): boolean {
  const nodes = asRecord(asRecord(nodesResponse)['nodes']);
  return Object.hasOwn(nodes, nodeId) && asRecord(nodes[nodeId])['document'] != null;
}

export function unknownNode(nodeId: string, fileKey: string): Problem {
  return {
    kind: 'not_found',
    message: `Figma node id "${nodeId}" does not exist in file "${fileKey}" (the /nodes lookup returned no such node). The null image is a bad-nodeId signal, NOT a view-only restriction. Correct the node id (e.g. re-resolve it via list_figma_frame_candidates) and try again.`,
  };
}
