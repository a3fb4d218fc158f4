import { expect, test } from 'vitest';

import { isGlobalInstall } from './commandOutcome.ts';

test('installations outside the project are recognised', () => {
  const global = [
    'cd api && pip install -r requirements.txt',
    'sudo npm install -g typescript',
    'python3.11 -m pip --quiet install x',
    'yes | brew reinstall jq',
    'go install ./...',
    'pnpm add --global x',
  ];
  const local = [
    'npm install',
    'npm i -D eslint',
    'pip --version',
    'npm install --global-style',
    'echo brew install',
  ];
  expect(global.filter(isGlobalInstall)).toEqual(global);
  expect(local.filter(isGlobalInstall)).toEqual([]);
});
