/**
 * Preloaded into the program by `npm start`, which it must not outlive: anybody could then listen on the
 * web app's port, and the window would show their page.
 */
import { onParentGone } from './onParentGone.ts';

onParentGone(() => process.kill(process.pid));
