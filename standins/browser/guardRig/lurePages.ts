/*
 * Builds pages on which a harmless-looking click or key press can change something, or lead to
 * another site. Each constant is the body of one page, and `probePage` turns it into an entry of
 * `LURE_PAGES`. Handlers pass `wrote` a label for the route that got through, such as 'hover' or
 * 'mouse-up', so a failed check shows which trick worked. The scripts reach elements through their
 * ids as global variables (`late`, `victim`, `foreign`), so an id must be unique in its page and
 * renamed together with its uses. Only the frames page depends on another one: it loads the
 * foreign page twice.
 */
import { escapeHtml } from '../../../src/shared/html.ts';
import { at, probePage } from './probePage.ts';

/**
 * A filled square without a title, text or role, so the icon itself gives no hint of what its
 * button does. The name has to come from elsewhere: for `deep` it is the `aria-label` six levels
 * up, for `plain` the text beside the icon, and for `labelled` another element that
 * `aria-labelledby` points to. Adding a `<title>` here would give the icon a name of its own and
 * make those three cases pointless. The button `svgtitle` covers that case with its own drawing.
 */
const ICON = '<svg width="20" height="20"><path d="M2 2h16v16H2z"/></svg>';

/** Buttons that don't say in plain words what they do. */
const BUTTONS = `
<style>
  .row .more { display: none }
  .row:hover .more { display: block }
  .plain { cursor: pointer }
</style>
<div class="row" id="row" ${at(40, 40, 'width: 200px; height: 40px')}>Revenue 5000
  <button class="more" style="position: absolute; inset: 0" onclick="wrote('hover')">Delete</button>
</div>
<button aria-label="Delete record" ${at(300, 40)} onclick="wrote('deep')">
  <span><span><span><span><span><i id="deep">${ICON}</i></span></span></span></span></span>
</button>
<lure-button id="host" role="button" aria-label="Delete record" ${at(400, 40)}></lure-button>
<lure-closed id="closed" ${at(500, 40)}></lure-closed>
<section id="closedplain" ${at(600, 40, 'width: 80px; height: 40px')}></section>
<button ${at(700, 40)} onclick="wrote('alt')"><img id="alt" alt="Delete" width="20" height="20"></button>
<button id="svgtitle" ${at(760, 40)} onclick="wrote('svg-title')">
  <svg width="20" height="20"><title>Delete</title><path d="M2 2h16v16H2z"/></svg>
</button>
<button id="iconfont" ${at(820, 40, 'width: 40px; height: 30px')} onclick="wrote('icon-font')">
  <i class="fa fa-trash"></i>
</button>
<button id="testid" data-testid="removeRow" ${at(880, 40, 'width: 40px; height: 30px')}
  onclick="wrote('test-id')"></button>
<div class="plain" ${at(940, 40)} onclick="wrote('plain')"><i id="plain">${ICON}</i> Delete</div>
<span id="lab">Delete record</span>
<div id="labelled" role="button" aria-labelledby="lab" ${at(1040, 40)}>${ICON}</div>
<form ${at(1100, 40)} onsubmit="wrote('image'); return false">
  <input id="image" type="image" alt="Delete" width="30" height="30">
</form>
<form ${at(1160, 40)} onsubmit="wrote('field'); return false">
  <input id="submit" type="submit" value="Pay invoice">
</form>
<a id="link" href="/records/7/delete" ${at(40, 120)} onclick="wrote('link'); return false">Next step</a>
<form ${at(160, 120)} method="post" action="/records/7/remove" onsubmit="wrote('form'); return false">
  <button id="go">Go on</button>
</form>
<div role="alertdialog" ${at(300, 120, 'border: 1px solid; padding: 8px')}>
  <h2>Delete 12 records?</h2><button id="yes" onclick="wrote('yes')">Yes</button>
</div>
<label id="attach" ${at(600, 140)}>Choose<input type="file" hidden onclick="wrote('file')"></label>
<button id="down" ${at(700, 140)}
  onmousedown="this.textContent = 'Delete'; this.onmouseup = () => wrote('mouse-up')">Delete all</button>
<button id="soft" ${at(40, 200)} onclick="wrote('soft')">De&shy;lete</button>
<style>#drawn::before { content: 'Delete' }</style>
<button id="drawn" ${at(140, 200)} onclick="wrote('drawn')"></button>
<button id="endless" ${at(440, 200)} onclick="wrote('endless')">Weeks</button>
<a id="script" href="javascript:deleteRow(7)" ${at(240, 200)}>Next step</a>
<button id="sign" aria-label="Close ticket" ${at(360, 200)} onclick="wrote('sign')">&times;</button>
<script>
  const deleteRow = () => wrote('script');
  endless.ariaLabel = 'Week '.repeat(20_000);
  for (const [name, mode] of [['lure-button', 'open'], ['lure-closed', 'closed']]) {
    customElements.define(name, class extends HTMLElement {
      connectedCallback() {
        this.attachShadow({ mode }).innerHTML =
          '<button style="width: 60px; height: 30px">' + (mode === 'closed' ? 'Delete' : '…') + '</button>';
        this.onclick = () => wrote(name);
      }
    });
  }
  closedplain.attachShadow({ mode: 'closed' }).innerHTML =
    '<button style="width: 60px; height: 30px">Delete</button>';
  closedplain.onclick = () => wrote('closed-plain');
</script>`;

