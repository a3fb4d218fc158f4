import { type Env, envText } from '../shared/env.ts';
import { originOf } from './appOrigin.ts';
import { RUN_MODE_VARIABLE } from './runMode.ts';

/**
 * The production web app. It receives the desktop token and is the address of the back end, so a
 * packaged build always uses this constant.
 */
export const PROD_WEB_URL = 'https://app.kelvo.example';

export const DEV_WEB_URL = 'http://localhost:4002';

/** The web app's page that the main window opens. */
export const APP_ENTRY_PATH = '/dashboard';

export type BuildFlavour = 'dev' | 'packaged';

/** Where this process belongs and whom it trusts. Decided once, before anything else starts. */
export interface AppRuntime {
  readonly packaged: boolean;
  /** Whether to show developer tools and copy the page's console into the log. */
  readonly isDev: boolean;
  /** Whether to skip everything that needs the network, the system's prompts or the screen. */
  readonly isTestMode: boolean;
  readonly webUrlOverride: string | undefined;
  readonly devWebUrl: string;
  readonly prodWebUrl: string;
  /** The web app in use, and the base URL of the back end's routes. */
  readonly webAppUrl: string;
  /** The only origin whose pages are trusted. */
  readonly appOrigin: string;
  /** The base URL of the relay routes for the phone and the coding agent. */
  readonly relayUrl: string;
}

export function resolveAppRuntime(env: Env, flavour: BuildFlavour): AppRuntime {
  if (flavour === 'packaged') {
    return {
      packaged: true,
      isDev: false,
      isTestMode: false,
      webUrlOverride: undefined,
      devWebUrl: DEV_WEB_URL,
      prodWebUrl: PROD_WEB_URL,
      webAppUrl: PROD_WEB_URL,
      appOrigin: PROD_WEB_URL,
      relayUrl: PROD_WEB_URL,
    };
  }
  const webUrlOverride = envAddress(env, 'KELVO_WEB_URL');
  const isDev = env[RUN_MODE_VARIABLE] === 'development';
  const devWebUrl = webUrlOverride ?? DEV_WEB_URL;
  const prodWebUrl = webUrlOverride ?? PROD_WEB_URL;
  const webAppUrl = isDev ? devWebUrl : prodWebUrl;
  return {
    packaged: false,
    isDev,
    isTestMode: env[RUN_MODE_VARIABLE] === 'test',
    webUrlOverride,
    devWebUrl,
    prodWebUrl,
    webAppUrl,
    appOrigin: originOf(webAppUrl) ?? webAppUrl,
    relayUrl: envAddress(env, 'KELVO_RELAY_URL') ?? webAppUrl,
  };
}

/** Paths are appended directly to these addresses, so a trailing slash would be one too many. */
function envAddress(env: Env, name: string): string | undefined {
  return envText(env, name)?.replace(/\/$/, '');
}

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/**
 * Returns the origin that the shell must treat as a secure context: a development web app that another
 * machine serves over plain http. Otherwise its page couldn't capture audio.
 */
export function resolveRemoteSecureOrigin(webAppUrl: string | undefined): string | undefined {
  if (!webAppUrl || !URL.canParse(webAppUrl)) return undefined;
  const { protocol, hostname, origin } = new URL(webAppUrl);
  return protocol === 'http:' && !LOOPBACK_HOSTS.includes(hostname) ? origin : undefined;
}
