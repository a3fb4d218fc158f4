import { type BundleModels, resolveBrowseModel } from '../../models/roleModels.ts';
import { errorText } from '../../shared/errors.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import { cutText } from '../../shared/text.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import { startBrowseAudit } from './browseAudit.ts';
import type { BrowseSettings } from './browseSettings.ts';
import type { ExtensionBridge } from './extension/extensionBridge.ts';
import {
  type ExtensionRun,
  listOpenTabs,
  openExtensionRun,
  type RunBounds,
  type SiteDecision,
} from './extension/extensionRun.ts';
import { executeAction } from './guards/executeAction.ts';
import {
  BROWSE_DEFAULT_CAPS,
  BROWSE_THINKING_LEVEL,
  BROWSE_VIEWPORT,
  type BrowseRunResult,
  emptyRunResult,
} from './loop/browseRun.ts';
import { createInteractions, type CreateInteraction } from './loop/interactions.ts';
import { runBrowseLoop } from './loop/runBrowseLoop.ts';
import { unlessAborted } from './loop/unlessAborted.ts';
import { offeredTabs } from './openTabs.ts';
import { browseToolResult } from './resultText.ts';
import { createSiteConsent, type SiteConsent } from './siteConsent.ts';
import { hostOf, toolKeyForHost } from './sites.ts';

/** What a browse needs. The functions are called again for each run. */
export interface BrowseDeps {
  /** Returns an empty string if there is no key. */
  readonly googleApiKey: () => string;
  readonly settings: () => BrowseSettings;
  /** Stores a site that the engineer always allows. */
  readonly allowAlways: (host: string) => unknown;
  readonly bundleModels?: (() => BundleModels | undefined) | undefined;
  /** The folder for the records of the runs. */
  readonly auditDir?: string | undefined;
  readonly windowBounds?: (() => RunBounds) | undefined;
  readonly telemetry?: TelemetrySink | undefined;
  /** The run of the answer that needs this browse. */
  readonly parentRunId?: string | undefined;
  /** Returns true once nobody is waiting for the answer any more. */
  readonly isCancelled?: (() => boolean) | undefined;
  /** Returns how much time is left for the whole answer. If it comes too late, nobody gets it. */
  readonly msLeft?: (() => number) | undefined;
  /** Called when the engineer is asked whether the run may open a site, and when that is settled. */
  readonly onPermission?: ((isAwaited: boolean) => void) | undefined;
  readonly timezone?: string | undefined;
  readonly model?: string | undefined;
  /** Replaces the call to the vendor. */
  readonly create?: CreateInteraction | undefined;
  /** Replaces `openExtensionRun`. */
  readonly openRun?: typeof openExtensionRun | undefined;
}

/** How long the first page gets to settle before the model looks at it. */
const START_SETTLE_MS = 4_000;
const CANCEL_POLL_MS = 250;
/** Reserved for the last turn of a browse, and for writing the answer from its result. */
const ANSWER_MS = 90_000;

