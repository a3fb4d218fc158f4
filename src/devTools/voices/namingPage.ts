/*
 * Builds a page on which a listener types a name for each queued voice. The list items and the
 * keys handed to the script are made from the same queue in the same order, and that position is
 * the only link between an input and its voice. The script keeps the names in one object, which it
 * loads from localStorage, saves on each keystroke and offers as names.json.
 */
import { escapeHtml } from '../../shared/html.ts';
import { shortId } from './corpusFacts.ts';
import { audioPlayer, renderPage } from './page.ts';

/** A voice from a meeting that still needs a name. */
export interface QueuedVoice {
  readonly meeting: string;
  readonly cluster: number;
  readonly seconds: number;
  readonly turns: number;
  readonly clip: string;
  readonly guess: string | null;
  readonly guessCos: number | null;
}

/**
 * Returns the key under which a voice's name is saved. It stays valid as long as the recordings and the
 * speaker model don't change.
 */
export function voiceKey(meeting: string, cluster: number): string {
  // Names already saved in a browser are found by this exact text, such as
  // "mtg-20260803-090000-0a01#1", so another format would orphan them.
  return `${meeting}#${cluster}`;
}

/**
 * The storage key is the same for each naming page, so the object may also hold voices that aren't
 * in this queue. They count towards the distinct people and are downloaded too, but "named" counts
 * only this page's keys. Unreadable storage leaves the object empty, and a failed save keeps the
 * names in memory, so the download still works.
 */
const SCRIPT = `
const STORE = 'kelvo-voice-names';
let names = {};
try {
  const saved = JSON.parse(localStorage.getItem(STORE));
  if (saved && typeof saved === 'object' && !Array.isArray(saved)) names = saved;
} catch {}
const fields = [...document.querySelectorAll('input')];

function refresh() {
  const people = [...new Set(Object.values(names))].sort();
  document.querySelector('datalist').replaceChildren(
    ...people.map((name) => Object.assign(document.createElement('option'), { value: name })),
  );
  const named = page.filter((key) => key in names).length;
  document.querySelector('#count').textContent =
    named + ' of ' + page.length + ' named · ' + people.length + ' distinct people';
}

fields.forEach((field, index) => {
  const key = page[index];
  field.value = names[key] ?? '';
  field.addEventListener('input', () => {
    const name = field.value.trim();
    if (name) names[key] = name;
    else delete names[key];
    try {
      localStorage.setItem(STORE, JSON.stringify(names));
    } catch {}
    refresh();
  });
});
document.querySelector('button').addEventListener('click', () => {
  const file = new Blob([JSON.stringify(names, null, 2)], { type: 'application/json' });
  const link = Object.assign(document.createElement('a'), {
    href: URL.createObjectURL(file),
    download: 'names.json',
  });
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
});
refresh();`;

/**
 * Returns a page that asks a listener for the names. Everything that is typed stays in the browser
 * until it is downloaded.
 */
export function renderNamingPage(queue: readonly QueuedVoice[]): string {
  const items = queue.map(({ meeting, seconds, turns, clip }, index) => {
    // Takes the eight characters after the prefix: "mtg-20260803-090000-0a01" gives "20260803".
    const date = meeting.slice('mtg-'.length, 'mtg-'.length + 8);
    const caption = `${index + 1} / ${queue.length} · meeting ${date} …${shortId(meeting)} · ${seconds}s across ${turns} turns`;
    return `<li>${audioPlayer(clip)}
<small>${escapeHtml(caption)}</small><br>
<input list="people" aria-label="Who is this?" placeholder="who is this? (blank = don’t know)"></li>`;
  });
  // The script takes the first button and the first datalist it finds, and counts all inputs from
  // the top. Another input before or between the voices would shift names to the wrong keys.
  return renderPage({
    title: 'Name the voices',
    style: `
  body { padding-bottom: 4rem; }
  input { font: inherit; width: 100%; box-sizing: border-box; }
  footer { position: fixed; inset: auto 0 0; padding: 0.75rem; background: #eee; text-align: center; }`,
    body: `<p>These are voices, grouped out of meetings that have no labels. Type who you hear: a first name is fine, written as you usually would. Leave it blank when you can’t tell: a blank is honest, and a wrong name here becomes a wrong name in every future meeting.</p>
<p>Answers are saved in this browser as you type. When you are done, press “Download names.json” and put the file next to this page.</p>
<datalist id="people"></datalist>
<ol>
${items.join('\n')}
</ol>
<footer><button>Download names.json</button> <span id="count"></span></footer>`,
    data: queue.map(({ meeting, cluster }) => voiceKey(meeting, cluster)),
    script: SCRIPT,
  });
}
