import { once } from 'node:events';

import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import type { ScriptedServer } from '../../../standins/models/scriptedServer.ts';
import { SAMPLE_TOKENS, SERVICES_VARIABLE } from '../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../standins/services/serviceStandins.ts';
import { mira, openTestPhone } from '../../agent/mobile/testPhone.ts';
import { runTool, startTool } from '../toolkit/testTool.ts';

let services: ScriptedServer;
beforeAll(async () => {
  services = await startServiceStandins();
});
afterAll(() => services.close());

/**
 * This is a function because services is only assigned in beforeAll; an object built while the
 * module loads would read the address of a server that doesn't exist yet.
 */
const environment = () => ({
  F0_DESKTOP_TOKEN: mira.token,
  F0_USER_ID: mira.id,
  PROD_DESKTOP_TOKEN: mira.token,
  FIREBASE_WEB_API_KEY: SAMPLE_TOKENS.database,
  [SERVICES_VARIABLE]: services.url,
});

/** Starts a tool that listens until it is interrupted. */
async function listen(tool: string, args: readonly string[], env: Record<string, string> = {}) {
  const child = await startTool(tool, args, { ...environment(), ...env });
  // Both streams go into one text, so a test needn't know which of them a message is written to.
  let output = '';
  child.stdout.on('data', (bytes: Buffer) => (output += bytes.toString()));
  child.stderr.on('data', (bytes: Buffer) => (output += bytes.toString()));
  // Searches everything printed so far, so words that came before the call count too.
  const waitForOutput = (words: string) => vi.waitFor(() => expect(output).toContain(words));
  return {
    waitForOutput,
    async interrupt() {
      child.kill('SIGINT');
      // The code is null when the signal itself ended the process. A test that expects 0 therefore
      // also proves that the tool caught the interrupt and finished by itself.
      const [code] = (await once(child, 'exit')) as [number | null];
      return { code, output };
    },
  };
}

// Each row holds the arm, its arguments and the words that show it is ready. The name of the arm
// is also the trigger that the relay must have recorded.
test.each([
  ['doorbell', ['--arm=doorbell'], 'doorbell armed'],
  ['poll', ['--arm=poll', '--poll-ms=100'], 'NO socket opened'],
])(
  'with the %s alone, a question is still found, and the relay records how',
  async (arm, args, isReady) => {
    const phone = await openTestPhone();
    const probe = await listen('pickupLatencyConsumer', [...args, `--relay=${phone.web.url}`]);
    await probe.waitForOutput(isReady);
    const row = phone.ask(mira, 'first');
    await vi.waitFor(() => expect(row.state).toBe('settled'));
    expect(row).toMatchObject({
      trigger: arm,
      answer: { answerMarkdown: 'bench answer for first' },
    });
    // The relay can settle the question before the tool has printed its line, so this wait comes
    // before the interrupt.
    await probe.waitForOutput('claimed=1 ok=true');
    const { code, output } = await probe.interrupt();
    expect(code).toBe(0);
    // The number of drains depends on timing and is left open, but exactly one question may have
    // been claimed, and this must be the last line.
    expect(output).toMatch(/\[f0\] drains=\d+ claimed=1\n$/);
  },
);

test('a question that a real person is waiting on never gets a bench’s answer', async () => {
  const phone = await openTestPhone();
  // The question is waiting before the tool starts, which is how the tool can tell that it isn't
  // the bench's own.
  const row = phone.ask(mira, 'real');
  const env = { ...environment(), F0_RELAY: phone.web.url };
  const refused = await runTool('pickupLatencyConsumer', ['--arm=poll'], env);
  expect(refused).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('1 question(s) are waiting'),
  });
  expect(row.state).toBe('queued');
  const mistyped = await runTool('pickupLatencyConsumer', ['--arm=both'], environment());
  expect(mistyped.stderr).toContain("--arm must be 'doorbell' or 'poll', got 'both'");
});

test('the listener on the deployed relay counts rings and takes no question', async () => {
  const phone = await openTestPhone();
  const smoke = await listen('prodDoorbellSmoke', [], { PROD_RELAY: phone.web.url });
  await smoke.waitForOutput('SOCKET HELD');
  const row = phone.ask(mira, 'first');
  await smoke.waitForOutput('RING #2');
  // The ring has arrived by now, so a question that is still queued shows that the listener heard
  // it and left it alone.
  expect(row.state).toBe('queued');
  await smoke.interrupt();

  const env = { ...environment(), PROD_RELAY: phone.web.url, PROD_DESKTOP_TOKEN: 'made-up' };
  expect(await runTool('prodDoorbellSmoke', [], env)).toMatchObject({
    code: 1,
    stdout: 'connect ok=false err=HTTP_401\n',
  });
});
