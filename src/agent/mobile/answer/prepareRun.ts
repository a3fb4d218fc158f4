import { browseAvailable, browseUnavailableReason } from '../../browse/browseTool.ts';
import { loadConsultMemory } from '../consult/consultMemory.ts';
import { buildMobileAnswerSystemPrompt } from '../prompts/systemPrompt.ts';
import { buildMobileAnswerUserPrompt } from '../prompts/userPrompt.ts';
import type { MobileQuestionV1 } from '../relay/protocol.ts';
import { type AnswerInput, corpusManifestOf } from './answerReport.ts';
import type { MobileAnswerDeps } from './mobileAnswerDeps.ts';
import { offeredTools } from './toolset.ts';

/** Prepares the tools and the prompt of a run. */
export async function prepareRun(
  question: MobileQuestionV1,
  {
    sources,
    browse,
    warmed,
    systemPrompt,
    withheldTools = [],
    consultMemory: memorySwitch,
    now = () => new Date(),
  }: MobileAnswerDeps,
): Promise<AnswerInput> {
  const { repoServices, meetings, connectors, compactRepoMap, codingSessions } = sources;
  const [hasRepos, consultMemory] = await Promise.all([
    // If the list can't be read right now, the engineer may still have repositories, so the tools for
    // code stay.
    repoServices.listRepos().then(
      (repos) => repos.length > 0,
      () => true,
    ),
    memorySwitch === 'off' ? {} : loadConsultMemory(question, meetings),
  ]);
  const canBrowse = browse !== undefined && browseAvailable(browse);
  const texts = { ...warmed, ...consultMemory };
  return {
    systemPrompt:
      systemPrompt ??
      buildMobileAnswerSystemPrompt({
        repos: hasRepos,
        browse: canBrowse,
        browseUnavailable: browseUnavailableReason(browse),
      }),
    userPrompt: buildMobileAnswerUserPrompt({
      ...texts,
      // It must not name repositories that the model has no tools for.
      repoManifest: hasRepos ? texts.repoManifest : undefined,
      question: question.question,
      briefDate: question.briefDate,
      history: question.history,
      now: now(),
    }),
    toolsOffered: offeredTools(
      { repo: hasRepos, browse: canBrowse, codingAgent: codingSessions !== undefined },
      connectors.keyStore,
    ).filter((name) => !withheldTools.includes(name)),
    corpusManifest: corpusManifestOf(texts, compactRepoMap),
  };
}
