import { createServer } from 'node:https';

import { startServer } from '../startServer.ts';
import { STANDIN_CERTIFICATE } from './standinCertificate.ts';

/** The web client's sign-in, as far as a window can detect: over HTTPS, at any of the chat's hosts. */
export interface ChatSignIn {
  /** Send the browser here, past any proxy, and make it trust the certificate. */
  readonly switches: readonly string[];
  /** The user agent of each request. */
  readonly userAgents: ReadonlySet<string | undefined>;
  /** The permissions that the page says it would have. */
  readonly permissions: readonly string[];
  close(): Promise<void>;
}

/** Signs in automatically through another host, like a company's own sign-in page. */
export async function startChatSignIn(session: {
  readonly token: string;
  readonly cookie: string;
}): Promise<ChatSignIn> {
  const userAgents = new Set<string | undefined>();
  const permissions: string[] = [];
  const server = createServer(STANDIN_CERTIFICATE, (request, response) => {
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
  const { port, close } = await startServer(server);
  return {
    switches: [
      '--no-proxy-server',
      `--host-resolver-rules=MAP *.slack.com 127.0.0.1:${port}`,
      STANDIN_CERTIFICATE.trust,
    ],
    userAgents,
    permissions,
    close,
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
