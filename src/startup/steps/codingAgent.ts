/*
 * Connects the coding agent to the desktop: its windows, the signed-in account, the context its
 * sessions may read, and the actions of its page. The windows are created first because the agent
 * pushes to them. Once started, the agent is put into `late`, where the phone's questions and the
 * doorbell look for it. Signing out or changing the user closes the windows.
 */
import { startCodingAgent } from '../../agent/codingAgent/codingAgent.ts';
import { codingContextTools } from '../../agent/codingAgent/tools/contextTools.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import { connectorsOf, meetingsOf, userNameOf } from '../../core/context/runSources.ts';
import type { UserId } from '../../shared/ids.ts';
import { runProgram } from '../../shared/runProgram.ts';
import { shellWord } from '../../shared/shellWord.ts';
import type { DesktopShell } from '../../shell/types.ts';
import { createCodingWindows } from '../../window/codingWindows.ts';
import type { AppParts } from '../appParts.ts';

/** Starts coding sessions, which can be requested on the local page or from the phone. */
export async function startCoding(app: AppParts, context: AgentContext): Promise<void> {
  const { shell, runtime, account, mainWindow, codingPageUrl, late, stops } = app;
  const windows = createCodingWindows({
    shell,
    mainWindow,
    pageUrl: codingPageUrl,
    pageScriptPath: app.pageScriptPath,
  });
  // The windows show what the user has read and typed.
  account.onSignedOut(windows.closeAll);
  // The user for whom windows may be open. If A, A and then B are reported, the second A leaves
  // the windows alone and B closes them.
  let served: UserId | undefined;
  account.onCurrent(({ userId }) => {
    if (served !== undefined && served !== userId) windows.closeAll();
    served = userId;
  });
  const agent = await startCodingAgent({
    router: app.router,
    userData: app.userDataFolder,
    home: shell.app.getPath('home'),
    isPackaged: shell.app.isPackaged,
    relayUrl: runtime.relayUrl,
    account,
    keyStore: context.keyStore,
    jira: context.connectorClients.jira,
    telemetry: app.telemetry,
    keepAwake: () => shell.keepAwake(),
    // Looked up when the agent becomes idle. Without an update to offer, nothing happens.
    onIdle: () => late.offerUpdate?.(),
    pageUrl: codingPageUrl,
    push: windows.push,
    engineerName: (userId) => userNameOf(context, userId ?? undefined),
    async contextTools(userId) {
      // A resumed session must not read the memory of another user who is signed in by now.
      const isOwn = userId !== null && account.pageUser() === userId;
      // For another user or none, the meetings are left undefined, while the connectors are passed
      // on in both cases.
      const meetings = isOwn ? await meetingsOf(context, userId) : undefined;
      return codingContextTools({ connectors: connectorsOf(context), meetings });
    },
    actions: {
      ...windows,
      async pickFolder(repoId) {
        // If the repos can't be listed, that counts as none, so the dialog can still open.
        const connected = await context.repoServices.listRepos().catch(() => []);
        // A given id never leads to the dialog: an unknown one gives undefined.
        if (repoId !== undefined) return connected.find(({ id }) => id === repoId)?.path;
        // It is probably next to them.
        const [known] = connected;
        const { canceled, filePaths } = await shell.dialog.showOpenDialog(mainWindow.current(), {
          title: 'Choose the repo folder',
          properties: ['openDirectory'],
          ...(known && { defaultPath: known.path }),
        });
        return canceled ? undefined : filePaths[0];
      },
      // The `openIn` being called is the table at the end of this file, since a property's name is
      // not in scope in its own function.
      openIn: (folder, tool) => openIn[tool](shell, folder),
    },
  });
  late.codingAgent = agent;
  stops.set('codingAgent', agent.stop);
  console.log('[KELVO Desktop] Coding agent registered');
}

const OPEN_MS = 30_000;

/**
 * One entry for each tool the page can name. All take the shell and then the folder, even where
 * one of them is not needed.
 */
const openIn = {
  async vscode(_shell: DesktopShell, folder: string) {
    // For the folder /work/app, macOS runs `open -a "Visual Studio Code" /work/app`, and other
    // systems run `code /work/app`.
    const [program, args] =
      process.platform === 'darwin' ? ['open', ['-a', 'Visual Studio Code']] : ['code', []];
    const options = { timeoutMs: OPEN_MS };
    const { code, stderr, reason } = await runProgram(program, [...args, folder], options);
    // Comes before the check of the exit code, so that a program that isn't installed is reported
    // by its name.
    if (reason === 'missing') throw new Error(`${program} could not be started.`);
    if (code !== 0) throw new Error(stderr.trim());
  },
  // Starts nothing: the command is copied for the user to paste. `shellWord` is applied because
  // the folder becomes part of a shell line.
  claude: (shell: DesktopShell, folder: string) =>
    shell.copyText(`cd ${shellWord(folder)} && claude`),
  finder: (shell: DesktopShell, folder: string) => shell.openFolder(folder),
};
