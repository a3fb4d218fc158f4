import { asRecord } from '../../shared/input.ts';
import { buildBriefingSystemPrompt } from '../prompts/briefingPrompt.ts';
import { buildCardChatSystemPrompt } from '../prompts/cardChatPrompt.ts';
import { PHASE0_SYSTEM_PROMPT } from '../prompts/chatPrompt.ts';
import { buildDetectSystemPrompt } from '../prompts/detectPrompt.ts';
import { buildSurfacingSystemPrompt } from '../prompts/gatherPrompt.ts';
import type { ConfigBundle, SystemPromptKey } from './configBundle.ts';

export const BUILT_IN_SYSTEM_PROMPTS: Readonly<Record<SystemPromptKey, string>> = {
  chat: PHASE0_SYSTEM_PROMPT,
  surfacingDetect: buildDetectSystemPrompt(),
  surfacingGather: buildSurfacingSystemPrompt(),
  briefing: buildBriefingSystemPrompt(),
  cardChat: buildCardChatSystemPrompt(),
};

/** Used until the back end's first bundle arrives. */
export const DEFAULT_BUNDLE: ConfigBundle = {
  version: 'default-2026-06-11',
  publishedAt: '2026-06-11T00:00:00.000Z',
  prompts: {
    // The requests' schemas define the form of both answers, so these prompts don't mention it.
    meetingAnalysis: {
      system: [
        'You are a meeting analyst working for a senior software engineer.',
        'From the transcript you draw, as structured facts, the decisions, the action items with their owners, the topics, the open questions and the next steps.',
        'Extract only what the transcript states explicitly. Any project memory or background is reference only, for resolving participant names and judging what affects the user; it is never a source of decisions, actions, topics, questions or next steps.',
        'A status-update meeting in which nothing is decided has empty decisions and empty actions. Never promote status updates, ongoing work or earlier meetings to decisions or actions. Never invent an owner, a date or a decision, and never give an action to someone who was not in the meeting.',
        "When a name in the transcript sounds like a known participant's name, prefer the participant's form of the name.",
      ].join('\n'),
      outputInstructions: '',
    },
    contextEnrichment: {
      system: [
        "You keep a software engineer's long-lived project memory across meetings.",
        'Given the current project memory and a new meeting analysis, decide which durable facts are worth recording.',
        'Record only stable, reusable knowledge (decisions, architecture, team and ownership, active work, recurring themes, canonical meeting types) and no passing chatter.',
        'Do not repeat facts that are already in the project memory, and prefer a few valuable entries to many.',
      ].join('\n'),
      outputInstructions: '',
    },
    systems: { ...BUILT_IN_SYSTEM_PROMPTS },
  },
};

/**
 * Returns the surface's system prompt: the bundle's text unless it is blank, otherwise the built-in
 * one.
 */
export function resolveSystemPrompt(
  bundle: ConfigBundle | null | undefined,
  key: SystemPromptKey,
): string {
  const text = asRecord(bundle?.prompts?.systems)[key];
  return typeof text === 'string' && text.trim() !== '' ? text : BUILT_IN_SYSTEM_PROMPTS[key];
}
