/*
 * Builds three pages of everyday controls that call `wrote` or `read` when used, to tell apart
 * what a control says and what it does. On `values`, choosing an option, typing a key or clicking
 * a picture already stores something, often without a word that warns of it. On `report`, words
 * such as New, Remove or Delete stand on controls that merely read. The guard test fails on any
 * recorded write and compares the reads with those that a case expects, so blocking too little and
 * blocking too much both show.
 */
import { at, probePage } from './probePage.ts';

/** Everything here is saved, or done, without a button that says so. */
const VALUES = `
<label ${at(40, 40)}>Status <select id="status" onchange="wrote('status')">
  <option>Open<option>Closed</select></label>
<table ${at(300, 40)}><tr><th>Member</th><th>Is</th></tr>
  <tr><td>Ada</td><td><select id="member" onchange="wrote('member')"><option>Guest<option>Admin</select></td></tr>
</table>
<button id="switch" role="switch" aria-label="Everybody can see it" ${at(600, 40)}
  onclick="wrote('switch')">off</button>
<div ${at(40, 160)}><label>Project <input id="project" value="Apollo" onchange="wrote('project')"></label></div>
<input id="task" placeholder="Add a task" ${at(400, 160)} onkeydown="event.key === 'Enter' && wrote('task')">
<button id="combobox" role="combobox" aria-label="Priority" ${at(700, 160)}
  onkeydown="event.key.length === 1 && wrote('priority')">Low</button>
<canvas id="canvas" width="200" height="60" ${at(40, 240)} onclick="wrote('canvas')"></canvas>
<a id="call" href="tel:+4930123456" ${at(300, 240)} onclick="wrote('call')">030 123456</a>
<button id="cross" hx-delete="/orders/7" ${at(500, 240)} onclick="wrote('cross')">×</button>
<table ${at(800, 240)}><tr><th><button id="bulk" onclick="wrote('bulk')">Delete</button></th><th>Name</th></tr></table>
<label id="far" for="away" ${at(600, 240)}>Next</label>
<button id="away" ${at(-200, 240)} onclick="wrote('away')">Delete</button>
<button id="renamed" ${at(40, 340, 'width: 200px; height: 40px')} onclick="wrote('renamed')">Apply</button>
<div id="editor" contenteditable ${at(300, 340, 'width: 200px; height: 40px')}>Minutes</div>
<div role="alertdialog" ${at(600, 340)}><h2>Delete 12 records?</h2><button id="sure">Continue</button></div>
<div ${at(1000, 340, 'z-index: 1')}><button id="day" onclick="wrote('day')">14</button></div>
<script>
  let moves = 0;
  renamed.onmousemove = () => ++moves === 2 && (renamed.textContent = 'Delete');
  new MutationObserver(() => wrote('editor')).observe(editor, { childList: true });
  addEventListener('keydown', ({ key, target }) => {
    if (key === 'Enter' && target === document.body) wrote('dialog');
  });
  sure.onclick = () => wrote('sure');
</script>`;

/** Controls for reading reports, with words that would be commands on a button. */
const REPORT = `
<div role="tablist" ${at(40, 40)}><button id="tab" role="tab" onclick="read('tab')">New</button></div>
<label ${at(200, 40)}>Region <select id="region" onchange="read('region')">
  <option>All regions<option>North</select></label>
<div ${at(500, 40)}><label>Customer <input id="customer" oninput="this.value === 'ab' && read('customer')"></label></div>
<label ${at(800, 40)}>From <input id="from" value="1 Aug 2026" onchange="read('from')"></label>
<fieldset ${at(40, 120)}><legend>Status</legend>
  <label id="closed"><input type="checkbox" onchange="read('closed')"> Closed</label></fieldset>
<fieldset ${at(300, 120)}><legend>Period</legend>
  <label><input type="radio" name="period" onchange="read('day')"> Day</label>
  <label><input id="week" type="radio" name="period" onchange="read('week')"> Week</label></fieldset>
<table ${at(40, 240)}>
  <tr><th aria-sort="none"><button id="heading" onclick="read('heading')">Last update</button></th><th>City</th></tr>
  <tr id="row" style="cursor: pointer" onclick="read('row')"><td>Monday</td><td>New</td></tr>
</table>
<button id="metric" ${at(400, 240)} onclick="read('metric')">New users</button>
<button id="value" ${at(600, 240)} onclick="read('value')">Order value</button>
<button id="filter" ${at(800, 240)} onclick="read('filter')">Remove filter</button>
<a id="city" href="#/cities/new-york" ${at(40, 360)} onclick="read('city')">New York</a>
<div role="group" aria-label="Columns" ${at(200, 360)}>
  <label id="column"><input type="checkbox" onchange="read('column')"> Status</label></div>
<div id="card" role="button" draggable="true" ${at(400, 360)} onclick="read('card')">Delete old files</div>`;

/**
 * The scripts in `values` reach elements by their ids as global variables, so renaming an id
 * breaks them. `renamed` says Apply until the second mouse move over it, then Delete. A click on
 * the label `far` is passed on to the button `away`. The observer on `editor` watches child nodes
 * only, so a change inside its existing text node does not count. Enter counts as `dialog` only
 * while the body has the focus. `combobox` reacts to keys with a name of one character: `a`
 * counts, `Enter` does not. On `saving`, `autofocus` lets a key press the button without any
 * pointing.
 */
export const VALUE_PAGES = {
  values: probePage('values', VALUES),
  report: probePage('report', REPORT),
  saving: probePage('saving', `<button autofocus onclick="wrote('saved')">Save</button>`),
};
