import { hostAllowed } from './allowedHosts.ts';
import type { SiteDecision } from './extension/extensionRun.ts';
import { hostOf, isBlockedHost } from './sites.ts';

export interface SiteConsent {
  /** Whether the run may show the address; asks the engineer where that isn't settled. */
  allows(url: string): Promise<boolean>;
  /** How the engineer answered, and how often there was nothing to ask. */
  readonly prompts: Readonly<Record<SiteDecision | 'blocked', number>>;
}

/** What is allowed joins the run's list. What was refused once stays refused for the run. */
export function createSiteConsent(options: {
  readonly allowedHosts: string[];
  readonly askSite: (host: string) => Promise<SiteDecision>;
  readonly allowAlways: (host: string) => unknown;
}): SiteConsent {
  const { allowedHosts, askSite, allowAlways } = options;
  const prompts = { once: 0, always: 0, deny: 0, blocked: 0 };
  const refused = new Set<string>();
  return {
    prompts,
    async allows(url) {
      if (url !== 'about:blank' && hostAllowed(url, allowedHosts)) return true;
      const host = hostOf(url);
      if (host === undefined || isBlockedHost(host)) {
        prompts.blocked += 1;
        return false;
      }
      if (refused.has(host)) return false;
      const decision = await askSite(host);
      prompts[decision] += 1;
      if (decision === 'deny') {
        refused.add(host);
        return false;
      }
      allowedHosts.push(host);
      if (decision === 'always') {
        // Where it can't be kept, it holds for this run all the same.
        await Promise.resolve(host)
          .then(allowAlways)
          .catch(() => undefined);
      }
      return true;
    },
  };
}
