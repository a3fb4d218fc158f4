import { DEV_WEB_URL, PROD_WEB_URL } from './appRuntime.ts';

/** Where the web app runs in a browser: the pages that may call the loopback servers. */
export const WEB_APP_ORIGINS: readonly string[] = [
  DEV_WEB_URL,
  'http://localhost:3000',
  PROD_WEB_URL,
  'https://staging.kelvo.example',
];
