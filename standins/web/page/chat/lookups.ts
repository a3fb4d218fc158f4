/*
 * Shows, as a fold-out line, where the tools of an answer have looked. `show` is given the whole
 * list of tools anew, maps them to sources through SOURCES and rewrites both the summary and the
 * rows beneath it.
 */
import { icon } from '../icons.ts';
import { el, fill } from '../ui.ts';

/** Where each tool looks, in the engineer's words. Writing a file is no look-up. */
const SOURCES: Readonly<Record<string, readonly string[]>> = {
  'past meetings': [
    'search_past_meetings',
    'get_meeting_detail',
    'list_recent_meetings',
    'search_transcript',
    'list_action_items',
  ],
  code: ['list_repositories', 'grep', 'glob', 'read_file', 'git_log', 'get_compact_repo_map'],
  Jira: ['search_jira', 'get_jira_ticket', 'get_my_jira_projects'],
  Confluence: ['search_confluence', 'get_confluence_page', 'get_my_confluence_spaces'],
  Slack: ['slack_search', 'slack_read_thread'],
  Figma: ['list_figma_frame_candidates', 'get_figma_comments', 'render_figma_frame'],
  'the calendar': ['get_upcoming_meetings'],
  'the web': ['web_search'],
};

/**
 * Undefined for a tool that SOURCES doesn't list; `show` then leaves it out.
 */
const sourceOf = (tool: string): string | undefined =>
  Object.keys(SOURCES).find((source) => SOURCES[source]?.includes(tool));

const LIST = new Intl.ListFormat('en-GB');

/** What was looked into for an answer; each tool once. */
export function createLookups(isOpen: boolean) {
  const summary = el('span');
  const calls = el('ul');
  const element = el(
    'details',
    { className: 'lookups', open: isOpen },
    el('summary', {}, icon('unfold'), summary),
    calls,
  );
  return {
    element,
    show(tools: readonly string[], isOver: boolean): void {
      const known = tools.flatMap((tool) => {
        const source = sourceOf(tool);
        return source === undefined ? [] : [{ tool, source }];
      });
      // With no known tool the sentence below would name no place, so the element is hidden.
      element.hidden = known.length === 0;
      // Several tools can share a source, which the summary names once: `grep`, `read_file` and
      // `search_jira` give "Looked in code and Jira", but three rows.
      const sources = new Set(known.map(({ source }) => source));
      summary.textContent = `${isOver ? 'Looked' : 'Looking'} in ${LIST.format(sources)}`;
      fill(
        calls,
        ...known.map(({ tool, source }) =>
          el('li', {}, el('span', {}, capitalised(source)), el('code', {}, tool)),
        ),
      );
    },
  };
}

/**
 * The article suits the sentence but not a row: "the calendar" becomes "Calendar".
 */
function capitalised(source: string): string {
  const name = source.replace(/^the /, '');
  return name.charAt(0).toUpperCase() + name.slice(1);
}
