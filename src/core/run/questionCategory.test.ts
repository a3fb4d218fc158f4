/*
 * Checks that the order of the groups, not of the calls, decides a question's category.
 */
import { expect, test } from 'vitest';

import { deriveMobileQuestionCategory } from './questionCategory.ts';

// In the third row `git_log` decides although it comes last, because `repo` precedes the other
// groups.
test.each([
  [['record_context_note', 'get_coding_session', 'emit_mobile_answer'], 'direct'],
  [['get_upcoming_meetings', 'web_search'], 'connector'],
  [['search_jira', 'search_transcript', 'git_log'], 'codebase'],
  [['grep', 'browse_business_tool'], 'business_tool'],
])('a question that used %j belongs to the category "%s"', (tools, category) => {
  const called = new Set(tools.map((name) => `mcp__kelvo__${name}`));
  expect(deriveMobileQuestionCategory(called)).toBe(category);
});
