import { recordsOf, textField } from '../../../shared/input.ts';
import {
  type FigmaFrameMatch,
  figmaNodeExists,
  interpretFigmaImages,
  unknownNode,
  walkMatchingFrames,
} from './figmaNodes.ts';
import { fetchRecord, type HttpFetch } from './http.ts';
import { type ShownImage, toShownImage } from './renderedImage.ts';

interface FigmaComment {
  readonly message: string;
  readonly author: string;
  /** As sent by the service. */
  readonly createdAt: unknown;
  readonly resolvedAt: unknown;
}

/**
 * `view_only`: the file's owner doesn't allow rendering. `not_found`: another node id may work. They
 * are separate because the model should react differently.
 */
type FigmaRenderResult =
  | ({ readonly kind: 'success' } & ShownImage)
  | { readonly kind: 'view_only' | 'not_found' | 'fetch_failed'; readonly message: string };

/** Reads an engineer's design files. It never writes, and stores nothing between calls. */
export interface FigmaService {
  searchFrames(token: string, fileKey: string, query: string): Promise<readonly FigmaFrameMatch[]>;
  getComments(token: string, fileKey: string): Promise<readonly FigmaComment[]>;
  renderFrame(token: string, fileKey: string, nodeId: string): Promise<FigmaRenderResult>;
}

export function createFigmaService(fetchImpl: HttpFetch): FigmaService {
  const read = (token: string, path: string) =>
    fetchRecord(fetchImpl, 'Figma API error: ', `https://api.figma.com/v1/${path}`, {
      headers: { 'X-Figma-Token': token },
    });

  return {
    async searchFrames(token, fileKey, query) {
      // Requests the pages, their frames and the direct children of those, since whole files can have
      // 100 MB.
      const file = await read(token, `files/${encodeURIComponent(fileKey)}?depth=3`);
      return walkMatchingFrames(file['document'], query);
    },

    async getComments(token, fileKey) {
      const { comments } = await read(token, `files/${encodeURIComponent(fileKey)}/comments`);
      return recordsOf(comments).map((comment) => ({
        message: textField(comment, 'message') ?? '',
        author: textField(comment['user'], 'handle') ?? '',
        createdAt: comment['created_at'],
        resolvedAt: comment['resolved_at'],
      }));
    },

    async renderFrame(token, fileKey, nodeId) {
      const [file, ids] = [encodeURIComponent(fileKey), encodeURIComponent(nodeId)];
      const { images } = await read(token, `images/${file}?ids=${ids}&format=png&scale=2`);
      const image = interpretFigmaImages(images, nodeId, fileKey);
      if (image.kind === 'view_only') {
        // A node that doesn't exist also returns null for its image.
        const nodes = await read(token, `files/${file}/nodes?ids=${ids}`).catch(() => undefined);
        return nodes && !figmaNodeExists(nodes, nodeId) ? unknownNode(nodeId, fileKey) : image;
      }
      if (image.kind !== 'success') return image;
      // The address is on another host, which must not receive the token.
      const download = await fetchImpl(image.imageUrl);
      const failure = `Failed to fetch rendered Figma image: HTTP ${download.status}`;
      if (!download.ok) return { kind: 'fetch_failed', message: failure };
      const shown = await toShownImage(Buffer.from(await download.arrayBuffer()));
      return shown
        ? { kind: 'success', ...shown }
        : { kind: 'fetch_failed', message: `${failure}, but no image` };
    },
  };
}
