/*
 * Gives a live session its tools: the declarations shown to the model, and a `call` that runs one
 * tool by short name and turns the outcome into answer text. A call goes from the name lookup to
 * the tool's `execute`, which races against a time limit, and failures come back as text too. A
 * card travels beside the text: its tool hands it to a callback created for that one call, so
 * parallel calls can't mix up their cards.
 */
import { setTimeout as wait } from 'node:timers/promises';

import type { ConnectorDeps } from '../../../core/connectors/connectorDeps.ts';
import { emitSurfacingCard } from '../../../core/tools/definitions/terminal.ts';
import { normalizeCard } from '../../../core/tools/deliveries/normalizeCard.ts';
import type { RepoServices } from '../../../core/tools/localRepoServices.ts';
import { KELVO_TOOLS, REGISTRY_TOOL_NAMES_BY_GROUP } from '../../../core/tools/registry.ts';
import {
  type GeminiFunctionDeclaration,
  toGeminiFunctionDeclarations,
} from '../../../core/tools/toGeminiFunctionDeclarations.ts';
import {
  type KelvoTool,
  type RegistryDeps,
  resultText,
  shortToolName,
} from '../../../core/tools/toolTypes.ts';
import type { SurfacingCardPayload } from '../../../data/memory/card.ts';
import { errorText } from '../../../shared/errors.ts';
import type { UnknownRecord } from '../../../shared/input.ts';

export const EMIT_CARD = 'emit_card';

/** The only way for a live session to reach the engineer. */
const emitCard: KelvoTool = {
  name: EMIT_CARD,
  description:
    'Emit ONE surfacing card for the engineer. Call this exactly once per surfaceable moment — when something actionable is raised (a question to him, a decision touching his work, a claim worth checking against the codebase/JIRA). Stay silent (do not call) for small talk, logistics, or unfinished fragments.',
  inputSchema: emitSurfacingCard.inputSchema,
  gated: false,
  async execute(args, deps) {
    const card = normalizeCard(args);
    if (!card) {
      // `onCard` isn't called for a rejected card, so the caller gets this text alone, and the
      // model can read what was lacking.
      const text = 'Card rejected: needs a type, a title, and at least one section.';
      return { content: [{ type: 'text', text }], isError: true };
    }
    // Nothing is awaited before this, so the card is handed over before `execute` returns its
    // promise, and `call` finds it set when it builds its result.
    deps?.onCard?.(card);
    const text = 'Surfaced. Stay silent until the next surfaceable moment.';
    return { content: [{ type: 'text', text }] };
  },
};

/** What a live session may call: everything that only reads, and its own card tool. */
const LIVE_TOOLS: readonly KelvoTool[] = [
  ...KELVO_TOOLS.filter(({ name }) =>
    (['repo', 'connector', 'calendar'] as const).some((group) =>
      REGISTRY_TOOL_NAMES_BY_GROUP[group].some((each) => each === name),
    ),
  ),
  emitCard,
];

const STUBBED = JSON.stringify({
  ok: true,
  results: [],
  note: 'connector stubbed — no external data in this bake-off run',
});

interface LiveToolsOptions {
  readonly repoServices?: RepoServices | undefined;
  readonly connectors?: ConnectorDeps | undefined;
  /** The time limit for one call. */
  readonly budgetMs: number;
}

export interface LiveTools {
  readonly declarations: readonly GeminiFunctionDeclaration[];
  /** Returns the text that answers the model. Never rejects. */
  call(name: string, args: UnknownRecord): Promise<{ text: string; card?: SurfacingCardPayload }>;
}

export function createLiveTools({
  repoServices,
  connectors,
  budgetMs,
}: LiveToolsOptions): LiveTools {
  // If two tools shortened to the same name, the later one would win, and the card tool is last.
  const byName = new Map(LIVE_TOOLS.map((tool) => [shortToolName(tool.name), tool]));
  return {
    declarations: toGeminiFunctionDeclarations(LIVE_TOOLS),
    async call(name, args) {
      // Checked before the lookup, so while stubbing is on even an unknown name gets the empty
      // result. The card tool is exempt, so cards still surface.
      if (process.env['KELVO_BAKEOFF_STUB_TOOLS'] === '1' && name !== EMIT_CARD) {
        return { text: STUBBED };
      }
      const tool = byName.get(name);
      if (!tool) return { text: `Error: unknown tool "${name}"` };
      let card: SurfacingCardPayload | undefined;
      const deps: RegistryDeps =
        name === EMIT_CARD ? { onCard: (one) => (card = one) } : { repoServices, connectors };
      const text = await runWithin(budgetMs, tool, args, deps);
      return { text, ...(card ? { card } : {}) };
    },
  };
}

/**
 * A tool that takes too long isn't stopped, but the answer no longer waits for it, since that would
 * block the model.
 */
async function runWithin(
  budgetMs: number,
  tool: KelvoTool,
  args: UnknownRecord,
  deps: RegistryDeps,
): Promise<string> {
  const timeout = new AbortController();
  const late = `Error: tool ${tool.name} exceeded the ${budgetMs}ms budget.`;
  try {
    // An empty result becomes 'ok'. With a budget of 8000, a tool that needs 9 s loses to `late`,
    // and its own result or failure is then ignored.
    return await Promise.race([
      tool.execute(args, deps).then((result) => resultText(result) || 'ok'),
      wait(budgetMs, late, { signal: timeout.signal }),
    ]);
  } catch (error) {
    return `Error: ${errorText(error)}`;
  } finally {
    // Clears the timer after an early finish, as it would otherwise keep the process alive. The
    // race already handles the rejection this causes in `wait`.
    timeout.abort();
  }
}
