import type { UserId } from '../shared/ids.ts';
import type { Conversation } from './contract.ts';
import {
  allArguments,
  choice,
  fields,
  fieldsAndRest,
  message,
  request,
  subscription,
  firstArgument,
} from './members.ts';

/**
 * Everything that the trusted page can request from the program: on which channel, and how its
 * arguments are sent. The page's script is made from this table.
 */
export const DESKTOP_BRIDGE = {
  // the window, the screen and the token
  getSources: request('get-sources'),
  getScreenRecordingAccess: request('get-screen-recording-access'),
  openScreenRecordingSettings: request('open-screen-recording-settings'),
  captureScreenshot: choice('capture-screenshot', 'capture-current-screen'),
  enableLoopbackAudio: request('enable-loopback-audio'),
  disableLoopbackAudio: request('disable-loopback-audio'),
  setAuthToken: request('set-auth-token', firstArgument()),
  minimizeWindow: request('window-minimize'),
  maximizeWindow: request('window-maximize'),
  closeWindow: request('window-close'),
  onClosing: subscription('window-closing'),
  onTranscriptionEvent: subscription('transcription-event'),
  asrConfig: { get: request('asr-config:get') },
  screenCapture: {
    setActive: request('screen-capture:active', fields('active', 'userId', 'sourceId')),
    get: request('screen-capture:get'),
    set: request('screen-capture:set', fields('enabled')),
  },
  screenChange: {
    enabled: request('screen-change:enabled'),
    shouldFire: request('screen-change:should-fire'),
  },

  // keys and settings
  keys: {
    status: request('keys:status'),
    set: request('keys:set', fields('service', 'value')),
    delete: request('keys:delete', fields('service')),
    validate: request('keys:validate', fields('provider')),
  },
  provider: { get: request('provider:get'), set: request('provider:set', fields('provider')) },
  glossary: { get: request('glossary:get'), set: request('glossary:set', fields('terms')) },
  mobilePairing: {
    getInfo: request('mobile-pairing:info'),
    showQr: request('mobile-pairing:show-qr', firstArgument()),
    closeQr: request('mobile-pairing:close-qr'),
  },
  costMode: { get: request('cost-mode:get'), set: request('cost-mode:set', fields('mode')) },
  inferenceMode: {
    get: request('inference-mode:get'),
    set: request('inference-mode:set', fields('mode')),
    health: request('inference-mode:health'),
  },
  projectIdentity: {
    get: request('project-identity:get'),
    set: request('project-identity:set', fields('identity')),
  },
  llmStatus: { get: request('llmStatus:get') },

  // the memory of meetings
  memory: {
    status: request('memory:status', fields('userId')),
    debugAppend: request('memory:debugAppend', fields('userId', 'note')),
    enrichMeeting: request(
      'memory:enrichMeeting',
      fieldsAndRest('userId', 'meetingId', 'localUserName'),
    ),
    migrateProjectMemory: request('memory:migrateProjectMemory', fields('userId')),
  },
  transcript: {
    append: request('transcript:append', fields('userId', 'meetingId', 'segments')),
  },
  projectMemory: { get: request('projectMemory:get', fields('userId')) },
  meetings: {
    list: request('meetings:list', fields('userId')),
    getAnalysis: request('meetings:getAnalysis', fields('userId', 'meetingId')),
  },

  // a live meeting
  liveAsr: {
    window: request('live-asr:window', fieldsAndRest('requestId')),
    calloutProbe: request(
      'live-asr:callout-probe',
      fields('requestId', 'audioWavBase64', 'selfName', 'meetingId'),
    ),
    isBehind: request('live-asr:is-behind', fields('userId')),
  },
  voiceprints: {
    voices: request('voiceprint:voices', fields('userId', 'meetingId')),
    sample: request('voiceprint:sample', fields('userId', 'meetingId', 'clusterId')),
    name: request('voiceprint:name', fields('userId', 'meetingId', 'clusterId', 'name')),
    list: request('voiceprint:list', fields('userId')),
    resolve: request('voiceprint:resolve', fields('userId', 'name', 'decision')),
    unname: request('voiceprint:unname', fields('userId', 'meetingId', 'clusterId', 'name')),
    forgetMeeting: request('voiceprint:forgetMeeting', fields('userId', 'meetingId')),
  },
  liveSurfacing: {
    run: request(
      'live-surface:run',
      fields(
        'transcriptWindow',
        'requestId',
        'alreadySurfacedTitles',
        'screenChangeTriggered',
        'detect',
        'userId',
        'meetingId',
        'recentCards',
        'captureStartBrief',
      ),
    ),
    onEvent: subscription('live-surface:event'),
  },
  askKelvo: {
    run: request(
      'ask-kelvo:run',
      fields(
        'transcriptWindow',
        'userQuery',
        'requestId',
        'alreadySurfacedTitles',
        'userId',
        'meetingId',
      ),
    ),
    onEvent: subscription('ask-kelvo:event'),
  },

  // model runs that the page starts
  runAgent: request(
    'agent:run',
    (input: string | Conversation, requestId: string, userId: UserId) => [
      typeof input === 'string'
        ? { prompt: input, requestId, userId }
        : { messages: input?.messages, requestId, userId },
    ],
  ),
  onAgentChunk: subscription('agent:chunk'),
  onPermissionRequest: subscription('agent:permission-request'),
  respondToPermission: message('agent:permission-response', firstArgument()),
  cardChat: { run: request('card-chat:run', firstArgument()) },
  cardStore: {
    save: request('cards:save', fields('userId', 'meetingId', 'card')),
    list: request('cards:list', fields('userId', 'meetingId')),
    thread: request('cards:thread', fields('userId', 'cardId')),
    correct: request('cards:correct', fields('userId', 'meetingId', 'cardId', 'correction')),
  },
  briefing: {
    run: request('briefing:run', fields('userId', 'requestId', 'exceptFailed')),
    onEvent: subscription('briefing:event'),
  },

  // the engineer's tools, phone and coding sessions
  repos: {
    status: request('repos:status'),
    list: request('repos:list'),
    add: request('repos:add', fields('path', 'name')),
    remove: request('repos:remove', fields('id')),
    refresh: request('repos:refresh', fields('id')),
    pick: request('repos:pick'),
  },
  connectSlack: request('slack-connect'),
  cancelSlack: request('slack-connect:cancel'),
  mobileQa: {
    list: request('mobile-qa:list', fields('userId')),
    drainNow: request('mobile-qa:drain-now', () => [{}]),
  },
  codingAgent: {
    getSettings: request('coding-agent:get-settings'),
    setEnabled: request('coding-agent:set-enabled', firstArgument()),
    pickRepoFolder: request('coding-agent:pick-repo-folder', allArguments()),
    removeRepo: request('coding-agent:remove-repo', firstArgument()),
    open: request('coding-agent:open'),
  },
  browseSettings: {
    get: request('browse-settings:get'),
    setMode: request('browse-settings:set-mode', fields('mode')),
    removeHost: request('browse-settings:remove-host', fields('host')),
    openExtensionInstall: request('browse-settings:open-extension-install'),
  },
  telemetry: { emitUxEvent: message('telemetry:ux-event', firstArgument()) },

  /** Only exposed if the program records a corpus of meetings. */
  corpus: {
    start: request('corpus:start', fields('meetingId', 'meta')),
    audio: request('corpus:audio', fields('pcm')),
    video: request('corpus:video', fields('chunk')),
    frame: request('corpus:frame', fields('base64', 'tsMs')),
    transcript: request('corpus:transcript', firstArgument()),
    stop: request('corpus:stop'),
  },
} as const;

/** What the program's own local coding page can request. */
export const CODING_PAGE_BRIDGE = {
  state: request('coding-agent-page:state', allArguments()),
  attach: request('coding-agent-page:attach', allArguments()),
  prepare: request('coding-agent-page:prepare', allArguments()),
  start: request('coding-agent-page:start', allArguments()),
  cancelDraft: request('coding-agent-page:cancel-draft', allArguments()),
  resume: request('coding-agent-page:resume', allArguments()),
  sendText: request('coding-agent-page:send-text', allArguments()),
  stop: request('coding-agent-page:stop', allArguments()),
  answerPermission: request('coding-agent-page:answer-permission', allArguments()),
  handOff: request('coding-agent-page:hand-off', allArguments()),
  remove: request('coding-agent-page:delete', allArguments()),
  openIn: request('coding-agent-page:open-in', allArguments()),
  popOut: request('coding-agent-page:pop-out', allArguments()),
  back: request('coding-agent-page:back', allArguments()),
  openSettings: request('coding-agent-page:open-settings', allArguments()),
  onEvent: subscription('coding-agent-page:event'),
} as const;
