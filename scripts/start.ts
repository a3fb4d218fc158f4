import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { openSync, readFileSync, writeSync } from 'node:fs';
import { delimiter, join, relative } from 'node:path';

import { nativeHostCommand } from '../src/agent/browse/host/installNativeHost.ts';
import { DISK_FULL, isDiskFull } from '../src/shared/diskFull.ts';
import { errorText } from '../src/shared/errors.ts';
import { asRecord, parseJson } from '../src/shared/input.ts';
import { surviveFullLog } from '../src/shared/surviveFullLog.ts';
import { CannotStart } from '../src/shell/cannotStart.ts';
import { findChromium } from '../src/shell/chromium/findChromium.ts';
import { isHeadless } from '../src/shell/isHeadless.ts';
import { defaultUserDataFolder, openUserDataFolder } from '../src/shell/userDataFolder.ts';
import { DEV_WEB_URL } from '../src/trust/appRuntime.ts';
import { createSampleBrowser } from '../standins/browser/sampleBrowser.ts';
import { connectSampleRepository } from '../standins/repository/sampleRepository.ts';
import { hasBubblewrap, SANDBOX_STANDIN } from '../standins/sandbox/sandboxStandin.ts';
import { buildProgram, PROGRAM_FOLDER } from './bundles/program.ts';
import { buildCalendar, buildPreload, writeToolPreload } from './bundles/standins.ts';
import { findElectron } from './findElectron.ts';
import { onParentGone } from './onParentGone.ts';
import { provideSpeakerModel } from './speakerModel.ts';
import { startStandins } from './startStandins.ts';
import { wrapLines } from './wrapLines.ts';

surviveFullLog();
let isRunning = false;
process.on('uncaughtException', (error) => {
  console.error(isDiskFull(error) ? DISK_FULL : error);
  // The program would end with this process, in the middle of a meeting.
  if (!isRunning) process.exit(1);
});

/** The shell in which npm runs this. */
const parent = process.ppid;
const PORT = Number(new URL(DEV_WEB_URL).port);

/** How much of the log to show if the program has failed. */
const LAST_LINES = 20;

const isUnattended = isHeadless(process.env);
const electron = isUnattended ? undefined : findElectron();
const ownFolder = defaultUserDataFolder(process.env);
// Checked before starting anything that would have to be stopped again.
try {
  openUserDataFolder(ownFolder);
  if (!electron) findChromium(process.env);
} catch (error) {
  if (!(error instanceof CannotStart)) throw error;
  console.error(error.message);
  process.exit(1);
}

/**
 * The file lists the names of the slots unencrypted. Their values are encrypted, and aren't needed
 * here.
 */
function filledKeySlots(): string[] {
  try {
    return Object.keys(
      asRecord(parseJson(readFileSync(join(ownFolder, 'kelvo-keys.json'), 'utf8'))),
    );
  } catch {
    return [];
  }
}

const sampleBrowser = createSampleBrowser({
  userDataDir: ownFolder,
  hostCommand: nativeHostCommand({
    packaged: false,
    execPath: process.execPath,
    appPath: join(PROGRAM_FOLDER, '..'),
  }),
  isHeadless: isUnattended,
});
const standins = await startStandins({
  port: PORT,
  programEnv: process.env,
  filledKeySlots,
  recordsFile: join(ownFolder, 'standins', 'back-end.json'),
  openBrowser: sampleBrowser.open,
  ...(isUnattended && {
    onTranscript: (text: string) => console.log(wrapLines(text, process.stdout.columns)),
  }),
}).catch((error: NodeJS.ErrnoException) => {
  if (error.code !== 'EADDRINUSE') throw error;
  console.error(`Port ${PORT} is in use: Kelvo may already be running.`);
  process.exit(1);
});
// Not earlier: a program that is already running uses the files of its build, and has its own list of
// them.
await buildProgram().catch((error: NodeJS.ErrnoException) => {
  if (!['EACCES', 'EPERM', 'EROFS'].includes(error.code ?? '')) throw error;
  console.error(`Kelvo is built in ${PROGRAM_FOLDER}, which you can't write to.`);
  process.exit(1);
});
const KELVO_TITANET_MODEL = provideSpeakerModel(process.env);
const [preload, endWithStandins, calendar] = await Promise.all([
  buildPreload('standins/services/redirectSampleRequests.ts'),
  buildPreload('scripts/endWithStandins.ts'),
  buildCalendar(),
  connectSampleRepository(ownFolder).catch((error: unknown) =>
    console.error('The sample repository could not be created:', errorText(error)),
  ),
]);
// At the end, because a Mac has the real program.
const path = [process.env['PATH'], calendar].join(delimiter);

