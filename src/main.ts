import { isNativeHostLaunch } from './agent/browse/nativeHostLaunch.ts';

// Loading either side starts it, so the decision comes before both.
if (isNativeHostLaunch(process.argv)) {
  const { runHostProcess } = await import('./agent/browse/host/hostProcess.ts');
  const isElectron = process.versions['electron'] !== undefined;
  runHostProcess(isElectron ? (await import('./shell/electron/hostApp.ts')).app : undefined);
} else {
  const { startApp } = await import('./startup/startApp.ts');
  await startApp(import.meta.dirname);
}
