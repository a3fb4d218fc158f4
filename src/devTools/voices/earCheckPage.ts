import { escapeHtml } from '../../shared/html.ts';
import { audioPlayer, renderPage } from './page.ts';

/** The listener's answer, beside the name that it is compared with. */
type Answer = 'same' | 'other' | 'unsure' | 'none';

export interface EarCheckClip {
  readonly file: string;
  readonly caption: string;
  /** The name that the answer is compared with. */
  readonly name: string;
  /** What is told of the clip after each answer. */
  readonly replies: Readonly<Record<Answer, string>>;
}

export interface EarCheck {
  readonly title: string;
  /** The title unless said otherwise. */
  readonly heading?: string;
  /** Paragraphs that say what to do. */
  readonly lede: readonly string[];
  readonly button: string;
  readonly clips: readonly EarCheckClip[];
  /** On offer for each clip. */
  readonly names: readonly string[];
  /** The answer that speaks for the program. */
  readonly good: 'same' | 'other';
  /** May hold {same}, {other}, {named}, {unsure} and {none}, how many clips got the answer. */
  readonly score: {
    readonly named: string;
    /** Only told when there are any. */
    readonly unsure: string;
    readonly none: string;
    readonly end: string;
  };
}

const SCRIPT = `
document.querySelector('button').addEventListener('click', () => {
  const counts = { same: 0, other: 0, unsure: 0, none: 0 };
  document.querySelectorAll('li').forEach((item, index) => {
    const { name, replies } = page.clips[index];
    const pick = item.querySelector('select').value;
    const answer = pick === '' ? 'none' : pick === '?' ? 'unsure' : pick === name ? 'same' : 'other';
    counts[answer] += 1;
    const reply = item.querySelector('output');
    reply.textContent = replies[answer];
    reply.className = answer === 'none' || answer === 'unsure' ? 'unknown' : answer === page.good ? 'good' : 'bad';
  });
  const { named, unsure, none, end } = page.score;
  const text = named + (counts.unsure ? unsure : '') + (counts.none ? none : '') + end;
  const values = { ...counts, named: counts.same + counts.other };
  document.querySelector('#score').textContent = text.replace(/{(\\w+)}/g, (_, key) => values[key]);
});`;

/** The listener says who speaks before the page tells what the program made of it. */
export function renderEarCheck(check: EarCheck): string {
  const { title, heading = title, lede, button, clips, names, good, score } = check;
  const options = names.map((name) => `<option>${escapeHtml(name)}</option>`).join('');
  const items = clips.map(
    ({ file, caption }) => `<li>${audioPlayer(file)}
<small>${escapeHtml(caption)}</small><br>
<label>Who is this? <select><option value="">— pick —</option><option value="?">Don’t know</option>${options}</select></label>
<output></output></li>`,
  );
  return renderPage({
    title,
    heading,
    style: '\n  #score { white-space: pre-line; }',
    body: `${lede.map((text) => `<p>${escapeHtml(text)}</p>`).join('\n')}
<ol>
${items.join('\n')}
</ol>
<button>${escapeHtml(button)}</button>
<p id="score"></p>`,
    data: { clips: clips.map(({ name, replies }) => ({ name, replies })), good, score },
    script: SCRIPT,
  });
}
