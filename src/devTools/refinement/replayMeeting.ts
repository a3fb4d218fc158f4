/*
 * Plays the scripted meeting against the live surfacing code and records what came of each step.
 * The seeded store, the transcript and the list of surfaced cards live as long as one replay, so a
 * step sees the lines and cards of the steps before it. Within a step the order matters: the
 * ticket is edited, the lines are added, the screen is drawn, and then the run starts. Telemetry
 * and the logged prompts are caught in local variables during the run and are read after it to
 * build the step's result.
 */
import { keepExchange } from '../../agent/mobile/questions/qaCards.ts';
import type { LiveSurfaceDeps } from '../../agent/surfacing/liveSurfaceTypes.ts';
import { runLiveSurface } from '../../agent/surfacing/runLiveSurface.ts';
import { composeArchitectureHead } from '../../core/context/architectureHead.ts';
import type { Engine } from '../../core/run/toolRun.ts';
import { shortToolName } from '../../core/tools/toolTypes.ts';
import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import { getProjectMemory } from '../../data/memory/projectMemory.ts';
import { buildSurfacingSystemPrompt } from '../../data/prompts/gatherPrompt.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { seedTestWorldStore } from '../sources/seedTestWorld.ts';
import type { Budget } from '../toolkit/budget.ts';
import { drawTicket } from './drawTicket.ts';
import { checkCard, type ReplayedStep } from './refinementChecks.ts';
import { ENGINEER, MEETING, PHONE_BRIEF, REPO_NAME } from './refinementMeeting.ts';
import { AC_AFTER, TICKET } from './refinementTicket.ts';
import type { SandboxTicket } from './sandboxTicket.ts';

/** Five minutes into the refinement. */
const AT = '2026-10-07T23:05:00.000Z';
/**
 * Eighty minutes before AT: in Sydney that is 08:45 against 10:05 on the same morning, so the
 * brief comes before the meeting at ten.
 */
const BRIEFED_AT = '2026-10-07T21:45:00.000Z';
/**
 * The script has nine lines in all, so the window holds the whole meeting. With a script of more
 * than twelve, the oldest lines would drop out first.
 */
const WINDOW_LINES = 12;

/** The heading under which a prompt would show what the phone had answered beforehand. */
const TICKET_PREP_HEADING = "## The engineer's prep before this meeting";

export interface RefinementStep extends ReplayedStep {
  readonly detected: boolean;
  readonly title: string | null;
  readonly tools: readonly string[];
  readonly costUsd: number;
  readonly card: SurfacingCardPayload | null;
  readonly prepInPrompt: boolean;
  /**
   * Present only on a step that isn't ok.
   */
  readonly errorCode?: string | undefined;
}

interface ReplayOptions {
  readonly engine: Engine;
  readonly detectModel: string;
  readonly budget: Budget;
  readonly sources: Omit<LiveSurfaceDeps['sources'], 'meetings'>;
  readonly ticket: SandboxTicket;
  readonly rep: number;
  readonly isBriefed: boolean;
  readonly onStep: (step: RefinementStep) => void;
}

/** Replays one refinement from beginning to end, with the ticket edited partway through. */
export async function replayMeeting(options: ReplayOptions): Promise<RefinementStep[]> {
  const { engine, detectModel, budget, sources, ticket, rep, isBriefed, onStep } = options;
  const meetings = await seedTestWorldStore({ ...ENGINEER, now: AT });
  // The exchange goes into the same store that the run later gets as its meetings source. It has
  // to be there before the first step, or the replay would be no different from one without a
  // brief.
  if (isBriefed) {
    keepExchange(meetings, {
      ...PHONE_BRIEF,
      id: `prep-${TICKET.key.toLowerCase()}`,
      briefDate: BRIEFED_AT.slice(0, 10),
      at: BRIEFED_AT,
      deferToDesktop: false,
      freshnessNote: '',
    });
  }
  // Composed once, so all steps of a replay get the same map.
  const architectureMap = composeArchitectureHead({
    repoDigest: undefined,
    projectMemory: getProjectMemory(meetings.store),
  });
  const transcript: string[] = [];
  // These ids go into the next runs as the cards already shown. The summary later compares a
  // card's supersedes with them to see whether an earlier card was withdrawn.
  const surfaced: { cardId: string; title: string }[] = [];
  const steps: RefinementStep[] = [];
  // A break leaves fewer steps than MEETING has, and the summary then lists the absent ones as
  // failed.
  for (const [index, { frame, edit = false, lines }] of MEETING.entries()) {
    // Without money, the rest of the meeting could only fail.
    if (budget.isSpent()) break;
    // Awaited so that the run can't start while the tracker still has the old line. If the edit is
    // rejected, the whole replay ends with that error.
    if (edit) await ticket.edit(AC_AFTER);
    transcript.push(...lines);
    const tools: string[] = [];
    const prompts: string[] = [];
    // Filled in by emit while the run is under way. It stays undefined if no such event arrives,
    // and the step then counts as failed.
    let surfaceEvent: TelemetryEvent<'live_surface'> | undefined;
    // The budget adds up over all steps, so a step's cost is a difference: 0.30 before and 0.42
    // after make 0.12.
    const spentBefore = budget.spentUsd();
    const screen = await drawTicket(frame);
    const { card, topicDetected } = await runLiveSurface(
      {
        transcriptWindow: transcript.slice(-WINDOW_LINES).join('\n'),
        alreadySurfacedTitles: [...surfaced],
        discoveredContext: {
          repos: [{ id: REPO_NAME, name: REPO_NAME, branch: 'main' }],
          jiraProjects: [{ key: 'WEB', name: TICKET.projectName }],
        },
        architectureMap,
      },
      {
        engine,
        detectModel,
        gatherSystemPrompt: buildSurfacingSystemPrompt(),
        sources: { ...sources, meetings },
        grabFrame: () => Promise.resolve({ frame: screen }),
        onEvent: () => undefined,
        telemetry: {
          emit(event) {
            if (event.kind === 'tool_call') tools.push(shortToolName(event.tool ?? ''));
            if (event.kind === 'live_surface') surfaceEvent = event;
            return Promise.resolve();
          },
        },
        interactions: {
          dir: '',
          // With void the promise yields undefined rather than the new length that push returns.
          append: ({ userPrompt = '' }) => Promise.resolve(void prompts.push(userPrompt)),
        },
      },
    );
    const ok = surfaceEvent?.ok ?? false;
    // Without a card this stays null. In repetition 2, the card of the fourth step (index 3) gets
    // srf_r2s4, so ids from several replays don't collide.
    const cardId = card && `srf_r${rep}s${index + 1}`;
    if (card && cardId) surfaced.push({ cardId, title: card.title });
    const step: RefinementStep = {
      step: index + 1,
      edit,
      ok,
      detected: topicDetected,
      cardId,
      title: card?.title ?? null,
      supersedes: card?.supersedes ?? null,
      ...checkCard(card),
      tools,
      costUsd: budget.spentUsd() - spentBefore,
      card,
      prepInPrompt: prompts.some((prompt) => prompt.includes(TICKET_PREP_HEADING)),
      ...(!ok && { errorCode: budget.isSpent() ? 'BUDGET_SPENT' : surfaceEvent?.errorCode }),
    };
    steps.push(step);
    // Reported at once, so the caller keeps the finished steps even if a later one throws.
    onStep(step);
  }
  meetings.db.close();
  return steps;
}
