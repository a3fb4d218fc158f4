import { symlink } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { buildProgram } from '../../scripts/bundles/program.ts';
import { startWebServer } from '../../web/server.ts';
import { childEnvironment } from '../shared/childEnvironment.ts';
import { runProgram } from '../shared/runProgram.ts';
import { newTestFolder } from '../shared/testFolder.ts';

test('the program starts as it is built, with every file that it reads there', async () => {
  const folder = newTestFolder();
  const program = join(folder, 'program');
  const [web] = await Promise.all([startWebServer({ port: 0 }), buildProgram(program)]);
  for (const name of ['node_modules', 'package.json']) {
    await symlink(join(import.meta.dirname, '../..', name), join(folder, name));
  }
  const log: string[] = [];
  const { stderr } = await runProgram(process.execPath, [join(program, 'main.js')], {
    env: childEnvironment(process.env, {
      KELVO_WEB_URL: web.url,
      KELVO_USER_DATA: join(folder, 'data'),
      KELVO_HEADLESS: '1',
      XDG_CONFIG_HOME: folder,
    }),
    timeoutMs: 100_000,
    onLine(line) {
      log.push(line);
      // The page has the bridge.
      return !line.includes('corpus bridge in renderer');
    },
  });
  await web.close();
  expect(log.at(-1), stderr).toContain('corpus bridge in renderer');
});
