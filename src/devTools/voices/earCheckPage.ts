import { escapeHtml } from '../../shared/html.ts';
import { audioPlayer, renderPage } from './page.ts';

/** The listener's answer, compared with a name. */
type Answer = 'same' | 'other' | 'unsure' | 'none';

export interface EarCheckClip {
  readonly file: string;
  readonly caption: string;
  /** The name with which the answer is compared. */
  readonly name: string;
  /** What the page says about the clip after each answer. */
  readonly replies: Readonly<Record<Answer, string>>;
}

interface EarCheck {
  readonly title: string;
  /** Defaults to the title. */
  readonly heading?: string;
  /** The instructions, one paragraph each. */
  readonly lede: readonly string[];
  readonly button: string;
  readonly clips: readonly EarCheckClip[];
  /** The names that can be chosen for each clip. */
  readonly names: readonly string[];
  /** The answer that speaks in the program's favour. */
  readonly good: 'same' | 'other';
  /**
   * These strings may contain {same}, {other}, {named}, {unsure} and {none}, which stand for the number
   * of clips with that answer.
   */
  readonly score: {
    readonly named: string;
    /** Only shown if there are any. */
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

/**
 * Returns a page on which the listener says who is speaking before it reveals what the program thought.
 */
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
