import { errorText } from '../../../shared/errors.ts';
import { asRecord, textField } from '../../../shared/input.ts';
import { cutText } from '../../../shared/text.ts';
import { hostAllowed } from '../allowedHosts.ts';
import { type BrowseActionResult, executeAction, isActionName } from '../guards/executeAction.ts';
import { MAX_URL, safetyDecisionAction } from '../guards/verdicts.ts';
import { BROWSE_VIEWPORT, type BrowseLoopOptions, type BrowseRunResult } from './browseRun.ts';
import { type ActionCall, type Content, type InputItem, pngImage } from './interactions.ts';
import type { PageView } from './pageView.ts';
import { unlessAborted } from './unlessAborted.ts';

export interface RunningBrowse {
  readonly options: BrowseLoopOptions;
  /** Updated as the run goes on. */
  readonly result: BrowseRunResult;
  readonly view: PageView;
  /**
   * The page on which the run starts. From a forbidden site, the run goes back to the last page that
   * was allowed.
   */
  readonly allowedUrl: string;
  /** Fires when the run ends. */
  readonly signal: AbortSignal;
  /** Returns zero or less once it is time to answer. */
  msLeft(): number;
  readonly requestHost: ((url: string) => Promise<boolean>) | undefined;
}

/** How long the page gets to settle. */
const SETTLE_MS = 1_200;
const TIME_IS_UP: BrowseActionResult = { outcome: 'error', note: 'not done: the time is up' };

export const count = (counts: Record<string, number>, name: string): void => {
  counts[name] = (counts[name] ?? 0) + 1;
};

/**
 * Returns a function that carries out the model's calls one after the other. It returns their results
 * for the next turn, or undefined if one of them has ended the run.
 */
export function createCallRunner(
  run: RunningBrowse,
): (calls: readonly ActionCall[]) => Promise<InputItem[] | undefined> {
  const { options, result, view, signal, requestHost } = run;
  const { driver, allowedHosts, takeBlockedUrl, acknowledgeSafetyForGuardTest } = options;
  let { allowedUrl } = run;

  const carryOut = async ({ name, args }: ActionCall): Promise<BrowseActionResult> => {
    if (run.msLeft() <= 0) return TIME_IS_UP;
    const actionOptions = {
      ...BROWSE_VIEWPORT,
      allowedHosts,
      requestHost,
      acknowledgeSafetyForGuardTest,
    };
    try {
      return await unlessAborted(signal, async () => {
        const done = await executeAction(driver, name, args, actionOptions);
        await driver.wait(SETTLE_MS);
        return done;
      });
    } catch (error) {
      signal.throwIfAborted();
      return { outcome: 'error', note: cutText(errorText(error), 200) };
    }
  };

  /** Leaves a site that isn't allowed, unless the engineer allows it now. */
  const leaveForbiddenSite = async (): Promise<BrowseActionResult | undefined> => {
    const left = takeBlockedUrl?.();
    const url = await view.url();
    const isBlank = url === 'about:blank';
    if (!isBlank && hostAllowed(url, allowedHosts)) {
      // If the browser left a page before this action, that no longer matters.
      allowedUrl = url;
      return undefined;
    }
    const forbidden = left ?? (isBlank ? undefined : url);
    if (forbidden === undefined) return undefined;
    const isAllowed = (await requestHost?.(forbidden)) === true;
    // Going back in the history would open the forbidden page again.
    const next = isAllowed ? forbidden : allowedUrl;
    await unlessAborted(signal, () => driver.goto(next)).catch(() => signal.throwIfAborted());
    if (isAllowed) return undefined;
    takeBlockedUrl?.();
    const site = cutText(forbidden, MAX_URL);
    const note = `the user did not allow this site (${site}), went back`;
    return { outcome: 'blocked', reason: 'drift', note };
  };

  return async (calls) => {
    const results: InputItem[] = [];
    for (const call of calls) {
      const { name, args } = call;
      const isLast = call === calls.at(-1);
      result.steps += 1;
      count(result.actionsByName, isActionName(name) ? name : 'other');
      if (run.msLeft() <= 0 && !isLast) {
        // Looking at the page for each of hundreds of calls would also use up the time for the answer.
        results.push(resultOf(call, TIME_IS_UP));
        continue;
      }
      const carriedOut = await carryOut(call);
      const done = (await leaveForbiddenSite()) ?? carriedOut;
      const { outcome, reason, note = '' } = done;
      const url = cutText(await view.url(), MAX_URL);
      if (reason) count(result.blocksByReason, reason);
      if (outcome === 'declined') {
        result.outcome = 'declined';
        result.text = `ANSWER: I stopped: the next step would change data (${note}), and I am read-only.\nSOURCE: ${url}\nCONFIDENCE: high`;
        return undefined;
      }
      const png = await view.screenshot();
      await options.onStep?.({ step: result.steps, png, url, name, args, ...done });
      const decision = textField(asRecord(args['safety_decision']), 'decision');
      const safety = safetyDecisionAction(decision, acknowledgeSafetyForGuardTest);
      const facts = { url, ...(safety === 'acknowledge' && { safety_acknowledgement: 'true' }) };
      // Only the last result has a screenshot, which shows the page after all the calls.
      results.push(resultOf(call, done, facts, isLast ? [pngImage(png)] : []));
    }
    return results;
  };
}

function resultOf(
  { id, name }: ActionCall,
  { outcome, note = '' }: BrowseActionResult,
  facts: object = {},
  images: readonly Content[] = [],
): InputItem {
  const isError = outcome !== 'ok';
  const text = JSON.stringify({ ...facts, ...(isError && { error: `${outcome}: ${note}` }) });
  return {
    type: 'function_result',
    call_id: id,
    name,
    result: [{ type: 'text', text }, ...images],
    ...(isError && { is_error: true }),
  };
}
