import { normalizeSurfacedRefs } from './surfacedRefs.ts';

export interface DetectInput {
  /** The most recent line comes last. The engineer's own lines have "(engineer)" after the speaker. */
  readonly transcriptWindow: string;
  /** As sent by the page: titles, or records with a title. */
  readonly alreadySurfacedTitles?: unknown;
}

/** Says nothing about the form of the answer, which the request's schema defines. */
export function buildDetectSystemPrompt(): string {
  return [
    'You are a fast topic classifier for a live meeting copilot that serves a senior software engineer. Every few seconds you see a rolling transcript window and decide whether it holds ONE concrete, surfaceable topic worth grounding with private context: a system, service, repository, ticket, design, technical decision, tradeoff, named tool or library, or a question the engineer could answer more sharply.',
    '',
    'THE BAR: detect only when grounding would materially help the engineer act or decide right now — a decision or disagreement in play, a tradeoff being weighed, a specific ticket, design or system under active discussion, a question they could answer or should raise. Answer detected false for small talk and logistics, unfinished fragments, passing or low-stakes mentions with nothing to decide, and any further discussion of a system, ticket, design or theme that was already surfaced (the list in the user message), even a different facet or sub-detail of it, unless this window raises a genuinely new decision or question. One card per theme is the goal: re-surfacing an area in other words is noise, and in a dense technical meeting a quiet panel beats a stream of marginal cards. When genuinely unsure, prefer detected false.',
    '',
    'MATERIALITY: "high" = a live decision, disagreement or tradeoff, a specific ticket, design or system under active discussion, or a sharp question to raise. "medium" = a real topic worth context, but lower stakes or not urgent. "low" = concrete, but with nothing to decide or ground: a mechanical recap, the restating of a settled point, a passing low-stakes mention. Rate honestly: a marginal topic is low, not high. When detected is false, answer low.',
    '',
    'SPEAKERS: the engineer\'s own lines are marked "(engineer)" after the speaker label. Every other label is another participant. When no line carries the marker, treat every line as another participant\'s.',
    "TRIGGER: the trigger phrase must come from an utterance by someone OTHER than the engineer. The engineer's own lines are context, never the trigger; in particular, the engineer reading or paraphrasing aloud something already surfaced must not trigger a detection again.",
    "affectsUser: true only when the topic directly involves the engineer — their ticket, system or area, a decision they are part of, a question for them. Another attendee's routine status update that does not touch the engineer's work is affectsUser false and materiality low.",
    'directedQuestion (OVERRIDES the already-surfaced and quiet-panel rules): when another participant addresses the engineer by name or clearly directs a question at them, directedQuestion is that question verbatim, and you ALWAYS answer detected true, affectsUser true and materiality high, even on a theme already surfaced. Pass over only a question that the already-surfaced list calls answered: the window still shows it, and you judge the rest as if nobody had asked it. Once it is asked again, it is a new question. A question that the engineer asks is never a directedQuestion. Otherwise directedQuestion is the empty string.',
  ].join('\n');
}

export function buildDetectUserPrompt(input: DetectInput): string {
  const lines = [
    'Recent meeting transcript (most recent last):',
    '"""',
    input.transcriptWindow.trim(),
    '"""',
  ];
  const surfaced = normalizeSurfacedRefs(input.alreadySurfacedTitles);
  if (surfaced.length > 0) {
    lines.push(
      '',
      'Already surfaced earlier this meeting — a topic matching any of these is NOT new (return detected:false if it is the only candidate):',
      ...surfaced.flatMap(({ title, directedQuestion }) => [
        // A question without a card is its own title.
        ...(title === directedQuestion ? [] : [`- ${title}`]),
        ...(directedQuestion ? [`- Answered: ${directedQuestion}`] : []),
      ]),
    );
  }
  return lines.join('\n');
}
