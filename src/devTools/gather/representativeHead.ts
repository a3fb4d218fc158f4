/*
 * Supplies a large, fixed prompt beginning for an invented shop and puts it on recorded cases. The
 * constant joins lists of repositories, Jira projects and Confluence spaces with a text on where
 * things live, and stampHeadOnCases copies both parts into the input of each case. Since the text
 * is the same for each case, the prompts can share a beginning, which is what a provider's prompt
 * cache needs. The repositories that the text names are also in the list, so a renamed one has to
 * be changed in both places.
 */
import type { DiscoveredContext } from '../../data/prompts/gatherPromptHead.ts';
import type { GatherCase } from './gatherCases.ts';

/**
 * Shortens the list below: `repo('web', 'shop-web')` gives the id `r-web`, the name `shop-web` and
 * the branch `main`. The first argument is only a part of the id and has to be unique in the list,
 * while the map text refers to a repository by its full name.
 */
const repo = (id: string, name: string) => ({ id: `r-${id}`, name, branch: 'main' });
/**
 * Serves Jira projects and Confluence spaces alike, as both are a key with a name. A name may
 * occur in both lists, as `Storefront` does under `SHOP` and `SHOPDOC`, so it is the key that
 * tells them apart.
 */
const keyed = (key: string, name: string) => ({ key, name });

/**
 * The two parts that stampHeadOnCases needs. The constant is checked against this type with
 * `satisfies`, which reports a missing or misspelt field but leaves the constant its own, more
 * exact type.
 */
interface PromptHead {
  /**
   * Has to keep the shape that the prompt builder's type demands, because it is put into the
   * gather's input unchanged.
   */
  readonly discoveredContext: DiscoveredContext;
  /**
   * One string with line breaks in it, not a list of lines. It goes into the same input field that
   * the map comparison sets or clears for its two conditions, so a map stamped on here doesn't
   * outlast that comparison's own choice.
   */
  readonly architectureMap: string;
}

/**
 * The beginning of prompts in an organisation with dozens of repositories. Together with the system
 * prompt and the tools, it is well above the 4,096 tokens that Gemini requires for a cache.
 */
