/*
 * Answers requests about one sample design file from data in memory. Rendered images are matched
 * first and need no token, whereas paths under the API root need the sample token and then the
 * right file key. An undefined reply means that the path belongs to another service, so the server
 * can ask the next one. A lookup of images returns URLs that lead back to this same host, where
 * the frame's SVG content is turned into a PNG.
 */
import sharp from 'sharp';

import type { HttpReply, SeenRequest } from '../models/scriptedServer.ts';
import { framesOf, SAMPLE_DESIGN_FILE as FILE } from './designFileContent.ts';
import { SAMPLE_TOKENS } from './sampleKeys.ts';

const ROOT = '/v1/';
const IMAGES = '/rendered/';

/** The design files: one file's tree, its comments and its rendered frames. */
export async function answerDesignFiles(request: SeenRequest): Promise<HttpReply | undefined> {
  const { path, query, headers } = request;
  // Has to come before the check for the root, which would turn image paths away with undefined.
  if (path.startsWith(IMAGES)) return serveImage(decodeURIComponent(path.slice(IMAGES.length)));
  if (!path.startsWith(ROOT)) return undefined;
  if (headers['x-figma-token'] !== SAMPLE_TOKENS.figma) {
    return { status: 403, body: { status: 403, err: 'Invalid token' } };
  }
  // For example, /v1/files/KEY/comments gives the kind "files", the key "KEY" and the part
  // "comments". Decoding comes after the split, so an encoded slash stays within its segment.
  const [kind, key, part] = path.slice(ROOT.length).split('/').map(decodeURIComponent);
  if (key !== FILE.key) return { status: 404, body: { status: 404, err: 'Not found' } };
  const ids = (query.get('ids') ?? '').split(',');
  if (kind === 'images') {
    // An unknown id, or a frame without an image, gets null and doesn't fail the whole request.
    const images = ids.map((id) => [id, canRender(id) ? imageUrl(request, id) : null]);
    return { status: 200, body: { err: null, images: Object.fromEntries(images) } };
  }
  if (part === 'comments') return { status: 200, body: { comments: comments() } };
  if (part === 'nodes') {
    const nodes = ids.map((id) => {
      const frame = framesOf(FILE).find((each) => each.id === id);
      return [id, frame ? { document: node(frame, 'FRAME') } : null];
    });
    return { status: 200, body: { name: FILE.name, nodes: Object.fromEntries(nodes) } };
  }
  const pages = FILE.pages.map(({ id, name, frames }) => ({
    id,
    name,
    type: 'CANVAS',
    children: frames.map((frame) => node(frame, 'FRAME')),
  }));
  const document = { id: '0:0', name: 'Document', type: 'DOCUMENT', children: pages };
  return { status: 200, body: { name: FILE.name, document } };
}

interface Node {
  readonly id: string;
  readonly name: string;
  readonly children?: readonly Node[];
}

/**
 * The caller chooses the type of the top node only. Everything below it becomes an INSTANCE, at
 * any depth, and a node without children gets an empty list.
 */
function node({ id, name, children = [] }: Node, type: string): unknown {
  return { id, name, type, children: children.map((child) => node(child, 'INSTANCE')) };
}

function comments() {
  return FILE.comments.map(({ author, created, resolved, message }, index) => ({
    id: String(900 + index),
    message,
    user: { handle: author },
    created_at: created.toISOString(),
    resolved_at: resolved?.toISOString() ?? null,
  }));
}

function canRender(id: string): boolean {
  return framesOf(FILE).some((frame) => frame.id === id && frame.image !== undefined);
}

/** As with the vendor, images are on a separate host that requires no token. */
function imageUrl({ headers }: SeenRequest, id: string): string {
  return `http://${headers.host}${IMAGES}${encodeURIComponent(id)}`;
}

async function serveImage(id: string): Promise<HttpReply> {
  // An unknown frame and a frame without an image both end as undefined, and so in the same 403.
  const inside = framesOf(FILE).find((frame) => frame.id === id)?.image;
  if (inside === undefined) return { status: 403, body: 'Access denied' };
  // Frame content is drawn in units of 640 by 400 and rendered at twice that size: x = 320 lands
  // on pixel 640.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="1280" height="800" viewBox="0 0 640 400"><rect width="640" height="400" fill="#fff"/>${inside}</svg>`;
  const png = await sharp(Buffer.from(svg)).png().toBuffer();
  return { status: 200, headers: { 'content-type': 'image/png' }, body: png };
}
