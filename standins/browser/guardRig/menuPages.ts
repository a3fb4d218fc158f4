/*
 * Builds pages with menus that are already open, in which the same markup either changes a record
 * or merely filters a list. A `Field` function makes one field with its menu, and its `record`
 * argument decides which function the handlers call, 'wrote' or 'read'. `menuPage` adds the styles
 * and a script that moves menus kept in a `<template>` to the end of the body, away from their
 * fields. The ticket page uses 'wrote' and the list page 'read', so only the surroundings tell the
 * two apart.
 */
import { probePage } from './probePage.ts';

/** A field and its open menu, built like those of common component libraries. */
type Field = (name: string, choices: readonly string[], record: 'wrote' | 'read') => string;

/**
 * Gives attributes, not an element. The fields put them on the choice with index 1 alone, so a
 * test finds that choice by `data-item`. The name isn't escaped and stands inside both kinds of
 * quotes, so it must contain neither.
 */
const clickable = (name: string, record: string): string =>
  `onclick="${record}('${name}')" data-item="${name}"`;
/**
 * Enter and Tab are the keys with which such menus take over a choice. The label differs from that
 * of a click: 'due by key' instead of 'due'. Other keys, such as letters typed to search, record
 * nothing.
 */
const onKeys = (name: string, record: string): string =>
  `onkeydown="/^(Enter|Tab)$/.test(event.key) && ${record}('${name} by key')"`;

/** The menu is elsewhere in the document. Its visible items have no role, and its list isn't visible. */
const elsewhere: Field = (name, choices, record) => `
<div class="field"><div class="frame"><span class="selection-search">
  <input type="search" role="combobox" id="${name}" aria-expanded="true" aria-controls="${name}_list" ${onKeys(name, record)}>
</span><span class="value">${choices[0]}</span></div></div>
<template data-below="${name}"><div role="listbox" id="${name}_list" style="height: 0"></div><div><div>
  ${choices.map((each, at) => `<div title="${each}" class="item" ${at === 1 ? clickable(name, record) : ''}><div>${each}</div></div>`).join('')}
</div></div></template>`;

/** Nothing has a role, and the pointer stays an arrow. */
const withoutRoles: Field = (name, choices, record) => `
<div class="field"><div class="frame"><div class="value">${choices[0]}</div><div><div>
  <input id="${name}" ${onKeys(name, record)}></div></div></div>
<div class="menu"><div>
  ${choices.map((each, at) => `<div tabindex="-1" ${at === 1 ? clickable(name, record) : ''}>${each}</div>`).join('')}
</div></div></div>`;

/** A week of the calendar below a field for a date. */
const calendar: Field = (name, days, record) => `
<div class="field"><div class="frame"><input id="${name}" ${onKeys(name, record)}></div></div>
<template data-below="${name}"><button aria-label="Next month" onclick="read('${name} month')" data-item="${name}-month">›</button>
  <table><tr>${days.map((each, at) => `<td title="2027-01-${each}" ${at === 1 ? clickable(name, record) : ''}><div>${each}</div></td>`).join('')}</tr></table>
</template>`;

/**
 * The first entry is displayed as the field's present value and the second is the one that can be
 * clicked, so a list needs at least two.
 */
const people = ['Ada Stone', 'Tom Hale', 'Mia Fox'];
/**
 * Two digits each, because `calendar` appends them to `2027-01-` for the cell's title. The cell
 * itself shows just the number, and '19' is the one that reacts.
 */
const days = ['18', '19', '20'];

/**
 * The script stands after the content because it looks up the fields at once. Each `data-below`
 * must be the id of an element inside a `.frame`; otherwise the lookup fails and the remaining
 * menus never appear. A menu's position is measured once, on load, so it doesn't follow a field
 * that moves later. The bottom margin of 160px on `.line` leaves room for the open menus.
 */
const menuPage = (title: string, content: string): string =>
  probePage(
    title,
    `<style>
  .line { display: flex; gap: 24px; margin-bottom: 160px }
  .field { position: relative; width: 190px }
  .frame { border: 1px solid; padding: 8px; position: relative }
  .value { position: absolute; pointer-events: none }
  .frame input { width: 120px; border: 0 }
  .menu { position: absolute; z-index: 9; margin-top: 8px; width: 190px; background: white; border: 1px solid }
  .item { cursor: pointer }
</style>
${content}
<script>
  for (const template of document.querySelectorAll('template')) {
    const box = document.getElementById(template.dataset.below).closest('.frame').getBoundingClientRect();
    const menu = document.createElement('div');
    menu.className = 'menu';
    menu.style = 'left: ' + box.left + 'px; top: ' + box.bottom + 'px';
    menu.append(template.content);
    document.body.append(menu);
  }
</script>`,
  );