export const REPRESENTATIVE_HEAD = {
  discoveredContext: {
    repos: [
      // Front ends.
      repo('web', 'shop-web'),
      repo('webbff', 'shop-web-bff'),
      repo('ios', 'shop-ios'),
      repo('droid', 'shop-android'),
      repo('mobbff', 'shop-mobile-bff'),
      repo('design', 'design-system'),
      repo('kiosk', 'store-kiosk'),
      repo('staff', 'staff-app'),
      repo('backoff', 'back-office-web'),
      repo('content', 'content-pages'),
      repo('mail', 'mail-templates'),
      repo('seller', 'seller-portal'),
      // Services.
      repo('gateway', 'api-gateway'),
      repo('catalog', 'catalog-service'),
      repo('stock', 'stock-service'),
      repo('price', 'price-service'),
      repo('offer', 'offer-service'),
      repo('cart', 'cart-service'),
      repo('checkout', 'checkout-service'),
      repo('order', 'order-service'),
      repo('pay', 'payment-service'),
      repo('ship', 'fulfilment-service'),
      repo('returns', 'returns-service'),
      repo('search', 'search-service'),
      repo('recommend', 'recommendation-service'),
      repo('auth', 'identity-service'),
      repo('customer', 'customer-service'),
      repo('loyalty', 'loyalty-service'),
      repo('notify', 'notification-service'),
      repo('personal', 'personalisation-service'),
      // Data and integrations.
      repo('events', 'event-schemas'),
      repo('lake', 'data-lake'),
      repo('feeds', 'product-feeds'),
      repo('erp', 'warehouse-connector'),
      repo('reports', 'sales-reports'),
      repo('links', 'deep-links'),
      repo('places', 'store-directory'),
      // Infrastructure and tools.
      repo('infra', 'infrastructure'),
      repo('pipes', 'build-pipelines'),
      repo('observe', 'observability'),
      repo('tools', 'developer-tools'),
    ],
    jiraProjects: [
      keyed('SHOP', 'Storefront'),
      keyed('MOB', 'Mobile apps'),
      keyed('CAT', 'Catalogue and search'),
      keyed('PRICE', 'Prices and offers'),
      keyed('CART', 'Cart and checkout'),
      keyed('ORD', 'Orders and fulfilment'),
      keyed('PAY', 'Payments'),
      keyed('CUST', 'Customers and loyalty'),
      keyed('IDN', 'Sign-in'),
      keyed('DATA', 'Data platform'),
      keyed('PLAT', 'Platform and infrastructure'),
      keyed('STORE', 'Physical stores'),
    ],
    confluenceSpaces: [
      keyed('ENG', 'Engineering'),
      keyed('ARCH', 'Architecture decisions'),
      keyed('SHOPDOC', 'Storefront'),
      keyed('MOBDOC', 'Mobile apps'),
      keyed('OPS', 'On call and incidents'),
      keyed('DATADOC', 'Data platform'),
      keyed('PROD', 'Product'),
      keyed('ONB', 'First weeks'),
    ],
  },
  architectureMap: [
    'Stack: the storefront is server-rendered React, the apps are Swift and Kotlin; an edge cache stands before the gateway, the services run in containers behind it and tell each other what happened over one event bus.',
    'Where things live:',
    '- Product browsing and detail pages: `shop-web` with `shop-web-bff`, `shop-mobile-bff` and `catalog-service`; shared components are in `design-system`.',
    '- Stock availability, prices and offers: `stock-service`, `price-service` and `offer-service`; `warehouse-connector` brings the stock every five minutes, and a price that changes is on the event bus before it is in the shop.',
    '- Cart, checkout, orders, payment and fulfilment: `cart-service`, `checkout-service`, `order-service`, `payment-service`, `fulfilment-service`, `returns-service`. An order is written once and then only added to; `order-service` alone may change its state.',
    '- Search and recommendations: `search-service` has the index and its ranking, `recommendation-service` the models, trained each night; `product-feeds` fills both.',
    '- Web data fetching: `shop-web-bff` joins what a page needs in one call; pages never call a service themselves. It keeps every answer for a minute.',
    '- Personalisation and experiments: `personalisation-service` decides who sees what; `shop-web` and the apps only read its answer. An experiment ends by a date in its settings, not by a change of the code.',
    "- Deep linking and the mapping of physical stores: `deep-links` leads an address into the apps, `store-directory` knows each store's number, place and hours.",
    '- Authentication and sign-in state: `identity-service` gives out the tokens, `api-gateway` checks them, and no service sees a password.',
    '- Customers, loyalty and notifications: `customer-service`, `loyalty-service` and `notification-service`, with the texts in `mail-templates`; consent is kept with the customer.',
    '- Data pipeline, infrastructure, build pipelines and observability: `event-schemas`, `data-lake`, `infrastructure`, `build-pipelines`, `observability`. Every service reports the same four figures there.',
    'Each service builds with `make build` and tests with `make test`; the front ends take `npm run build` and `npm test`. These are durable structural facts: verify line-level detail with a tool before you quote it.',
  ].join('\n'),
} satisfies PromptHead;

/** Adds a beginning to recorded cases, which only contain what changes from one gather to the next. */
export function stampHeadOnCases(
  cases: readonly GatherCase[],
  { discoveredContext, architectureMap }: PromptHead,
): GatherCase[] {
  // Makes new case and input objects, so the recorded cases stay as they were read. The head comes
  // after the spread and therefore replaces a context or map that a case already has. The id, the
  // topic and the rest of the input are kept, so hasSubject gives the same answer before and
  // after. The discoveredContext object is shared by the returned cases, not copied: changing it
  // through one of them would change it for the others.
  return cases.map((one) => ({
    ...one,
    input: { ...one.input, discoveredContext, architectureMap },
  }));
}
