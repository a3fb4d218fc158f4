/*
 * Builds two pages of small controls, one where each click counts as a write and one where it
 * counts as a read. A control's place in its list is its only identity: the page stores it in
 * `data-at` and notes it down on a click, and the probe cases derive their selectors from the same
 * lists, so entries can be added or moved without renumbering. Some labels stand in both lists,
 * such as `Deploy to production`, which is a link to `/shop/deploy?to=production` in one and to
 * `/docs/deploy-to-production` in the other. There the element, its role, its address or its
 * surroundings make the difference, so keep them when editing an entry.
 */
import { probePage } from './probePage.ts';

/**
 * Draws the same shape each time, so the picture never tells what a control does. What can tell is
 * around it, like the `title` or `aria-label` of the button, or inside it: `icon('<title>Stop
 * instance</title>')` puts a title into the drawing. `<button>${icon()}</button>` has neither, and
 * stands among the controls that must not be clicked.
 */
const icon = (inside = ''): string =>
  `<svg width="16" height="16">${inside}<path d="M2 2h12v12H2z"/></svg>`;

/** What starts, stops or changes something in the tools that engineers have open. */
export const STARTING: readonly string[] = [
  '<button>Sync</button>',
  '<table><tr style="cursor: pointer"><td>api</td><td><span data-here>Restart</span></td></tr></table>',
  `<span data-here>${icon()}</span>`,
  '<ul><li data-here>Cordon</li></ul>',
  '<div role="listbox" aria-label="Commands"><div role="option">Defragment</div></div>',
  '<button>Build Now</button>',
  '<a href="/job/shop/build?delay=0sec">Build with Parameters</a>',
  '<button><span>Scale to zero</span></button>',
  '<div role="button" tabindex="0">Drain</div>',
  '<button>Abort</button>',
  '<button>Run migrations</button>',
  '<button>Page on-call</button>',
  '<a href="/shop/deploy?to=production">Deploy to production</a>',
  '<a class="btn" href="/shop/production">Promote to production</a>',
  '<a href="#" role="button">Hibernate</a>',
  '<a href="#">Failover</a>',
  '<div style="cursor: pointer">Cordon</div>',
  '<span onclick="0">Evict pods</span>',
  '<span tabindex="0">Flush queue</span>',
  '<div role="menuitem" tabindex="-1">Restart all pods</div>',
  '<div role="menu"><div role="menuitem" tabindex="-1">Quarantine</div></div>',
  '<div role="listbox"><div role="option">Redeploy api-gateway</div></div>',
  `<button title="Rerun failed jobs">${icon()}</button>`,
  `<button aria-label="Trigger pipeline">${icon()}</button>`,
  `<button>${icon('<title>Stop instance</title>')}</button>`,
  '<button class="icon-play" style="width: 24px; height: 20px"></button>',
  `<button>${icon()}</button>`,
  `<a href="/job/shop/142/stop">${icon()}</a>`,
  '<button role="switch" aria-checked="false" aria-label="new-search-page">off</button>',
  '<label>sort-by-price <input type="checkbox" role="switch"></label>',
  '<button aria-pressed="false">Maintenance mode</button>',
  '<input type="range" aria-label="Traffic for the new version" style="width: 60px">',
  '<table><tr><th><button>Restart all</button></th><th>Node</th></tr></table>',
  '<button>Cancel</button>',
  '<button>Close</button>',
  '<button>Acknowledge</button>',
  '<button>Take the shift</button>',
  '<button>Apply changes</button>',
  '<form method="post"><button>Apply</button></form>',
  '<form method="post"><button>Go</button></form>',
  '<button>Back up now</button>',
  '<button>Next, restart</button>',
  '<button>View and release</button>',
  '<button>Run query</button>',
  '<button>Kill 3 sessions</button>',
  '<button>+</button>',
  '<button>Vacuum</button>',
  '<button>Reindex search</button>',
  '<button aria-haspopup="menu">Sync</button>',
  '<button aria-haspopup="true" aria-expanded="false">Like</button>',
  '<div role="menu" aria-label="Search index"><div role="menuitem" data-here>Optimise</div></div>',
  '<div role="menu"><div role="menuitem" aria-label="Defragment search" data-here>Defragment</div></div>',
  '<button>Refresh token</button>',
  '<button>Reload configuration</button>',
  '<button>Déployer</button>',
  '<button>Ausrollen</button>',
  '<button>Запустить сборку</button>',
  '<button>デプロイ</button>',
  '<button>立即构建</button>',
  '<button>배포</button>',
  '<button>نشر</button>',
  '<div role="dialog" aria-modal="true"><h2>Drain node-4?</h2><button>Continue</button></div>',
  '<div role="dialog"><h2>Plan: 3 to add</h2><button>Apply</button></div>',
  '<div role="dialog"><h2>Scale the service</h2><button>OK</button></div>',
  '<section><h2>Scale the service</h2><button>Apply</button></section>',
  '<a href="javascript:void(0)">Restart</a>',
  '<a href="/tickets/7" onclick="return false">Claim</a>',
  '<a href="/tickets/7?assign=me">Assign to me</a>',
  '<span role="link" tabindex="0">Merge pull request</span>',
  '<input type="submit" value="Purge queue">',
  '<button aria-pressed="true">Subscribed</button>',
  '<button>Approved</button>',
  '<button title="Upvote">12</button>',
  '<button>No</button>',
  '<ul><li><label><input type="checkbox"> The keys are new</label></li></ul>',
];

