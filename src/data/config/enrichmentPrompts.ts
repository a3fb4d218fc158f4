/*
 * Builds the system text and the prompt for two model passes from a bundle's templates and the
 * data of one meeting. Each pass lists its sections in a fixed order and hands them to
 * `fillTemplate`, which drops the empty ones and puts the template's output instructions at the
 * end. An empty string therefore means that a section is left out. The second pass takes a
 * structured analysis, which is first rendered as plain text.
 */
import {
  type MeetingAnalysis,
  normalizeTextItem,
  type TextItem,
} from '../memory/meetingAnalysis.ts';
import type { ConfigBundle, PromptTemplate } from './configBundle.ts';

interface PromptPair {
  readonly system: string;
  readonly prompt: string;
}

/** The prompts of the two passes after a meeting. Both take the memory as formatted text. */
export interface EnrichmentPrompts {
  analysis(input: {
    readonly transcript: string;
    readonly participants?: readonly string[] | undefined;
    readonly projectMemory: string;
    readonly userName?: string | undefined;
  }): PromptPair;
  enrichment(input: {
    readonly analysis: MeetingAnalysis;
    readonly projectMemory: string;
  }): PromptPair;
}

/** Adds what belongs to one meeting to the bundle's templates. None of it leaves the program. */
export function composeEnrichmentPrompts(bundle: ConfigBundle): EnrichmentPrompts {
  const { meetingAnalysis, contextEnrichment } = bundle.prompts;
  return {
    // The heading and the transcript are separate sections, so an empty transcript would drop out
    // and leave its heading behind.
    analysis: ({ transcript, participants = [], projectMemory, userName }) =>
      fillTemplate(meetingAnalysis, [
        projectMemory && memoryFrame(projectMemory),
        participantsBlock(participants),
        userName ? `# The User\nThe signed-in user attending this meeting is: ${userName}` : '',
        '# Full Transcript',
        transcript,
      ]),
    // Missing memory is stated here as `(empty)`, not left out as in the analysis. Existing memory
    // goes in as it is, without a heading or the reference-only warning.
    enrichment: ({ analysis, projectMemory }) =>
      fillTemplate(contextEnrichment, [
        projectMemory || '# Project Memory\n(empty)',
        analysisSummary(analysis),
      ]),
  };
}

/**
 * Instructions of nothing but white space count as empty, whereas a section is dropped only if it
 * is exactly ''. For example, the sections '', 'A' and 'B' with the instructions 'OUT' give
 * 'A\n\nB\n\nOUT'.
 */
function fillTemplate(template: PromptTemplate, sections: readonly string[]): PromptPair {
  const instructions = template.outputInstructions.trim() ? template.outputInstructions : '';
  const prompt = [...sections, instructions].filter((section) => section !== '').join('\n\n');
  return { system: template.system, prompt };
}

/**
 * The text speaks of "the transcript below", so this section has to stay ahead of the transcript.
 */
function memoryFrame(projectMemory: string): string {
  return [
    '# Background — Project Memory (REFERENCE ONLY — NOT part of this meeting)',
    'The notes below are earlier context, given only to help you resolve participant names and judge what affects the user. They are not things that were said in this meeting.',
    'Do NOT extract decisions, action items, topics, open questions or next steps from this section: extract only what the transcript below states explicitly.',
    '',
    projectMemory,
  ].join('\n');
}

/**
 * Trims before filtering, so that a name of only spaces can't leave an empty bullet. Duplicates
 * stay.
 */
function participantsBlock(participants: readonly string[]): string {
  const names = participants.map((name) => name.trim()).filter((name) => name !== '');
  if (names.length === 0) return '';
  return [
    '# Participants',
    'These are the canonical names known to be in this meeting. Prefer them over similar-sounding names in the transcript.',
    ...names.map((name) => `- ${name}`),
  ].join('\n');
}

/** The model may have left out any of the decisions, actions and topics. */
function analysisSummary(analysis: MeetingAnalysis): string {
  // The leading '' becomes the blank line above the heading once everything is joined. Without
  // lines, the heading goes too.
  const list = (heading: string, lines: readonly string[]) =>
    lines.length > 0 ? ['', heading, ...lines.map((line) => `- ${line}`)] : [];
  const oneLine = (label: string, items: readonly TextItem[]) => {
    const texts = items.map((item) => normalizeTextItem(item).text);
    return texts.length > 0 ? ['', `${label}: ${texts.join('; ')}`] : [];
  };
  // The defaults keep the word `undefined` out of the text. An action without an owner still shows
  // `owner:`, while one without a deadline ends there.
  return [
    '# Meeting Analysis',
    '',
    `Summary: ${analysis.summary || '(none)'}`,
    ...list(
      'Decisions:',
      analysis.decisions.map(
        ({ decision = '', context }) => decision + (context ? ` (${context})` : ''),
      ),
    ),
    ...list(
      'Actions:',
      analysis.actions.map(
        ({ action = '', owner = '', deadline }) =>
          `${action} — owner: ${owner}${deadline ? `, due ${deadline}` : ''}`,
      ),
    ),
    ...list(
      'Topics:',
      analysis.topics.map(({ name = '', summary }) => name + (summary ? `: ${summary}` : '')),
    ),
    ...oneLine('Open questions', analysis.openQuestions),
    ...oneLine('Next steps', analysis.nextSteps),
  ].join('\n');
}
