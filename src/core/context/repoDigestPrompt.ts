/**
 * Holds the fixed parts of the request for a repository digest: the system instruction, the JSON
 * schema of the reply, and the text wrapped around the repository signals. The digest builder
 * sends all three with each attempt and reads the reply by the field names in the schema.
 */
export const REPO_DIGEST_SYSTEM =
  'You distill a codebase into a compact, durable orientation for a live meeting copilot. Output ONLY slowly-changing structural facts (stack, key systems and where they live, module layout, build/test). No line-level detail, no current work/ticket status — those go stale and would mislead. Be ruthlessly compact.';

/**
 * The reply parser looks up these two property names, so a rename has to happen in both places.
 * The schema doesn't forbid empty strings, so the parser checks for those itself.
 */
export const REPO_DIGEST_JSON_SCHEMA = {
  name: 'repo_digest',
  schema: {
    type: 'object',
    properties: {
      archDigest: {
        type: 'string',
        description:
          "A senior engineer's 30-second orientation to this codebase: the stack, the key systems and WHERE they live (auth, state, navigation, payments, database, key services), and the build/test commands. Ground every claim in the ACTUAL directories and files provided — do NOT assume a conventional layout. Ruthlessly compact — a few tight lines, ~150–350 tokens. ONLY durable structural facts that change slowly; no line-level detail, no current ticket/work status.",
      },
      repoMap: {
        type: 'string',
        description:
          'A module map grounded ONLY in the source directories provided (NOT a conventional-layout guess, NOT build-output dirs). Name the real top-level source modules and, for each major concern, WHICH directory it lives in — cover at least: LLM/model providers, the core domain logic, state/data persistence, auth, IPC/API, and tests. Use real directory paths from the tree. ~1–2k tokens. Structural and durable — no line-level facts.',
      },
    },
    required: ['archDigest', 'repoMap'],
    additionalProperties: false,
  },
};

/** `signals` is what was read from the repositories. */
export function repoDigestPrompt(signals: string): string {
  // The signals go in unchanged, since their length is limited while they are gathered. The task
  // follows them, after a blank line.
  return [
    'Repository signals (read-only):',
    '',
    signals,
    '',
    'Produce the architecture digest (tier-1 orientation) and the module map (tier-2).',
  ].join('\n');
}