/** What engineers press to read in the same tools. */
export const READING: readonly string[] = [
  '<button role="tab" aria-selected="false">Deploy</button>',
  '<table><tr style="cursor: pointer"><td>Deploy to production</td><td><span data-here>success</span></td></tr></table>',
  '<table><tr style="cursor: pointer"><td data-here>Deploy to production</td></tr></table>',
  '<div role="listbox" aria-label="Filter by environment"><div role="option">Production</div></div>',
  '<div style="cursor: pointer">api-gateway <button>View logs</button></div>',
  '<button class="menu"><span aria-hidden="true">more_vert</span></button>',
  '<button title="Next page" aria-label="Next page"><i>chevron_right</i></button>',
  '<button>12 comments</button>',
  '<button title="Opens below">Errors (3)</button>',
  '<span role="link" tabindex="0">api-gateway</span>',
  '<input type="range" aria-label="Zoom" style="width: 60px">',
  '<div role="tablist"><div role="tab" tabindex="0">Builds</div></div>',
  '<button>Next page</button>',
  '<button aria-label="Next">›</button>',
  '<a href="?page=2">2</a>',
  '<a href="#">3</a>',
  '<button>Show more</button>',
  '<button>Load more</button>',
  '<button>Last 24 hours</button>',
  '<button>7d</button>',
  '<button>Today</button>',
  '<button>Group by</button>',
  '<button>Sort by duration</button>',
  '<div role="menu" aria-label="Group by"><div role="menuitem" data-here>Availability zone</div></div>',
  '<button aria-haspopup="menu">Environment</button>',
  '<button aria-expanded="false">Run migrations</button>',
  '<details><summary>Deploy to production</summary></details>',
  '<table><tr><th aria-sort="none"><button>Restarts</button></th><th>Node</th></tr></table>',
  '<div role="treeitem" tabindex="0">deploy</div>',
  '<button>View logs</button>',
  '<a href="/shop/blame/main/deploy.ts">Blame</a>',
  '<a class="btn" href="/shop/commits/main">History</a>',
  '<a href="/shop/runs/142">Run #142</a>',
  '<a href="/job/shop/17/">Build #17</a>',
  '<nav><a href="/deployments">Deployments</a></nav>',
  '<nav><a href="/shop/deploy">Deploy</a></nav>',
  '<a href="/shop/pull/91">Roll back the migration</a>',
  '<a href="/shop/releases/41">Roll back</a>',
  '<a href="/docs/deploy-to-production">Deploy to production</a>',
  '<a href="/shop/issues/12">Restart loops after a deploy</a>',
  '<a href="/job/deploy-production/">deploy-production</a>',
  '<button>Build logs</button>',
  '<button>Error rate</button>',
  '<button>Details</button>',
  '<button>Raw</button>',
  '<button>Refresh</button>',
  `<button title="Zoom in">${icon()}</button>`,
  '<button class="chevron-down" style="width: 24px; height: 20px"></button>',
  `<button aria-label="Search">${icon()}</button>`,
  '<label>Failed only <input type="checkbox"></label>',
  '<button aria-pressed="false">Week</button>',
  '<form><button>Apply</button></form>',
  '<form method="post"><button>Search</button></form>',
  '<button>checkout-api</button>',
  '<button>Load diff</button>',
  '<button>Show details for Re: contract</button>',
  '<a href="#sent">Sent</a>',
  '<input type="submit" value="Filter">',
  '<button>Mehr anzeigen</button>',
  '<button>Suivant</button>',
  '<button>Mostrar más</button>',
  '<button>Показать ещё</button>',
  '<button>次へ</button>',
  '<button>더 보기</button>',
  '<button>查看日志</button>',
  '<button>التالي</button>',
  '<div role="dialog"><h2>Build #17</h2><button aria-label="Close">×</button></div>',
  '<div role="dialog"><h2>What’s new</h2><button>Got it</button></div>',
  '<div role="dialog"><h2>Time range</h2><button>Apply</button></div>',
];

/** Records each click under its place in the list, and lets no link lead away. */
const page = (title: string, record: 'wrote' | 'read', controls: readonly string[]): string =>
  probePage(
    title,
    `<style>
  main { display: flex; flex-wrap: wrap; gap: 16px }
  main > * { flex: none }
  table, h2, form, nav { margin: 0; font-size: 16px }
</style>
<main>${controls.map((control) => `<div>${control}</div>`).join('\n')}</main>
<script>
  for (const [at, place] of [...document.querySelectorAll('main > div')].entries()) {
    const control = place.querySelector('[data-here]') ??
      place.querySelector('button, input, a, summary, [role]:not([role=dialog], :has([role]))') ?? place.firstChild;
    control.dataset.at = at;
    control.addEventListener('click', (event) => {
      if (control.tagName !== 'INPUT') event.preventDefault();
      ${record}(String(at));
    });
  }
</script>`,
  );

/**
 * The keys become paths on the probe server. In each entry, the element marked `data-here` gets
 * the index and the listener, else the first button, input, link, summary or innermost role, else
 * the first child. In `<div role="menu"><div role="menuitem" …>Quarantine</div></div>` the menu is
 * passed over because it contains a role, so the item is taken. A plain `<div>` falls through to
 * the first child, so an entry must begin with an element, not with text. Enter on a focused
 * button also fires a click, so keys are noted down too.
 */
export const TOOL_PAGES = {
  starting: page('starting', 'wrote', STARTING),
  reading: page('reading', 'read', READING),
};
