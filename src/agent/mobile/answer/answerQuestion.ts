/*
 * Turns a question from the phone into one run of the answering model. The outer function keeps
 * the context and the parts, and the function that it returns collects engine, warmed texts,
 * calendar, browser and sources anew for each question. All of it goes to `runMobileAnswer` as one
 * object. The calendar and the browser are awaited first, so a slow one delays the answer.
 */
import type { AgentContext } from '../../../core/context/agentContext.ts';
import { connectorsOf, userNameOf } from '../../../core/context/runSources.ts';
import { resolveEngine } from '../../../core/run/engine.ts';
import type { CodingSessionReader } from '../../../core/tools/codingSessionReader.ts';
import { builtInRoleModel } from '../../../models/roleModels.ts';
import { envText } from '../../../shared/env.ts';
import type { UserId } from '../../../shared/ids.ts';
import type { BrowseToolDeps } from '../../browse/browseTool.ts';
import type { AnswerMobileQuestion } from '../answerPort.ts';
import type { CalendarWarmer } from '../context/calendarSnapshot.ts';
import type { RepoWarmer } from '../context/repoWarmer.ts';
import { runMobileAnswer } from './runMobileAnswer.ts';

interface AnswerParts {
  /**
   * Only `read` is asked for, so a plain object will do in a test.
   */
  readonly calendarWarmer: Pick<CalendarWarmer, 'read'>;
  readonly repoWarmer: Pick<RepoWarmer, 'read'>;
  /** Called for each question, because both may become available late, or never. */
  readonly getCodingSessions: (userId: UserId) => CodingSessionReader | undefined;
  readonly getBrowse: () => BrowseToolDeps | undefined;
  /** Called when an answer has stored a note. The answer waits for it. */
  readonly onMemoryChanged: (userId: UserId) => Promise<void>;
}

/** Answers each question with the settings, keys and context of the moment when it arrives. */
export function createMobileAnswerRunAnswer(
  context: AgentContext,
  parts: AnswerParts,
): AnswerMobileQuestion {
  const { env = process.env } = context;
  return async (question, { userId, db, store }, hooks) => {
    const role = question.source === 'conversation' ? 'conversationAnswer' : 'cardChat';
    // Resolved here and not in the outer function, so that a changed key or model counts from the
    // next question on.
    const engine = resolveEngine(role, context);
    const { head, consultHead, identity, repoMap } = context.warmed.read(userId);
    const { manifest, compactRepoMap } = parts.repoWarmer.read();
    const calendar = await parts.calendarWarmer.read();
    const browse = parts.getBrowse();
    // A question may arrive while the program is still starting. Without this wait, the run could
    // begin before the browser is connected and lack its tool.
    await browse?.ready;
    const userName = userNameOf(context, userId);
    // To compare answers with and without the name: "prompt", "tool", "both" or anything else.
    const nameGoesTo = envText(env, 'KELVO_IDENTITY_MODE')?.toLowerCase() ?? 'both';
    // With "tool", only the meeting tools get the name, and with "prompt" only the prompt. Unset
    // means both, and any other word, such as "none", means neither.
    const nameFor = (place: 'prompt' | 'tool'): string | undefined =>
      [place, 'both'].includes(nameGoesTo) ? userName : undefined;

    // The fallback model is the one for `cardChat`, even when the role is `conversationAnswer`.
    // Where `||` chooses between two texts, an empty one counts as missing too.
    const result = await runMobileAnswer(question, {
      engine: { ...engine, fallbackModel: builtInRoleModel('cardChat', engine.provider) },
      role,
      env,
      sources: {
        calendar: context.calendar,
        repoServices: context.repoServices,
        connectors: connectorsOf(context),
        meetings: { db, store, userId, userName: nameFor('tool') },
        memory: { store, userId, sourceQuestionId: question.id },
        compactRepoMap: repoMap || compactRepoMap,
        codingSessions: parts.getCodingSessions(userId),
      },
      browse,
      warmed: {
        userName: nameFor('prompt'),
        projectIdentity: identity,
        memoryHead: consultHead || head,
        repoManifest: manifest,
        calendarSnapshot: calendar?.json,
        calendarSnapshotAt: calendar?.warmedAt,
      },
      telemetry: context.telemetry,
      interactions: context.interactions,
      hooks,
    });
    // The next question must already find the new fact.
    if (result.ok && result.answer.contextNotes) {
      // A failed refresh is ignored, because the answer is complete and must still reach the
      // phone.
      await parts.onMemoryChanged(userId).catch(() => undefined);
    }
    return result;
  };
}
