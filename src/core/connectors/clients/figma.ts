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
  /** As the service sent them. */
  readonly createdAt: unknown;
  readonly resolvedAt: unknown;
}

/**
 * `view_only`: the file's owner lets nobody render it. `not_found`: another node id may work. The two
 * ask for different things of a model, so they stay apart.
 */
type FigmaRenderResult =
  | ({ readonly kind: 'success' } & ShownImage)
  | { readonly kind: 'view_only' | 'not_found' | 'fetch_failed'; readonly message: string };

/** Reads an engineer's design files. It only ever reads, and keeps nothing between calls. */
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
      // Pages, their frames and what lies directly in those: whole files can have 100 MB.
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
        // A node that doesn't exist gets the same null image.
        const nodes = await read(token, `files/${file}/nodes?ids=${ids}`).catch(() => undefined);
        return nodes && !figmaNodeExists(nodes, nodeId) ? unknownNode(nodeId, fileKey) : image;
      }
      if (image.kind !== 'success') return image;
      // The address lies on another host, which the token is none of the business of.
      const download = await fetchImpl(image.imageUrl);
      const failure = `Failed to fetch rendered Figma image: HTTP ${download.status}`;
      if (!download.ok) return { kind: 'fetch_failed', message: failure };
      const shown = await toShownImage(Buffer.from(await download.arrayBuffer()));
      return shown
        ? { kind: 'success', ...shown }
        : { kind: 'fetch_failed', message: `${failure}, but no picture` };
    },
  };
}
