import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron';

import { textField } from '../shared/input.ts';
import type { DesktopShell, ShellSession, ShellWindow } from '../shell/types.ts';

/** The credentials with which the team chat's web client makes its own requests. Never logged. */
export interface CapturedSlackSession {
  readonly xoxc: string;
  readonly xoxd: string;
  readonly teamId: string | null;
  readonly teamUrl: string | null;
}

const PARTITION = 'persist:kelvo-slack-connect';
const SIGN_IN_URL = 'https://app.slack.com/client';
/** The web client shows its sign-in page only to browsers that it considers recent. */
const USER_AGENT =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/139.0.0.0 Safari/537.36';
const POLL_MS = 1500;
const TIME_LIMIT_MS = 5 * 60_000;
const ABORTED_LOAD = -3;
export const CANCELLED = 'Slack connection cancelled';

const WINDOW: BrowserWindowConstructorOptions = {
  width: 980,
  height: 760,
  title: 'Connect Slack to KELVO',
  autoHideMenuBar: true,
  webPreferences: {
    partition: PARTITION,
    sandbox: true,
    contextIsolation: true,
    nodeIntegration: false,
  },
};

/** The workspace that the web client shows, or the first one that is signed in. */
const READ_WORKSPACE = `(() => {
  try {
    const { teams = {}, lastActiveTeamId } = JSON.parse(localStorage.getItem('localConfig_v2'));
    const team = teams[lastActiveTeamId] ?? Object.values(teams).find((each) => each.token);
    return team?.token
      ? { token: team.token, id: team.id || null, url: team.url || team.domain || null }
      : null;
  } catch {
    return null;
  }
})()`;

/**
 * Lets the engineer sign in to the team chat in a separate window, as in a browser, and reads the web
 * client's session from it. Rejects with a message for the page. The window closes if the signal is
 * aborted, and with the main window, since nobody waits for the result then.
 */
export function captureSlackSession(
  shell: Pick<DesktopShell, 'sessionOf' | 'createWindow'>,
  mainWindow: ShellWindow | undefined,
  signal: AbortSignal,
): Promise<CapturedSlackSession> {
  if (signal.aborted) return Promise.reject(new Error(CANCELLED));
  const session = shell.sessionOf(PARTITION);
  denyPermissions(session);
  session.setUserAgent(USER_AGENT);

  return new Promise((resolve, reject) => {
    const window = shell.createWindow({
      ...WINDOW,
      ...(mainWindow && { parent: mainWindow as BrowserWindow }),
    });
    // A single sign-on provider may open additional windows.
    const windows = [window];
    window.webContents.on('did-create-window', (child) => windows.push(child));

    const settle = () => {
      clearInterval(poll);
      clearTimeout(limit);
      window.off('closed', onClosed);
      // A page could prevent a window from closing.
      for (const each of windows) if (!each.isDestroyed()) each.destroy();
    };
    const fail = (reason: string) => {
      settle();
      reject(new Error(reason));
    };
    const onClosed = (reason?: Error) => fail(reason?.message ?? CANCELLED);
    const poll = setInterval(() => {
      // The page may be navigating, in which case the next attempt will succeed.
      readSession(session, window).then(
        (captured) => {
          if (!captured) return;
          settle();
          resolve(captured);
        },
        () => undefined,
      );
    }, POLL_MS);
    const limit = setTimeout(() => fail('Timed out waiting for Slack sign-in'), TIME_LIMIT_MS);
    limit.unref();

    window.on('closed', onClosed);
    signal.addEventListener('abort', () => fail(CANCELLED));
    window.webContents.on('did-fail-load', (_event, code, _description, _url, isMainFrame) => {
      if (isMainFrame && code !== ABORTED_LOAD) {
        fail(`Could not load Slack sign-in page (${code})`);
      }
    });
    // A failed load is reported above, with its code.
    window.loadURL(SIGN_IN_URL).catch(() => undefined);
  });
}

/** Signs the window's web client out, so that nothing from an attempt stays on disk. */
export async function clearSlackCaptureSession(
  shell: Pick<DesktopShell, 'sessionOf'>,
): Promise<void> {
  const session = shell.sessionOf(PARTITION);
  await session.clearStorageData();
  await session.clearCache();
}

async function readSession(
  session: ShellSession,
  window: ShellWindow,
): Promise<CapturedSlackSession | undefined> {
  const workspace = await window.webContents.executeJavaScript(READ_WORKSPACE);
  const xoxc = textField(workspace, 'token');
  if (!xoxc) return undefined;
  const cookies = await session.cookies.get({ domain: 'slack.com', name: 'd' });
  const xoxd = cookies.find(({ value }) => value !== '')?.value;
  if (!xoxd) return undefined;
  const [teamId, teamUrl] = [textField(workspace, 'id'), textField(workspace, 'url')];
  return { xoxc, xoxd, teamId: teamId ?? null, teamUrl: teamUrl ?? null };
}

/**
 * The window may go anywhere, and without handlers the shell grants every permission that a page
 * requests.
 */
function denyPermissions(session: ShellSession): void {
  session.setPermissionRequestHandler((_page, _permission, answer) => answer(false));
  session.setPermissionCheckHandler(() => false);
}
