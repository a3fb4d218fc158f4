import { childEnvironment } from '../../src/shared/childEnvironment.ts';
import { envText } from '../../src/shared/env.ts';
import { asRecord, parseJson, textField } from '../../src/shared/input.ts';
import { runProgram } from '../../src/shared/runProgram.ts';

const SIGN_IN_MS = 60_000;
const MAIN_DOMAIN = '.my.salesforce.com';

/**
 * Returns an address that signs a browser in to the developer's own org, once. It comes from the
 * vendor's command-line tool and contains a live token, so never print or store it.
 */
export async function crmSignInUrl(): Promise<string> {
  const org = envText(process.env, 'CU_ORG') ?? 'kelvo-bench';
  const { stdout, reason } = await runProgram(
    'sf',
    ['org', 'open', '--url-only', '--json', '--target-org', org],
    {
      // The system's own key chain would ask for a password.
      env: childEnvironment(process.env, { SF_USE_GENERIC_UNIX_KEYCHAIN: 'true' }),
      timeoutMs: SIGN_IN_MS,
    },
  );
  if (reason === 'missing') {
    throw new Error("The sf command is needed for this, but isn't installed.");
  }
  const url = textField(asRecord(parseJson(stdout))['result'], 'url') ?? '';
  if (URL.canParse(url) && new URL(url).host.endsWith(MAIN_DOMAIN)) return url;
  throw new Error(`The sf command isn't signed in to the org ${org}: see "sf org list"`);
}

/** Returns the hosts of the org's pages, based on the address that signs in to it. */
export function crmHosts(signInUrl: string) {
  const { host } = new URL(signInUrl);
  const name = host.slice(0, -MAIN_DOMAIN.length);
  return {
    lightning: `${name}.lightning.force.com`,
    main: host,
    setup: `${name}.my.salesforce-setup.com`,
  };
}
