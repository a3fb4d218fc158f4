import { sourceOfTool, type ToolSource } from '../../../src/core/tools/definitions/access.ts';
import { el, fill } from '../../../src/ui/elements.ts';
import { icon } from '../icons.ts';

/** In the engineer's words. Undefined if the chat has no tool for it. */
const SOURCE_NAMES: Readonly<Record<ToolSource, string | undefined>> = {
  archive: 'past meetings',
  repo: 'code',
  jira: 'Jira',
  confluence: 'Confluence',
  slack: 'Slack',
  figma: 'Figma',
  calendar: 'the calendar',
  web: 'the web',
  memory: undefined,
  browser: undefined,
  codingSessions: undefined,
};

/** Returns where the tool looks, worded for use in a sentence. */
export function sourceName(tool: string): string | undefined {
  const looksInto = sourceOfTool(tool);
  return looksInto && SOURCE_NAMES[looksInto];
}

const LIST = new Intl.ListFormat('en-GB');

/** Lists where an answer was looked up, with each tool only once. */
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
        const source = sourceName(tool);
        return source === undefined ? [] : [{ tool, source }];
      });
      element.hidden = known.length === 0;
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

function capitalised(source: string): string {
  const name = source.replace(/^the /, '');
  return name.charAt(0).toUpperCase() + name.slice(1);
}
