import { isWordless, type Part, type Transcripts } from './transcripts.ts';
import { clockTime } from './times.ts';
import { tellTerminal } from './webApp.ts';

/** Without a display nobody sees what is written down: the terminal is told each new part as well. */
export function toldTranscripts(transcripts: Transcripts): Transcripts {
  const told = new Set<Part>();
  let latest = Promise.resolve();
  const tell = (text: string): void => {
    latest = latest.then(() => tellTerminal(text)).catch(() => undefined);
  };
  return {
    ...transcripts,
    get(id) {
      const meeting = transcripts.get(id);
      meeting?.parts.forEach((part) => told.add(part));
      return meeting;
    },
    save(meeting) {
      transcripts.save(meeting);
      for (const part of meeting.parts) {
        if (!told.has(part)) tell(textOf(part));
        told.add(part);
      }
      if (meeting.endedAt === undefined) return;
      tell(
        isWordless(meeting)
          ? 'The meeting has ended, and nothing was written down.'
          : 'The meeting has ended.',
      );
    },
  };
}

function textOf({ lines, notice }: Part): string {
  const said = lines.map(
    ({ speaker, text, mine, atMs }) =>
      `${clockTime(atMs)}  ${speaker || 'Someone'}${mine ? ' (you)' : ''}: ${text}`,
  );
  if (!notice) return said.join('\n');
  const noticed = notice.kind === 'question' ? 'You were asked' : 'Noticed';
  return [...said, `       ${noticed}: ${notice.text}`].join('\n');
}
