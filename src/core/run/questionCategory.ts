import { REGISTRY_TOOL_NAMES_BY_GROUP } from '../tools/registry.ts';

/** The first group with a tool that ran decides. Other groups say nothing about the question. */
const CATEGORIES = [
  ['browse', 'business_tool'],
  ['repo', 'codebase'],
  ['meetings', 'past_meeting'],
  ['connector', 'connector'],
  ['calendar', 'schedule'],
] as const;

export type QuestionCategory = (typeof CATEGORIES)[number][1] | 'direct';

/** Returns what a question was about, judging by the full names of the tools that ran for it. */
export function deriveMobileQuestionCategory(calledTools: ReadonlySet<string>): QuestionCategory {
  const decisive = CATEGORIES.find(([group]) =>
    REGISTRY_TOOL_NAMES_BY_GROUP[group].some((name) => calledTools.has(name)),
  );
  return decisive?.[1] ?? 'direct';
}