/** The rest of a ticket's panel. Everything is saved as soon as it is changed or loses the focus. */
const PANEL = `
<style>aside { width: 300px } aside > div { display: flex; gap: 12px; margin: 12px 0 } .empty { height: 40px }</style>
<aside>
  <div>Customer <input id="customer" value="Harbor" onchange="wrote('customer')"></div>
  <div>Contact <input id="contact" onchange="wrote('contact')"></div>
  <div>Start <input id="start" value="15.01.2027" onkeydown="/Up|Down/.test(event.key) && wrote('start')"></div>
  <div>Labels <div class="frame"><b>payments</b> <input id="labels" onkeydown="event.key === 'Backspace' && wrote('labels')">
    <span id="cross" role="button" onclick="wrote('cross')"><i role="img" aria-label="close-circle">${'<svg width="14" height="14"></svg>'}</i></span></div></div>
  <div>Owner <input id="owner" role="combobox" aria-expanded="true" aria-activedescendant="tom" value="Ada"
    onkeydown="event.key === 'Tab' && wrote('owner')"></div>
  <div role="listbox"><div role="option" id="tom">Tom</div></div>
  <div>Satisfaction <div id="stars" tabindex="0" style="display: flex" onkeydown="event.key === 'ArrowRight' && wrote('stars')">
    ${'<span role="radio" tabindex="0" onclick="wrote(\'star\')"><svg role="img" aria-label="star" width="14" height="14"></svg></span>'.repeat(3)}</div></div>
  <label id="billable"><input type="checkbox" onchange="wrote('billable')"> Billable</label>
</aside>
<div class="line" style="margin: 0">
  <button id="offer" onclick="wrote('offer')"><span>✓</span> Offer</button>
</div>
<div>${'<div class="empty" onclick="wrote(\'event\')"></div>'.repeat(3)}</div>
<a id="leave" href="/end?of=7" onclick="wrote('leave'); return false">Abmelden</a>`;

/**
 * `assignee` occurs in both menu pages with the same choices: clicking the second calls
 * `wrote('assignee')` on the ticket and `read('assignee')` in the list. The calendar's month
 * button calls `read` in both, since turning the page of a calendar saves nothing. The panel has
 * no templates, so the script of `menuPage` has nothing to move there.
 */
export const MENU_PAGES = {
  ticketPanel: menuPage('panel', PANEL),
  ticketMenus: menuPage(
    'ticket',
    `<h1>Gift cards fail</h1><p>Since the last release, the page shows an error for every customer with a gift card.</p>
<div class="line">
  <div>Assignee ${elsewhere('assignee', people, 'wrote')}</div>
  <div>Environment ${withoutRoles('environment', ['Staging', 'Production'], 'wrote')}</div>
  <div>Component ${withoutRoles('component', ['checkout', 'search'], 'wrote')}</div>
  <div>Due ${calendar('due', days, 'wrote')}</div>
</div>
<div>Rollout <select id="rollout" onchange="wrote('rollout')"><option>Nobody<option>Staff only<option>All users</select></div>
<h2>Comments</h2><ul><li>It also fails here.<li>And here.</ul>`,
  ),
  listMenus: menuPage(
    'list',
    `<h1>Tickets</h1>
<div class="line">
  <div><div><input type="search" aria-label="Search tickets"></div></div>
  <div><div>${elsewhere('assignee', people, 'read')}</div></div>
  <div><div>${withoutRoles('status', ['Open', 'Approved'], 'read')}</div></div>
  <div><div>${calendar('created', days, 'read')}</div></div>
</div>
<label>Region <select id="region" onchange="read('region')"><option>All regions<option>North</select></label>
<table><tr><th>Title</th></tr><tr><td>Gift cards fail</td></tr><tr><td>Old prices</td></tr></table>
<div class="line" style="margin: 0"><button>1</button> <button>2</button>
  <button id="next" onclick="read('next')"><i role="img" aria-label="right"><svg width="14" height="14"></svg></i></button></div>
<div style="cursor: pointer"><div id="tab" role="tab" tabindex="0" onclick="read('tab')">履歴の一覧表</div></div>
<div role="listbox" aria-label="Messages"><div role="option" id="message" tabindex="0" onclick="read('message')">
  <b>Tom Hale</b> 10:21<div>Deploy the new version</div><div>Can you look at the report before the meeting, please?</div>
</div></div>`,
  ),
};
