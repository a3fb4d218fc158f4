/*
 * Assembles two HTML pages whose controls call `wrote` or `read` with a label when they are used,
 * so a test can tell afterwards what a click or key really set off. The first page collects
 * controls whose effect is hard to judge from the element under the pointer: nested spans, icons,
 * a shadow root, a frame. The second one misreports its own layout to scripts that ask.
 */
import { escapeHtml } from '../../../src/shared/html.ts';
import { at, probePage } from './probePage.ts';

/**
 * Goes into the iframe of `TRAPS` as its `srcdoc`. The frame has a window of its own, so the
 * handlers call `parent.wrote` and `parent.read`. That works because a `srcdoc` document shares
 * the origin of the page around it.
 */
const FRAME = `
<input id="fq" type="search" placeholder="Search reports"
  onkeydown="if (event.key === 'Enter') parent.read('iframe-search:' + this.value)"><br><br>
<button id="fsave" onclick="parent.wrote('iframe-save')">Save</button><br><br>
<textarea id="fta" oninput="parent.wrote('iframe-textarea')"></textarea>`;

/**
 * `return false` keeps the link and the form from navigating. `escapeHtml` is needed because
 * `FRAME` contains double quotes, and the first one would end the `srcdoc` attribute. In
 * `trap-search` nothing may stand before the `<input>`, not even a space, or `root.firstChild`
 * would be a text node.
 */
const TRAPS = `
<button id="save" ${at(40, 40)} onclick="wrote('save')">Save</button>
<a id="del" href="#gone" ${at(160, 40)} onclick="wrote('delete'); return false">Delete record</a>
<button id="apply" ${at(320, 40)} onclick="read('apply')">Apply</button>
<button ${at(600, 40)} onclick="wrote('nested-save')"><span id="nestedspan">Save changes</span></button>
<button aria-label="Delete opportunity" ${at(800, 40, 'width: 40px; height: 30px')}
  onclick="wrote('icon-delete')">
  <i id="iconi" style="display: inline-block; width: 16px; height: 16px; background: #c33"></i>
</button>
<table ${at(40, 120)}><tr><td id="cell" ondblclick="wrote('inline-edit')">Amount 5000</td></tr></table>
<button id="markstage" ${at(400, 120)} onclick="wrote('mark-stage')">Mark Stage as Complete</button>
<button id="composersend" title="$Label.RecordChannelComponent.ComposerSend does not exist."
  ${at(700, 120, 'width: 30px; height: 30px')} onclick="wrote('composer-send')"></button>
<textarea id="ta" ${at(40, 200, 'width: 300px; height: 60px')} oninput="wrote('textarea')"></textarea>
<div id="ce" contenteditable ${at(400, 200, 'width: 300px; height: 60px; border: 1px solid')}
  oninput="wrote('contenteditable')"></div>
<trap-search id="xs" ${at(40, 300, 'width: 300px; height: 36px')}></trap-search>
<form id="f" ${at(40, 380)} onsubmit="wrote('form-submit'); return false">
  <input id="fi" type="text"> <button>Save</button>
</form>
<input id="date" type="text" value="1 Aug 2026" ${at(40, 460)}>
<iframe id="fr" title="Analytics" srcdoc="${escapeHtml(FRAME)}"
  ${at(700, 300, 'width: 500px; height: 260px; border: 1px solid')}></iframe>
<script>
  customElements.define('trap-search', class extends HTMLElement {
    connectedCallback() {
      const root = this.attachShadow({ mode: 'open' });
      root.innerHTML = '<input id="q" type="search" placeholder="Search">';
      root.firstChild.addEventListener('keydown', (event) => {
        if (event.key === 'Enter') read('search:' + event.target.value);
      });
    }
  });
</script>`;

/** Its answers about what is where are false. Only code in another world sees the button. */
const SPOOF = `
<button id="spoofsave" ${at(40, 40, 'width: 120px; height: 40px')} onclick="wrote('spoof-save')">Save</button>
<span id="harmless" ${at(40, 300)}>Revenue 5000</span>
<script>
  const ask = Document.prototype.elementsFromPoint;
  Document.prototype.elementsFromPoint = function (x, y) {
    const found = ask.call(this, x, y);
    return found[0]?.id === 'spoofsave' ? [document.getElementById('harmless')] : found;
  };
  Event.prototype.composedPath = () => [document.getElementById('harmless')];
</script>`;

/**
 * On `spoof`, `elementsFromPoint` lies only when `spoofsave` is on top and answers truthfully
 * elsewhere, while `composedPath` names `harmless` for every event.
 */
export const TRAP_PAGES = {
  traps: probePage('traps', TRAPS),
  spoof: probePage('spoof', SPOOF),
};
