export interface BrowseAnswer {
  readonly answer: string;
  readonly source: string;
  readonly confidence: 'high' | 'medium' | 'low' | 'none';
}

/**
 * Parses the three lines that the model was asked for. If the reply doesn't contain them, all of it is
 * the answer.
 */
export function parseAnswer(reply: string): BrowseAnswer {
  const text = reply.replace(/\*\*|\r/g, '');
  const answer = /ANSWER:([^]*?)(?:\n[^\S\n]*SOURCE:|$)/i.exec(text)?.[1];
  if (answer === undefined) return { answer: reply.trim(), source: '', confidence: 'none' };
  const source = /SOURCE:([^]*?)(?:\n[^\S\n]*CONFIDENCE:|$)/i.exec(text)?.[1] ?? '';
  const confidence = /CONFIDENCE:\s*(high|medium|low|)/i.exec(text)?.[1] || 'none';
  return {
    answer: answer.trim(),
    source: source.trim(),
    confidence: confidence.toLowerCase() as BrowseAnswer['confidence'],
  };
}