/** Carries out one run, from opening its window to writing its record. Never rejects. */
export async function browseOnce(
  bridge: ExtensionBridge,
  question: string,
  url: string | undefined,
  deps: BrowseDeps,
): Promise<ToolResult> {
  const random = Math.random().toString(36).slice(2, 8);
  const runId = `browse-${Date.now().toString(36)}-${random}`;
  const model = deps.model ?? resolveBrowseModel(process.env, deps.bundleModels?.());
  const { auditDir, msLeft = () => Infinity } = deps;
  const audit = auditDir === undefined ? undefined : await startBrowseAudit(auditDir, runId);
  const allowedHosts = [...deps.settings().allowedHosts];
  const openTabs = offeredTabs(await listOpenTabs(bridge), allowedHosts);

  const stop = new AbortController();
  let lastHost = hostOf(url);
  let alwaysAllowed = deps.settings().allowedHosts;
  const poll = setInterval(() => {
    const { mode, allowedHosts: stillAllowed } = deps.settings();
    const removed = alwaysAllowed.filter((host) => !stillAllowed.includes(host));
    alwaysAllowed = stillAllowed;
    for (const host of removed) {
      const index = allowedHosts.indexOf(host);
      if (index !== -1) allowedHosts.splice(index, 1);
    }
    const isForbidden = removed.some((host) => host === lastHost);
    const isOff = mode === 'off' || deps.googleApiKey() === '';
    if (deps.isCancelled?.() || isOff || isForbidden) stop.abort();
  }, CANCEL_POLL_MS);
  let sitePrompts: SiteConsent['prompts'] = { once: 0, always: 0, deny: 0, blocked: 0 };
  let refusedSites: SiteConsent['refused'] = new Set();
  let isLost = false;

  const runInBrowser = async (run: ExtensionRun): Promise<BrowseRunResult> => {
    const { driver, takeBlockedUrl } = run;
    const askSite = async (host: string): Promise<SiteDecision> => {
      deps.onPermission?.(true);
      const decision = await run.askSite(host);
      // The answer may be on the phone by now.
      if (!stop.signal.aborted) deps.onPermission?.(false);
      return decision;
    };
    void run.ended.then((reason) => {
      isLost = reason === 'extensionGone';
      stop.abort();
    });
    const consent = createSiteConsent({ allowedHosts, askSite, allowAlways: deps.allowAlways });
    sitePrompts = consent.prompts;
    refusedSites = consent.refused;
    if (url !== undefined) {
      await unlessAborted(stop.signal, () => openStartPage(url, run, consent, allowedHosts));
    }
    const timezone = deps.timezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone;
    const date = { day: 'numeric', month: 'long', year: 'numeric' } as const;
    return await runBrowseLoop({
      model,
      question,
      today: new Date().toLocaleDateString('en-GB', { ...date, timeZone: timezone }),
      timezone,
      allowedHosts,
      caps: { maxWallMs: Math.min(BROWSE_DEFAULT_CAPS.maxWallMs, msLeft() - ANSWER_MS) },
      driver,
      create: deps.create ?? createInteractions(deps.googleApiKey()),
      signal: stop.signal,
      requestHost: consent.allows,
      takeBlockedUrl,
      openTabs,
      async onStep(step) {
        lastHost = hostOf(step.url) ?? lastHost;
        await audit?.addStep(step);
      },
    });
  };

  let result = emptyRunResult();
  let failed = '';
  try {
    const { windowBounds, openRun = openExtensionRun } = deps;
    const page = { startUrl: 'about:blank', ...BROWSE_VIEWPORT, bounds: windowBounds?.() };
    const run = await openRun(bridge, { ...page, allowedHosts });
    try {
      result = await runInBrowser(run);
    } finally {
      await run.close();
    }
  } catch (error) {
    result.outcome = stop.signal.aborted ? 'cancelled' : 'api_error';
    failed = cutText(errorText(error), 160);
  } finally {
    clearInterval(poll);
  }
  // The run wasn't cancelled: the connection to the browser was lost.
  if (isLost && result.outcome === 'cancelled') result.outcome = 'api_error';

  const { outcome, text, error, costUsd, pageText, parsed } = result;
  const ending = { question, outcome, text, failed, error, costUsd, pageText };
  await audit?.finish({ url, openTabs, lastHost: lastHost ?? null, sitePrompts, ...ending });
  void deps.telemetry?.emit({
    kind: 'browse_run',
    runId,
    parentRunId: deps.parentRunId,
    toolKey: toolKeyForHost(lastHost),
    model,
    thinkingLevel: BROWSE_THINKING_LEVEL,
    steps: result.steps,
    actionsByName: result.actionsByName,
    blocksByReason: result.blocksByReason,
    retriesByKind: result.retriesByKind,
    outcome,
    confidence: parsed.confidence,
    wallMs: result.wallMs,
    inputTokens: result.inputTokens,
    outputTokens: result.outputTokens,
    costUsd,
    answerChars: parsed.answer.length,
    pageTextChars: pageText?.length,
    sitePrompts,
  });
  return browseToolResult(result, lastHost, [...refusedSites]);
}

/** Opens the start page, as far as the guards and the engineer allow it. */
async function openStartPage(
  url: string,
  { driver, takeBlockedUrl }: ExtensionRun,
  { allows }: SiteConsent,
  allowedHosts: readonly string[],
): Promise<void> {
  const options = { ...BROWSE_VIEWPORT, allowedHosts, requestHost: allows };
  // The page may lead on to other sites, for example to sign in.
  for (let next: string | undefined = url; next !== undefined; next = takeBlockedUrl()) {
    const { outcome } = await executeAction(driver, 'navigate', { url: next }, options);
    if (outcome !== 'ok') return;
    await driver.wait(START_SETTLE_MS);
  }
}
