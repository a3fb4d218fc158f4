export interface HistoryMessage {
  readonly role: 'user' | 'assistant';
  readonly text: string;
}

/**
 * Returns a whole conversation as the single user prompt of a run. The agent accepts only one prompt,
 * and no conversation outlives a run. The last message with any text is the question.
 */
export function flattenHistory(messages: readonly HistoryMessage[]): string {
  const turns = messages
    .map(({ role, text }) => ({ role, text: text.trim() }))
    .filter((turn) => turn.text !== '');
  const question = turns.pop()?.text ?? '';
  if (turns.length === 0) return question;
  return [
    'Earlier in this conversation:',
    ...turns.map((turn) => `${turn.role === 'user' ? 'User' : 'Assistant'}: ${turn.text}`),
    '---',
    `Current question:\n${question}`,
  ].join('\n\n');
}
