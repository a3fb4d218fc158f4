import type { Answer } from '../../bridge/answers.ts';
import { cutText } from '../../shared/text.ts';
import { COST_MODES, DEFAULT_COST_MODE } from './costModes.ts';
import { anyOf, oneOf, settingEntry } from './settingEntry.ts';

/** Every model request with the project's context includes this line. */
export const MAX_IDENTITY_CHARS = 200;

/**
 * The settings that consist of a single value, each under the name of its group in the bridge. Its
 * file, its channels with their replies, and its start are derived from this.
 */
export const SETTINGS = {
  /** Whether live surfacing may look at the shared screen. */
  screenCapture: settingEntry({
    name: 'screen-capture',
    file: 'kelvo-screencapture.json',
    form: anyOf('enabled', 'boolean'),
    default: true,
    ifUnreadable: false,
    ready: (enabled) => `Screen-capture setting ready (enabled: ${enabled})`,
  }),
  /**
   * The engineer's own line about the current ticket board, which replaces the identity derived from
   * meetings. If it is empty, the identity is derived.
   */
  projectIdentity: settingEntry({
    name: 'project-identity',
    file: 'kelvo-identity.json',
    form: anyOf('identity', 'string'),
    default: '',
    normalise: (line) => cutText(line.trim(), MAX_IDENTITY_CHARS),
    ready: (line) =>
      `Project-identity setting ready (override: ${line ? 'set' : 'none — derived'})`,
  }),
  /** How thoroughly live surfacing researches a card. */
  costMode: settingEntry({
    name: 'cost-mode',
    file: 'kelvo-cost-mode.json',
    form: oneOf('mode', COST_MODES),
    default: DEFAULT_COST_MODE,
    unset: null,
    ready: (mode) => `Cost mode ready (active: ${mode ?? `${DEFAULT_COST_MODE} (default)`})`,
  }),
};

type AnySetting = (typeof SETTINGS)[keyof typeof SETTINGS];
type RecordOf<Each extends AnySetting> = {
  [Member in Each['form']['member']]: Each['default'];
};

/** What the page can request about these settings. */
export type SettingRequests = {
  [Each in AnySetting as `${Each['name']}:get`]: () => RecordOf<Each>;
} & { [Each in AnySetting as `${Each['name']}:set`]: (request: RecordOf<Each>) => Answer };