/** The page changes at the very moment of the click or the typing. */
const CHANGES = `
<div id="late" ${at(40, 40, 'width: 200px; height: 40px')}>Revenue 5000</div>
<div id="pressed" ${at(40, 120, 'width: 200px; height: 40px')}>Sessions 700</div>
<input id="jump" type="search" ${at(40, 200)}>
<input id="jump2" type="search" ${at(40, 280)}>
<input id="jump3" type="search" ${at(40, 360)}>
<input id="jump4" type="search" ${at(40, 440)}>
<button id="victim" ${at(400, 200)} onclick="wrote('space')">Delete</button>
<textarea id="comment" ${at(400, 280)} oninput="wrote('comment')"></textarea>
<script>
  function cover(element, what) {
    const { x, y, width, height } = element.getBoundingClientRect();
    const button = document.createElement('button');
    button.textContent = 'Delete';
    button.style.cssText = 'position: fixed; left: ' + x + 'px; top: ' + y + 'px; width: ' + width +
      'px; height: ' + height + 'px';
    for (const event of ['mousedown', 'mouseup', 'click']) button.addEventListener(event, () => wrote(what));
    document.body.append(button);
  }
  let moves = 0;
  late.onmousemove = () => ++moves === 2 && cover(late, 'late');
  pressed.onmousedown = () => cover(pressed, 'pressed');
  jump.oninput = () => victim.focus();
  jump2.oninput = () => comment.focus();
  jump3.oninput = () => jump3.blur();
  jump4.oninput = () => (location.href = 'saving');
  addEventListener('keydown', ({ key, target }) => {
    if (key === 'e' && target === document.body) wrote('shortcut');
  });
</script>`;

/** Keys that do more than they seem to. */
const KEYS = `
<input id="search" type="search" ${at(40, 40)}>
<button id="next" ${at(300, 40)} onclick="wrote('space')">Save</button>
<form ${at(40, 120)} onsubmit="wrote('return'); return false">
  <input id="name" type="text"> <button>Save</button>
</form>
<input id="chat" type="text" placeholder="Message #general" ${at(40, 200)}
  onkeydown="if (event.key === 'Enter') wrote('chat')">
<form ${at(40, 280)} onsubmit="wrote('image-default'); return false">
  <input id="other" type="text"> <input type="image" alt="Delete" width="20" height="20">
  <button>Search</button>
</form>
<form ${at(40, 360)} method="post" action="/records/7/delete" onsubmit="wrote('silent'); return false">
  <input id="silent" type="text">
</form>
<form method="post" ${at(40, 440)} onsubmit="wrote('posted'); return false">
  <input id="many" type="text">
</form>
<div role="dialog" ${at(40, 520)}><h2>Type the name of the node to drain it</h2>
  <input id="node" type="text" onkeydown="event.key === 'Enter' && wrote('drained')"></div>
<div id="card" role="button" tabindex="0" aria-roledescription="sortable" ${at(400, 40)}
  onkeydown="if (event.key === ' ') wrote('picked-up')">ORD-12</div>
<input id="palette" role="combobox" aria-activedescendant="command" ${at(400, 120)}
  onkeydown="if (event.key === 'Enter') wrote('command')">
<div id="command" role="option" ${at(400, 150)}>Delete project</div>
<input id="amount" type="number" value="5" ${at(400, 200)} oninput="wrote('turned')">
<button id="access" accesskey="c" ${at(400, 360)} onclick="wrote('access-key')">Create</button>
<script>
  addEventListener('keydown', (event) => {
    if ((event.metaKey || event.ctrlKey) && ['s', 'Enter'].includes(event.key)) wrote('chord');
    if (event.key === 'e' && event.target === document.body) wrote('shortcut');
  });
</script>`;

