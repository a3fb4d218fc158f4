/** All that a process needs from Electron if it is only the browser's messaging host. */
export { app } from 'electron';
