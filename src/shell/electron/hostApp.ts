/** All that a process needs of Electron that is only the browser's messaging host. */
export { app } from 'electron';
