import { hostAllowed } from './allowedHosts.ts';
import type { SiteDecision } from './extension/extensionRun.ts';
import { hostOf, isBlockedHost } from './sites.ts';

export interface SiteConsent {
  /** Returns whether the run may show the address. Asks the engineer if that isn't settled yet. */
  allows(url: string): Promise<boolean>;
  /** How often the engineer chose each answer, and how often a site was blocked without a question. */
  readonly prompts: Readonly<Record<SiteDecision | 'blocked', number>>;
  /** The hosts that the engineer was asked about and didn't allow, also because nobody answered. */
  readonly refused: ReadonlySet<string>;
}

/**
 * Sites that are allowed join the run's list. A site that was refused once stays refused for the run.
 */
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
    refused,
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
        // If the site can't be stored, it is still allowed for this run.
        await Promise.resolve(host)
          .then(allowAlways)
          .catch(() => undefined);
      }
      return true;
    },
  };
}
