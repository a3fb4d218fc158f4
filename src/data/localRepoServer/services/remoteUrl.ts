const SCHEME = /^[a-z][a-z0-9+.-]*:\/\//i;

/**
 * Returns the remote's address without its credentials. The user name is one of them only over http;
 * ssh needs it. Paths and the form `git@host:path` contain none.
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