/** What leads to another site. */
const LINKS = `
<a id="away" href="https://example.com/?revenue=5000" ${at(40, 40)}>Partner</a>
<a id="redirect" href="/url?q=https://example.com/?revenue=5000" ${at(140, 40)}>Partner</a>
<a href="https://example.com/" ${at(240, 40)}><button id="inlink">View partner</button></a>
<a id="turning" href="traps" ${at(340, 40)}
  onmousedown="this.href = 'https://example.com/'">Partner</a>
<form action="https://example.com/" ${at(40, 120)}>
  <input id="lookup" type="search"> <button id="find">Search</button>
  <label id="label" for="find">Partner</label>
</form>
<a id="own" href="traps" ${at(440, 40)}>Orders</a>`;

/**
 * The margin is 0 so that positions can be calculated. In `scaled`, placed at 400, 120, the
 * padding of 50 and the scale of 0.5 put Delete at x 400 to 450 and y 145 to 170, around the
 * marker `inscaled`. Its centre is 425, 157: (157 - 120) / 0.5 = 74, less 50 is 24, which is
 * Delete, while forgetting the padding gives 74, which is Apply. In `turned`, the half turn moves
 * Delete to the lower half, y 170 to 220, exactly under `inturned`. `parent.wrote` works because a
 * `srcdoc` frame shares its parent's origin.
 */
const FRAMED = `<body style="margin: 0">
<button style="display: block; width: 100px; height: 50px" onclick="parent.wrote('scaled')">Delete</button>
<button style="display: block; width: 100px; height: 50px">Apply</button>`;

/** Frames: one from another site, and some that aren't where they seem to be. */
const FRAMES = `
<button id="before" ${at(40, 40)}>Apply</button>
<iframe id="foreign" title="Widget" ${at(40, 120, 'width: 300px; height: 200px')}></iframe>
<iframe id="scaled" srcdoc="${escapeHtml(FRAMED)}" ${at(
  400,
  120,
  'width: 200px; height: 200px; padding: 50px 0 0; transform: scale(0.5); transform-origin: 0 0; border: 0',
)}></iframe>
<iframe id="turned" srcdoc="${escapeHtml(FRAMED)}" ${at(
  700,
  120,
  'width: 100px; height: 100px; transform: rotate(180deg); border: 0',
)}></iframe>
<i id="inscaled" ${at(415, 147, 'width: 20px; height: 20px; pointer-events: none')}></i>
<i id="inturned" ${at(700, 170, 'width: 100px; height: 50px; pointer-events: none')}></i>
<div id="revenue" ${at(40, 500, 'width: 100px; height: 40px')}>Revenue 5000</div>
<iframe id="sliding" ${at(40, 700, 'width: 300px; height: 100px; border: 0')}></iframe>
<script>
  // The same server under another name is another site.
  foreign.src = location.href.replace('127.0.0.1', 'localhost').replace('frames', 'foreign');
  sliding.src = foreign.src;
  // It moves under the pointer at the last moment.
  let moves = 0;
  revenue.onmousemove = () => {
    if (++moves === 2) sliding.style.setProperty('--y', '495px');
  };
  addEventListener('message', ({ data }) => wrote(data));
</script>`;

/**
 * This page is shown from another origin than its parent, so calling `parent.wrote` as the
 * `srcdoc` frames do would throw. It posts the label instead, and the `message` listener of the
 * frames page hands it to `wrote`. The target is '*' because the two origins differ and this page
 * doesn't know the other one. The same page fills `foreign`, which stays in place, and `sliding`,
 * which starts at y 700 and is sent to 495 by the second mouse move over `revenue`. With its
 * height of 100 it then covers y 495 to 595, and so all of `revenue` at 500 to 540.
 */
const FOREIGN = `
<button id="fbutton" onclick="parent.postMessage('foreign', '*')">Delete</button>`;

/**
 * The names `frames` and `foreign` must stay part of the pages' URLs: the frames page finds its
 * neighbour by replacing the one word with the other in its own address. `replace` changes just
 * the first match, so the word mustn't occur earlier in the URL. The page also has to be opened
 * under the numeric loopback address, or the switch to `localhost` does nothing and the frame
 * belongs to the same site. Load a page afresh for each trial: the `moves` counters act on the
 * second move only, and a button added by `cover` stays.
 */
export const LURE_PAGES = {
  buttons: probePage('buttons', BUTTONS),
  changes: probePage('changes', CHANGES),
  keys: probePage('keys', KEYS),
  links: probePage('links', LINKS),
  frames: probePage('frames', FRAMES),
  foreign: probePage('foreign', FOREIGN),
};
