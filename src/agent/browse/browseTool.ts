import { textField, type UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import { type BrowseDeps, browseOnce } from './browseOnce.ts';
import type { ExtensionBridge } from './extension/extensionBridge.ts';

/** How often a single answer on the phone may browse. */
export const BROWSE_CALLS_PER_ANSWER = 2;

export interface BrowseToolDeps extends BrowseDeps {
  readonly bridge: () => ExtensionBridge | undefined;
  /** After a start of the program, an open browser takes a moment to connect. */
  readonly ready?: Promise<unknown> | undefined;
}

/** A browser has one window for runs, so there can be only one run at a time. */
const busy = new WeakSet<ExtensionBridge>();

const refusal = (errorCode: string, text: string): ToolResult => ({ ok: false, errorCode, text });

/** Returns whether a browse could run now. */
export function browseAvailable(deps: BrowseToolDeps): boolean {
  return (
    deps.bridge()?.connected() === true &&
    deps.googleApiKey() !== '' &&
    deps.settings().mode !== 'off'
  );
}

/**
 * Returns what the engineer has to change so that Kelvo can browse. Returns undefined if it already
 * can, or if there is no key, because no other change helps without one.
 */
export function browseUnavailableReason(
  deps: BrowseToolDeps | undefined,
): 'off' | 'extension' | undefined {
  if (!deps || deps.googleApiKey() === '' || browseAvailable(deps)) return undefined;
  return deps.settings().mode === 'off' ? 'off' : 'extension';
}

/** Looks something up in the engineer's own browser without changing anything there. Never rejects. */
export async function browseBusinessToolImpl(
  args: UnknownRecord,
  deps: BrowseToolDeps,
): Promise<ToolResult> {
  const bridge = deps.bridge();
  if (!bridge || !browseAvailable(deps)) {
    return refusal(
      'BROWSE_UNAVAILABLE',
      "Browsing isn't available right now: it's turned off in Settings, the Kelvo Chrome extension isn't connected, or there's no Google key. Answer without it and say so.",
    );
  }
  if (deps.isCancelled?.()) {
    return refusal(
      'BROWSE_CANCELLED',
      'The user ended the conversation, so the browse was not started. Answer briefly without it.',
    );
  }
  if (busy.has(bridge)) {
    return refusal(
      'BROWSE_BUSY',
      'Another browse is already running on this desktop. Answer from what you have.',
    );
  }
  busy.add(bridge);
  try {
    // Some models send an empty text for an argument that they mean to leave out.
    const url = textField(args, 'url')?.trim() || undefined;
    return await browseOnce(bridge, textField(args, 'question') ?? '', url, deps);
  } finally {
    busy.delete(bridge);
  }
}
