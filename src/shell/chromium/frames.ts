import type { ProtocolEvent } from './protocol.ts';

/** A frame as handlers see it in an event's `senderFrame`. */
export interface CallerFrame {
  /** "null" if the document's real origin isn't the one in its address. */
  readonly url: string;
  readonly origin: string;
  readonly parent: CallerFrame | null;
}

/** Identifies a script in a page by the number that the browser adds to each call. */
interface FrameTable {
  /** Records what an event says about frames and about the worlds in which scripts run. */
  follow(event: ProtocolEvent): void;
  /** Returns undefined once the document is gone. */
  callerOf(contextId: number): { world: string; frame: CallerFrame } | undefined;
  /**
   * Returns the browser's id for the top frame's world with this name, which is valid across processes.
   */
  topWorld(name: string): string | undefined;
}

interface World {
  readonly uniqueId: string;
  readonly name: string;
  readonly origin: string;
  readonly frameId: string;
}

/** How the browser writes the origin of a document that shares it with no other. */
const OPAQUE_ORIGIN = '://';

/** `topFrame` is the browser's id for the page's top frame. */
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
 * A sandboxed document has a trusted address, but doesn't share its origin. Code that judges a caller
 * by its address must not be deceived by that.
 */
function honestUrl(url: string, origin: string): string {
  const { protocol, origin: shown } = new URL(url);
  if (protocol === 'http:' || protocol === 'https:') return shown === origin ? url : 'null';
  return protocol === 'file:' && origin === OPAQUE_ORIGIN ? 'null' : url;
}
