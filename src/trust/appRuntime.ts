import { type Env, envText } from '../shared/env.ts';
import { originOf } from './appOrigin.ts';
import { RUN_MODE_VARIABLE } from './runMode.ts';

/**
 * The production web app. It receives the desktop token and is the back end's address, so a
 * packaged build takes it from here and from nowhere else.
 */
export const PROD_WEB_URL = 'https://app.kelvo.example';

export const DEV_WEB_URL = 'http://localhost:4002';

/** The web app's page that the main window opens on. */
export const APP_ENTRY_PATH = '/dashboard';

export type BuildFlavour = 'dev' | 'packaged';

/** Where this process belongs and whom it trusts; settled once, before anything else starts. */
export interface AppRuntime {
  readonly packaged: boolean;
  /** Shows developer tools and copies the page's console into the log. */
  readonly isDev: boolean;
  /** Leaves out what needs the network, the system's prompts or the screen. */
  readonly isTestMode: boolean;
  readonly webUrlOverride: string | undefined;
  readonly devWebUrl: string;
  readonly prodWebUrl: string;
  /** The web app in force, and the base of the back end's routes. */
  readonly webAppUrl: string;
  /** The one origin whose page is trusted. */
  readonly appOrigin: string;
  /** The base of the phone's and the coding agent's relay routes. */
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

/** Paths are put right behind these addresses, so a slash at their end would be one too many. */
function envAddress(env: Env, name: string): string | undefined {
  return envText(env, name)?.replace(/\/$/, '');
}

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/**
 * The origin that the shell must be told to treat as a secure context: a development web app
 * served over plain http by another machine. Without that its page could not capture audio.
 */
export function resolveRemoteSecureOrigin(webAppUrl: string | undefined): string | undefined {
  if (!webAppUrl || !URL.canParse(webAppUrl)) return undefined;
  const { protocol, hostname, origin } = new URL(webAppUrl);
  return protocol === 'http:' && !LOOPBACK_HOSTS.includes(hostname) ? origin : undefined;
}
