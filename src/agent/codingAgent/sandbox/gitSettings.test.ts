import { expect, it } from 'vitest';

import { isSecret } from './gitSettings.ts';

it('a command with a password or a key in it is secret, and one that only formats isn’t', () => {
  const secret = [
    'openssl enc -aes-256-cbc -a -k hunter2',
    'openssl enc -aes-256-cbc -pass pass:hunter2',
    'gpg --batch --passphrase hunter2 -c',
    'sh -c "SOPS_AGE_KEY=AGE-1 sops -d /dev/stdin"',
    './encrypt --api-token=hunter2 %f',
    '7z a -si -so -phunter2 x',
  ];
  const open = [
    'python3 -m nbstripout',
    'git-lfs clean -- %f',
    'jq --sort-keys --indent 1 .',
    "sed -e 's/password=.*/password=/' -e s/key=.*/key=/",
    'git-crypt clean',
  ];
  const isSecretFilter = (value: string) => isSecret({ key: 'filter.x.clean', value });
  expect([...secret, ...open].filter(isSecretFilter)).toEqual(secret);
  expect(isSecret({ key: 'core.sshcommand', value: 'sshpass -p hunter2 ssh' })).toBe(true);
});
