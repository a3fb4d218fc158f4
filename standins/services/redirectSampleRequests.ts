import { Agent, type Dispatcher, setGlobalDispatcher } from 'undici';

import { SAMPLE_MARK, SERVICES_VARIABLE } from './sampleKeys.ts';

/**
 * Preloaded into the program by `npm start`. The program addresses the vendors' own hosts and knows
 * nothing about this: requests with a sample token go to the stand-ins, everything else to the vendor.
 */
const origin = process.env[SERVICES_VARIABLE];
if (origin) {
  setGlobalDispatcher(
    new Agent().compose(
      (dispatch) => (options, handler) =>
        dispatch(carriesSampleToken(options) ? { ...options, origin } : options, handler),
    ),
  );
}

/** In its headers, or as the key in its query. */
function carriesSampleToken({ headers, path }: Dispatcher.DispatchOptions): boolean {
  // The headers may have any form that a dispatcher accepts.
  const text = JSON.stringify(headers) ?? '';
  const account = /Basic ([\w+/=]+)/.exec(text)?.[1] ?? '';
  const key = /[?&]key=([^&]+)/.exec(path)?.[1] ?? '';
  return (text + Buffer.from(account, 'base64').toString() + key).includes(SAMPLE_MARK);
}
