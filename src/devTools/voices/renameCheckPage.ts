/*
 * Builds an HTML page on which somebody listens to the renames that the labels can't judge.
 * `unjudgedRenames` picks the records and merges repeated runs of a span into one card.
 * `renderRenameCheck` then renders each card with its names, its text and an embedded audio clip.
 * What the clipped geometry says is kept in a closed spoiler, so that it doesn't sway the
 * listener.
 */
import type { PcmAudio } from '../../shared/encodeWav.ts';
import { escapeHtml } from '../../shared/html.ts';
import { cutChannel, monoWav } from './clips.ts';
import type { StoredRecord } from './geometryFile.ts';
import { audioPlayer, renderPage } from './page.ts';
import { spanKey } from './spans.ts';
import { clipToFarSpeech } from './speechClip.ts';

/**
 * The channel for both the speech measurement and the clips. The page's text also names channel 0,
 * so the two must change together.
 */
const FAR = 0;
/** Played before and after each line. */
const PAD_MS = 1000;

/** A line in which a known voice contradicts the name, and for which no label says who spoke. */
interface Card {
  readonly rec: StoredRecord;
  readonly reps: readonly number[];
}

/** Returns one card for each line, even if it was given to the model several times. */
export function unjudgedRenames(recs: readonly StoredRecord[]): Card[] {
  const cards = new Map<string, { rec: StoredRecord; reps: number[] }>();
  for (const rec of recs) {
    // Keeps the lines that `countChanges` would count as unverified: a known voice fired, but the
    // line isn't in the judged set.
    if (!rec.g.SHIPPED.fired || rec.g.SHIPPED.inD) continue;
    // The first record of a span supplies the names and the text on the card; later ones add only
    // their `rep`. Records for reps 0, 1 and 2 thus give one card with three reps.
    const card = cards.get(spanKey(rec));
    if (card) card.reps.push(rec.rep);
    else cards.set(spanKey(rec), { rec, reps: [rec.rep] });
  }
  return [...cards.values()].toSorted((one, other) => one.rec.a - other.rec.a);
}

/** Returns a page that includes the audio, so that everything can be deleted as a single file. */
export function renderRenameCheck(cards: readonly Card[], audio: PcmAudio): string {
  // Counts records rather than spans: cards with 3, 1 and 2 reps make 6 instances of 3 spans.
  const instances = cards.reduce((sum, { reps }) => sum + reps.length, 0);
  return renderPage({
    title: "RENAME's unverified half — ear check",
    style: `
  body { background: #16181d; color: #e4e6eb; }
  section { border-left: 4px solid #d9a441; padding: 0.5rem 1rem; margin: 1.5rem 0; }
  section.self { border-color: #6c7280; }
  .warning { border: 1px solid #d9534f; padding: 0.5rem 1rem; }
  small { color: #a5abb8; }`,
    body: `<p class="warning"><b>Local only.</b> This is real colleague audio (far-end channel 0). Don’t publish, upload or share it, and delete it when you are done.</p>
<p>Pre-registered criterion 4b of the naming-policy pre-registration (amendment 1): these are the ${cards.length} distinct spans (${instances} rep-instances across 3 temp-0 reps) where the voice prior fired, disagreed with the model, and human gold cannot adjudicate the span under the shipped [start_i, start_i+1) geometry. Under RENAME the prior’s name would be written onto the card, and nothing in the benchmark can say whether that is right. The criterion is met if these come back majority correct by ear.</p>
<p>The audio is the far-end channel over the utterance span, padded 1 s on either side. Listen, decide who is speaking, then open the spoiler.</p>
${cards.map((card, index) => renderCard(card, index, audio)).join('\n')}`,
  });
}

function renderCard({ rec, reps }: Card, index: number, audio: PcmAudio): string {
  const { a, b, k, spanMs, claim, isSelfLabelled, text, g } = rec;
  // Measures how much of the span is far-end speech. With 1000 ms of speech in a span of 4000 ms,
  // the header shows 25%, which tells the listener how little the voice match may rest on.
  const { ms } = clipToFarSpeech(audio, a, b, FAR);
  const seconds = (time: number) => (time / 1000).toFixed(1);
  const header = [
    `k=${k}`,
    `${seconds(a)}–${seconds(b)}s`,
    `span ${spanMs} ms · far-end speech ${ms} ms (${Math.round((100 * ms) / Math.max(1, spanMs))}%)`,
    `reps ${reps.toSorted((one, other) => one - other).join(',')}`,
    ...(isSelfLabelled ? ['isZarn / self-labelled — RENAME-self-guarded skips this one'] : []),
  ];
  // The index in `name` makes each card its own radio group. With a shared name, a choice on one
  // card would clear the choice on another.
  const choices = ['model right', 'prior right', "neither / can't tell"].map(
    (choice) => `<label><input type="radio" name="who-${index}"> ${escapeHtml(choice)}</label>`,
  );
  // The claim, the known person's name and the spoken text come from data and are escaped, so that
  // a "<" in them can't break the markup. The header holds only figures and fixed text.
  return `<section${isSelfLabelled ? ' class="self"' : ''}>
<small>${header.join(' · ')}</small>
<p>model says <b>${escapeHtml(claim)}</b> → prior says <b>${escapeHtml(g.SHIPPED.priorName)}</b> <small>cos ${g.SHIPPED.priorCos?.toFixed(3)}</small></p>
<p>${escapeHtml(text) || '(no text)'}</p>
${audioPlayer(wavUri(audio, a - PAD_MS, b + PAD_MS))}
<p>Who is it? ${choices.join(' ')}</p>
<details><summary>what the SPEECH-CLIPPED geometry says (open only after deciding)</summary>${clippedFinding(rec)}</details>
</section>`;
}

function clippedFinding({ g: { CLIPPED } }: StoredRecord): string {
  // Must come before the check of `fired`: if the clipped labels can judge the line, their finding
  // is shown whether or not the voice fired. Only the remaining lines are split into those where
  // it fired and those where it stayed silent.
  if (CLIPPED.inD) {
    return `the SPEECH-CLIPPED scorer CAN adjudicate this span: gold says the model was <b>${CLIPPED.outcome.BASELINE}</b>, and the rename is <b>${CLIPPED.outcome.RENAME}</b>.`;
  }
  return CLIPPED.fired
    ? 'the SPEECH-CLIPPED scorer still cannot adjudicate this span — gold covers too little of the far-end speech in it.'
    : 'under the SPEECH-CLIPPED geometry the prior goes SILENT here (too little far-end speech to embed, or the cosine falls below the gate), so RENAME would make no change at all.';
}

function wavUri(audio: PcmAudio, startMs: number, endMs: number): string {
  // `cutChannel` takes seconds, but spans are in milliseconds. With the padding, a span from 5000
  // to 8000 ms is requested as 4 to 9 s. Base64 makes each clip about a third larger within the
  // page.
  const samples = cutChannel(audio, FAR, startMs / 1000, endMs / 1000);
  return `data:audio/wav;base64,${monoWav(samples, audio.sampleRate).toString('base64')}`;
}
