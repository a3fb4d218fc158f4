const SCHEME = /^[a-z][a-z0-9+.-]*:\/\//i;

/**
 * The remote's address without its credentials. Only over http is the user name one of them; ssh
 * can't do without it. Paths and the form `git@host:path` hold none.
 */
export function redactRemoteUrl<Remote extends string | undefined>(
  remote: Remote,
): Remote | string {
  if (!remote || !SCHEME.test(remote)) return remote;
  if (!URL.canParse(remote)) return remote.replace(/(?<=^[^/]*:\/\/)[^/]*@/, '');
  const url = new URL(remote);
  url.password = '';
  if (url.protocol === 'http:' || url.protocol === 'https:') url.username = '';
  return url.href;
}
