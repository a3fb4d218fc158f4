import type { Answer } from '../../bridge/answers.ts';
import { cutText } from '../../shared/text.ts';
import { COST_MODES, DEFAULT_COST_MODE } from './costModes.ts';
import { plainSetting } from './plainSetting.ts';
import { anyOf, oneOf } from './setting.ts';

/** The line goes out with every model request that carries the project's context. */
export const MAX_IDENTITY_CHARS = 200;

/**
 * The settings that are no more than a value, each under the name of its group in the bridge. Its
 * file, its channels with their replies, and its start follow from here.
 */
export const SETTINGS = {
  /** Whether live surfacing may look at the shared screen. */
  screenCapture: plainSetting({
    name: 'screen-capture',
    file: 'kelvo-screencapture.json',
    form: anyOf('enabled', 'boolean'),
    default: true,
    ifUnreadable: false,
    ready: (enabled) => `Screen-capture setting ready (enabled: ${enabled})`,
  }),
  /**
   * The engineer's own line on the ticket board in hand, in place of the identity that is derived
   * from meetings. Empty means: derive it.
   */
  projectIdentity: plainSetting({
    name: 'project-identity',
    file: 'kelvo-identity.json',
    form: anyOf('identity', 'string'),
    default: '',
    tidy: (line) => cutText(line.trim(), MAX_IDENTITY_CHARS),
    ready: (line) =>
      `Project-identity setting ready (override: ${line ? 'set' : 'none — derived'})`,
  }),
  /** How deep live surfacing digs for a card. */
  costMode: plainSetting({
    name: 'cost-mode',
    file: 'kelvo-cost-mode.json',
    form: oneOf('mode', COST_MODES),
    default: DEFAULT_COST_MODE,
    unset: null,
    ready: (mode) => `Cost mode ready (active: ${mode ?? `${DEFAULT_COST_MODE} (default)`})`,
  }),
};

// Steps of these by name, for tests and benches. A new setting needs none.
export const {
  create: createScreenCaptureSettings,
  createDefault: createDefaultScreenCaptureSettings,
  register: registerScreenCaptureIpc,
} = SETTINGS.screenCapture;
export const {
  create: createProjectIdentitySettings,
  createDefault: createDefaultProjectIdentitySettings,
  register: registerProjectIdentityIpc,
} = SETTINGS.projectIdentity;
export const {
  create: createCostModeSettings,
  createDefault: createDefaultCostModeSettings,
  register: registerCostModeIpc,
} = SETTINGS.costMode;

type AnySetting = (typeof SETTINGS)[keyof typeof SETTINGS];
type RecordOf<Each extends AnySetting> = {
  [Member in Each['form']['member']]: Each['default'];
};

/** What the page can ask of these settings. */
export type SettingRequests = {
  [Each in AnySetting as `${Each['name']}:get`]: () => RecordOf<Each>;
} & { [Each in AnySetting as `${Each['name']}:set`]: (request: RecordOf<Each>) => Answer };
