/** One file of a diff. */
export interface FileDiff {
  /** The path, as git names it. */
  readonly file: string;
  /** The number of lines, as git counts them: "-" for a file that isn't text. */
  readonly added: string;
  readonly deleted: string;
  /** Begins with the first hunk's header. Empty for a change without lines. */
  readonly lines: readonly string[];
  /** How many lines were cut off at the end. */
  readonly moreLines: number;
}

/** The options that make git write what `createDiffReader` reads. */
export const DIFF_FORMAT = ['--numstat', '-p', '-U2', '-z', '--no-renames', '--no-color'];

/** A bundle can be a single line of several megabytes. */
const MAX_LINE_BYTES = 1_000;
/** No system opens a longer path. */
const MAX_COUNT_BYTES = 10_000;

/**
 * How much more may be kept in memory. A few kilobytes of git's folders can stand for any number of
 * files.
 */
export interface DiffRoom {
  bytes: number;
}

/** What the record of a file takes up besides its name and lines. */
const FILE_BYTES = 500;
const [NUL, LINE_FEED, AT_SIGN] = Buffer.from('\0\n@');
const PATCH_HEAD = Buffer.from('diff --git ');

/**
 * Reads a diff of any size as it arrives: first the counts of all files, with their exact names, then
 * their patches in the same order. Most of a large diff is only counted. Once there is no room, the
 * other files are left out.
 */
export function createDiffReader(
  maxLines: number,
  room: DiffRoom,
  onFile: (diff: FileDiff) => void,
) {
  const counts: Pick<FileDiff, 'file' | 'added' | 'deleted'>[] = [];
  let finishedFiles = 0;
  let isInPatches = false;
  let patch = { head: '', lines: [] as string[], moreLines: 0, isInHunks: false };

  const finishFile = (): void => {
    const count = patch.head ? counts[finishedFiles++] : undefined;
    if (count) onFile({ ...count, lines: patch.lines, moreLines: patch.moreLines });
  };

  function takeCount(bytes: Buffer): void {
    const [, added, deleted, file] = /^(\S+)\t(\S+)\t([^]+)$/.exec(bytes.toString()) ?? [];
    if (!added || !deleted || !file) isInPatches = true;
    else if (room.bytes > 0) {
      counts.push({ file, added, deleted });
      room.bytes -= bytes.length + FILE_BYTES;
    }
  }

  function takeLine(bytes: Buffer, isCut: boolean): void {
    if (bytes.subarray(0, PATCH_HEAD.length).equals(PATCH_HEAD)) {
      const head = bytes.toString();
      // A file that turns into a link has two patches.
      if (head === patch.head) patch.isInHunks = false;
      else {
        finishFile();
        patch = { head, lines: [], moreLines: 0, isInHunks: false };
      }
      return;
    }
    patch.isInHunks ||= bytes[0] === AT_SIGN;
    if (!patch.isInHunks) return;
    if (patch.lines.length < maxLines && room.bytes > 0) {
      patch.lines.push(`${bytes.toString()}${isCut ? '…' : ''}`);
      room.bytes -= bytes.length;
    } else patch.moreLines += 1;
  }

  let parts: Buffer[] = [];
  let length = 0;
  const keep = (bytes: Buffer): void => {
    const rest = (isInPatches ? MAX_LINE_BYTES : MAX_COUNT_BYTES) - length;
    if (rest > 0) parts.push(bytes.subarray(0, rest));
    length += bytes.length;
  };
  const endRecord = (): void => {
    const [first] = parts;
    const bytes = parts.length === 1 && first ? first : Buffer.concat(parts);
    if (isInPatches) takeLine(bytes, length > MAX_LINE_BYTES);
    else takeCount(bytes);
    parts = [];
    length = 0;
  };

  return {
    take(bytes: Buffer): void {
      let start = 0;
      for (;;) {
        const end = bytes.indexOf((isInPatches ? LINE_FEED : NUL) ?? 0, start);
        if (end < 0) break;
        keep(bytes.subarray(start, end));
        endRecord();
        start = end + 1;
      }
      if (start < bytes.length) keep(bytes.subarray(start));
    },
    finish(): void {
      if (length > 0) endRecord();
      finishFile();
    },
  };
}
