/** Which of git's settings contain a login or a password, so that no command may read them. */
import type { FoundSetting } from './foundSettings.ts';
import type { GitSetting } from './gitSetting.ts';

/**
 * Logins, and what needs the engineer's keys. A proxy's address may have no scheme before the login, and
 * some people keep a password next to their name.
 */
const SECRET =
  /^url\..*@|:\/\/[^/\s]*@|proxy\n.*@|^core\.(?:gitproxy|sshcommand)$|^\w+\.(?:gpgsign|signingkey)$|^user\.(?!(?:email|name|useconfigonly)$)/m;

/** An option or a variable that is named after a password or a key. */
const NAMES_SECRET = /(?:pass(?:phrase|wd|word)?|pwd|secret|token|key)(?:=|$)/i;

/** Some people's filters contain the password that encrypts their files. */
export function hasPassword(command: string): boolean {
  const encrypts = /\b(?:openssl|7z\w?|zip)\s/.test(command);
  return command
    .split(/[\s"'();&|]+/)
    .some(
      (word) =>
        (/^(?:-|\w+=)/.test(word) && NAMES_SECRET.test(word)) || (encrypts && /^-[kp]/i.test(word)),
    );
}

export const isSecret = ({ key, value = '' }: GitSetting): boolean =>
  SECRET.test(`${key}\n${value}`) || hasPassword(value);

/** Returns the settings with a filter that always fails in place of each that contains a password. */
export const withoutPasswords = (settings: readonly FoundSetting[]): FoundSetting[] =>
  settings.map((each) => (isSecret(each) ? { ...each, value: 'false' } : each));
