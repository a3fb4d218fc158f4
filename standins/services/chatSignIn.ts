import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';

/** The web client's sign-in, as far as a window can tell: over HTTPS, at any host of the chat's. */
export interface ChatSignIn {
  /** Leads the browser here; the certificate is good for nothing else. */
  readonly switches: readonly string[];
  /** What each request called itself. */
  readonly userAgents: ReadonlySet<string | undefined>;
  /** What the page says of the permissions that it would have. */
  readonly permissions: readonly string[];
  close(): Promise<void>;
}

/** Signs in by itself, by way of another host, as a company's own sign-in page would be. */
export async function startChatSignIn(session: {
  readonly token: string;
  readonly cookie: string;
}): Promise<ChatSignIn> {
  const userAgents = new Set<string | undefined>();
  const permissions: string[] = [];
  const server = createServer({ key: KEY, cert: CERTIFICATE }, (request, response) => {
    const { url = '/', headers } = request;
    userAgents.add(headers['user-agent']);
    const redirect = (location: string, cookie?: string) =>
      response.writeHead(302, { location, ...(cookie && { 'set-cookie': cookie }) }).end();
    if (url.startsWith('/permissions/')) {
      permissions.push(url.slice('/permissions/'.length));
      response.end();
    } else if (url === '/sso') {
      const cookie = `d=${session.cookie}; Domain=slack.com; Path=/; Secure; HttpOnly`;
      redirect('https://app.slack.com/client', cookie);
    } else if (url === '/client') {
      response.setHeader('content-type', 'text/html');
      response.end(
        headers.cookie?.includes(`d=${session.cookie}`) ? clientPage(session.token) : SIGN_IN_PAGE,
      );
    } else response.writeHead(404).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    switches: [
      `--host-resolver-rules=MAP *.slack.com 127.0.0.1:${port}`,
      '--ignore-certificate-errors',
    ],
    userAgents,
    permissions,
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

const SIGN_IN_PAGE = `<title>Sign in</title><script>
  Promise.all(['geolocation', 'notifications', 'camera'].map((name) =>
    navigator.permissions.query({ name }).then(({ state }) => fetch('/permissions/' + name + '-' + state))
  )).finally(() => location.assign('https://kelvo-sample.slack.com/sso'));
</script>`;

function clientPage(token: string): string {
  const teams = {
    T0OTHER: { id: 'T0OTHER', token: 'of-another-workspace' },
    T0SAMPLE: { id: 'T0SAMPLE', token, url: 'https://kelvo-sample.slack.com/' },
  };
  const config = JSON.stringify({ lastActiveTeamId: 'T0SAMPLE', teams });
  return `<title>Chat</title><script>
    localStorage.setItem('localConfig_v2', ${JSON.stringify(config)});
  </script>`;
}

/** Made for this server alone, and known to everybody. */
const KEY = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgi5Ap3DYby1ZY3DYr
PnLWBjT8WWmXqevk4lGXWCFarAWhRANCAAT6YaFlBBXsqO5nRJxm9awnVAzqtN2u
F+pTdTp3P5l/GBnBAAR5zKd3nBtLhWaFZb2lZW3KLGKWNr+LVA/CK58s
-----END PRIVATE KEY-----`;
const CERTIFICATE = `-----BEGIN CERTIFICATE-----
MIIBfDCCASGgAwIBAgIUTVv6J+ri8/IydYeLZr7Q57lLtUEwCgYIKoZIzj0EAwIw
EjEQMA4GA1UEAwwHc3RhbmRpbjAgFw0yNjEyMzAwODQzMjVaGA8yMTI2MTIwNjA4
NDMyNVowEjEQMA4GA1UEAwwHc3RhbmRpbjBZMBMGByqGSM49AgEGCCqGSM49AwEH
A0IABPphoWUEFeyo7mdEnGb1rCdUDOq03a4X6lN1Onc/mX8YGcEABHnMp3ecG0uF
ZoVlvaVlbcosYpY2v4tUD8IrnyyjUzBRMB0GA1UdDgQWBBRWd/YRgV+YlFGyIsCO
7diBmJLp3zAfBgNVHSMEGDAWgBRWd/YRgV+YlFGyIsCO7diBmJLp3zAPBgNVHRMB
Af8EBTADAQH/MAoGCCqGSM49BAMCA0kAMEYCIQDocN+pJ3gVndqT8mpLTfMpxT34
Oi+jxzzR3wNE4p0OgAIhAMhMV4RX6kwxUGAMzqjrhTZ+BnLo+ERXNJduBlyEmpZG
-----END CERTIFICATE-----`;