const toolPreload = await writeToolPreload(preload, join(ownFolder, 'standins'), standins.toolEnv, {
  KELVO_TITANET_MODEL,
  ...(hasBubblewrap() && { KELVO_SANDBOX_EXEC: SANDBOX_STANDIN }),
});

const logFile = join(ownFolder, 'kelvo.log');
const preparedVendors = standins.preparedVendors();
console.log(`
Kelvo is starting. Its web app and back end use port ${PORT} of this machine.
${
  preparedVendors.length > 0
    ? `No key is set for ${preparedVendors.join(', ')}: prepared answers are used instead. A key that you add in the settings takes effect immediately.`
    : 'Models are called with your own keys.'
}
${
  isUnattended
    ? "Its window isn't shown. The sample meeting plays by itself, and its transcript appears here after half a minute.\nTo stop Kelvo, press Ctrl+C."
    : 'To stop Kelvo, close the window or press Ctrl+C.'
}
Its log is in ${logFile}

You can also try the developers' tools without a key, for example:
npx tsx --require ./${relative(process.cwd(), toolPreload)} src/devTools/commands/catalogJira.ts standins/testWorld/workTools.json
`);

const log = openSync(logFile, 'w', 0o600);
const program = spawn(
  electron ?? process.execPath,
  [
    // Options for the program's own process, such as `--inspect`.
    ...process.argv.slice(2),
    '--require',
    preload,
    '--require',
    endWithStandins,
    // Electron reads the name and the version from the package.
    electron ? join(PROGRAM_FOLDER, '..') : join(PROGRAM_FOLDER, 'main.js'),
  ],
  {
    stdio: ['inherit', log, log],
    env: {
      ...(hasBubblewrap() && { KELVO_SANDBOX_EXEC: SANDBOX_STANDIN }),
      ...process.env,
      ...standins.env,
      KELVO_TITANET_MODEL,
      PATH: path,
    },
  },
);
isRunning = true;
let isAskedToEnd = false;
const end = (signal?: NodeJS.Signals): void => {
  isAskedToEnd = true;
  program.kill(signal);
};
// The terminal sends these signals to the program as well, and this process ends after it.
for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.on(signal, () => end(signal));
}
// npm passes a signal on to its shell, which doesn't pass it any further. The program would keep
// running and hold its port.
onParentGone(end, parent);
const [code, signal] = (await once(program, 'exit')) as [number | null, NodeJS.Signals | null];
const hasFailed = signal ? !isAskedToEnd : code !== 0;
const logged = readFileSync(logFile, 'utf8').trimEnd().split('\n');
// If it exits before it is ready, it has logged little more than the reason.
if (hasFailed || (!isAskedToEnd && logged.length < LAST_LINES)) {
  let lastWords = logged.slice(-LAST_LINES).join('\n');
  try {
    writeSync(log, '\n');
  } catch (error) {
    // The log can't contain this reason.
    lastWords += `\n${errorText(error)}`;
  }
  const outcome = hasFailed ? `failed (${signal ?? `exit code ${code}`})` : 'exited';
  console.error(`Kelvo has ${outcome}. Its log in ${logFile} ends with:\n${lastWords}`);
  if (isDiskFull(lastWords)) console.error(DISK_FULL);
}
await Promise.all([standins.close(), sampleBrowser.close()]);
process.exit(hasFailed ? code || 1 : 0);
