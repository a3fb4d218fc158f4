import { isNativeHostLaunch } from './agent/browse/nativeHostLaunch.ts';

// Loading either side starts it, so the decision comes before both.
if (isNativeHostLaunch(process.argv)) {
  console.error("The browser extension's messaging host is not part of this build.");
  process.exitCode = 1;
} else {
  const { startApp } = await import('./startup/startApp.ts');
  await startApp(import.meta.dirname);
}
