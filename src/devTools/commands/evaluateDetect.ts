/*
 * Checks whether a candidate model detects topics well enough, alone and next to a control model.
 * Four checks run one after the other: the make-up of the fixtures, the control, the candidate,
 * and both together. They share a counter of failures, and the command throws at the end if it
 * isn't zero. A check whose key is missing is reported as skipped and doesn't count as a failure.
 */
import { createAnthropicComplete } from '../../core/providers/anthropic/complete.ts';
import { createGoogleComplete } from '../../core/providers/google/complete.ts';
import { createOpenAIComplete } from '../../core/providers/openai/complete.ts';
import { envText } from '../../shared/env.ts';
import { errorText } from '../../shared/errors.ts';
import { hitRate, printReport, runEvalFixtures } from '../detect/detectEvaluation.ts';
import { DETECT_FIXTURES } from '../detect/detectFixtures.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { anthropicKey } from '../toolkit/toolKeys.ts';

/**
 * With fifteen fixtures this means at least 12 hits, since 11/15 is 0.73 and 12/15 is 0.80.
 */
const MIN_HIT_RATE = 0.75;
const ONE_MODEL_MS = 120_000;
const TWO_MODELS_MS = 180_000;

const CONTROL_MODEL = 'claude-haiku-4-5';
const GOOGLE_MODEL = 'gemini-3.1-flash-lite';

const { env } = process;

/**
 * These are functions so that just the chosen candidate reads its key and builds its client.
 * Without a key, complete holds no function, and the checks that need it are skipped.
 */
const CANDIDATES = {
  openai: () => {
    const key = envText(env, 'OPENAI_API_KEY');
    const model = envText(env, 'OPENAI_DETECT_EVAL_MODEL') ?? 'gpt-5.4-mini';
    return { label: `OpenAI ${model}`, complete: key && createOpenAIComplete(key, model) };
  },
  google: () => {
    const key = envText(env, 'GOOGLE_GENERATIVE_AI_API_KEY');
    return {
      label: `Google ${GOOGLE_MODEL}`,
      complete: key && createGoogleComplete(key, GOOGLE_MODEL),
    };
  },
};

await runCommand({
  path: import.meta.filename,
  about: `Measures how well a model finds topics that are worth a card in fifteen short conversations,
compared with ${CONTROL_MODEL}. Uses ANTHROPIC_API_KEY, and OPENAI_API_KEY or
GOOGLE_GENERATIVE_AI_API_KEY; checks without a key are skipped.`,
  flags: { candidate: { value: 'NAME', help: 'openai or google (google)' } },
  failure: '[detect-eval] failed:',
  async run({ candidate = 'google' }) {
    // Besides rejecting a mistyped name, this narrows the string to the two keys of CANDIDATES,
    // which the lookup below relies on.
    if (candidate !== 'openai' && candidate !== 'google') {
      throw new Error(`--candidate must be openai or google, not "${candidate}"`);
    }
    const controlKey = anthropicKey(env);
    const control = controlKey && createAnthropicComplete(controlKey, CONTROL_MODEL);
    const { label, complete: tried } = CANDIDATES[candidate]();

    let failed = 0;
    // Turns an outcome into one printed line and, if it is bad, one more failure. A false result,
    // an exception and a timeout all count the same, and none of them leaves this function, so the
    // next check still runs.
    const check = async (
      name: string,
      limitMs: number,
      judge: ((signal: AbortSignal) => Promise<boolean>) | undefined,
    ): Promise<void> => {
      if (!judge) {
        console.log(`\nSKIPPED ${name}: no key`);
        return;
      }
      const signal = AbortSignal.timeout(limitMs);
      // The signal asks the judge to stop, but a judge that doesn't react to it would still hold
      // up the command. Racing against this promise ends the wait in any case. The race also
      // handles its rejection, so a timer that fires after the judge has finished does no harm.
      const late = new Promise<never>((_resolve, reject) => {
        signal.addEventListener('abort', () =>
          reject(new Error(`took longer than ${limitMs / 1000} s`)),
        );
      });
      try {
        const isGood = await Promise.race([judge(signal), late]);
        if (!isGood) failed += 1;
        console.log(`${isGood ? 'PASSED' : 'FAILED'} ${name}`);
      } catch (error) {
        failed += 1;
        console.log(`FAILED ${name}: ${errorText(error)}`);
      }
    };
    // Passes the missing function on as undefined, which is what makes check print SKIPPED.
    const alone = (complete: typeof control, title: string) =>
      complete
        ? async (signal: AbortSignal) => {
            const results = await runEvalFixtures(complete, signal);
            printReport(title, results);
            return hitRate(results) >= MIN_HIT_RATE;
          }
        : undefined;

    // Needs no key, so it runs even when the other three are skipped. The counts are fixed here
    // because a hit rate depends on the mix: changing the fixtures means changing 7 and 15 too.
    await check('fixtures', ONE_MODEL_MS, async () => {
      const blank = DETECT_FIXTURES.find((one) => one.transcriptWindow.trim() === '');
      if (blank) throw new Error(`${blank.id} has no text`);
      const positives = DETECT_FIXTURES.filter((one) => one.expectedDetected).length;
      return positives === 7 && DETECT_FIXTURES.length === 15;
    });
    await check('control alone', ONE_MODEL_MS, alone(control, 'Anthropic haiku-4-5 baseline'));
    await check('candidate alone', ONE_MODEL_MS, alone(tried, `${label} candidate`));
    // Asks both models again instead of reusing the results from above. They run at the same time
    // under one signal, and the limit is longer than for a single model.
    await check(
      'comparison',
      TWO_MODELS_MS,
      control && tried
        ? async (signal) => {
            const [known, other] = await Promise.all([
              runEvalFixtures(control, signal),
              runEvalFixtures(tried, signal),
            ]);
            printReport('Anthropic haiku-4-5 (control)', known);
            printReport(`${label} (candidate)`, other);
            const errors = [...known, ...other].filter(({ errorMsg }) => errorMsg !== undefined);
            // With a control that can't answer, every candidate would pass.
            if (errors.length > 0) throw new Error(`${errors.length} calls failed: no verdict`);
            // A tie passes: 12/15 against 12/15 is enough, while 11/15 against 12/15 fails,
            // whatever the minimum rate says.
            const isGood = hitRate(other) >= hitRate(known);
            console.log(
              `\nGate: ${candidate}(${hitRate(other).toFixed(2)}) >= anthropic(${hitRate(known).toFixed(2)})`,
            );
            console.log(isGood ? 'GATE PASSED' : 'GATE FAILED — escalate tier per DESIGN §3.6');
            return isGood;
          }
        : undefined,
    );
    // Thrown after the last check, so that one failure doesn't hide the results of the others.
    if (failed > 0) throw new Error(`${failed} of the checks failed`);
  },
});
