/** What the web app already knows about the sample engineers' project, for the one-time import. */
export const SAMPLE_PROJECT_MEMORY = {
  summary: [
    {
      content: 'The team runs the order service of a parts supplier and its two mobile apps.',
      reason: 'Said at the start of the quarter planning.',
    },
  ],
  architecture: [
    {
      content: 'Orders reach the warehouse through one queue; a worker retries failed ones.',
      reason: 'Drawn on the board when the retry storm was discussed.',
    },
  ],
  decisions: [
    {
      content: 'Releases go out on Tuesdays, never before a holiday.',
      reason: 'Agreed after the December outage.',
    },
  ],
  team: [{ content: 'Priya owns the payment module.', reason: '' }],
  activeWork: [{ content: 'The retry worker is being moved off the shared database.', reason: '' }],
};
