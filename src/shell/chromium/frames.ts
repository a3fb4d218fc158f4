import type { ProtocolEvent } from './protocol.ts';

/** A frame as handlers see it in an event's `senderFrame`. */
export interface CallerFrame {
  /** "null" when the document's real origin isn't the one that its address shows. */
  readonly url: string;
  readonly origin: string;
  readonly parent: CallerFrame | null;
}

/** Tells who a script in a page is, from the number that the browser puts on each call. */
export interface FrameTable {
  /** Notes what an event tells of frames and of the worlds that scripts run in. */
  follow(event: ProtocolEvent): void;
  /** None once the document has gone. */
  callerOf(contextId: number): { world: string; frame: CallerFrame } | undefined;
  /** The top frame's world of that name, as the browser knows it across processes. */
  topWorld(name: string): string | undefined;
}

interface World {
  readonly uniqueId: string;
  readonly name: string;
  readonly origin: string;
  readonly frameId: string;
}

/** How the browser writes the origin of a document that shares it with nobody. */
const OPAQUE_ORIGIN = '://';

/** `topFrame` is the browser's name of the page's top frame. */
export function createFrameTable(topFrame: string): FrameTable {
  const frames = new Map<string, { url: string; parentId?: string }>();
  const worlds = new Map<number, World>();

  function frameOf(frameId: string, origin = ''): CallerFrame | undefined {
    const frame = frames.get(frameId);
    if (!frame) return undefined;
    const parent = frame.parentId === undefined ? null : frameOf(frame.parentId);
    return parent === undefined ? undefined : { url: honestUrl(frame.url, origin), origin, parent };
  }

  return {
    follow(event) {
      switch (event.method) {
        case 'Page.frameNavigated': {
          const { id, parentId, url, urlFragment = '' } = event.params.frame;
          if (id === topFrame) frames.clear();
          frames.set(id, { url: url + urlFragment, ...(parentId !== undefined && { parentId }) });
          break;
        }
        case 'Page.navigatedWithinDocument': {
          const frame = frames.get(event.params.frameId);
          if (frame) frame.url = event.params.url;
          break;
        }
        case 'Runtime.executionContextCreated': {
          const { id, uniqueId, name, origin, auxData } = event.params.context;
          worlds.set(id, { uniqueId, name, origin, frameId: auxData.frameId });
          break;
        }
        case 'Runtime.executionContextDestroyed':
          worlds.delete(event.params.executionContextId);
          break;
        case 'Runtime.executionContextsCleared':
        case 'Inspector.targetCrashed':
          worlds.clear();
          break;
      }
    },
    callerOf(contextId) {
      const world = worlds.get(contextId);
      const frame = world && frameOf(world.frameId, world.origin);
      return frame && { world: world.uniqueId, frame };
    },
    topWorld(name) {
      const isWanted = (world: World) => world.name === name && world.frameId === topFrame;
      return [...worlds.values()].find(isWanted)?.uniqueId;
    },
  };
}

/**
 * A sandboxed document shows a trusted address and yet shares no origin with it: whoever judges a
 * caller by its address must not be deceived.
 */
function honestUrl(url: string, origin: string): string {
  const { protocol, origin: shown } = new URL(url);
  if (protocol === 'http:' || protocol === 'https:') return shown === origin ? url : 'null';
  return protocol === 'file:' && origin === OPAQUE_ORIGIN ? 'null' : url;
}
