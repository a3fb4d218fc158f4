/** One file of a diff. */
export interface FileDiff {
  /** The path, as git names it. */
  readonly file: string;
  /** The numbers of lines. Both are 0 for a file that isn't text. */
  readonly added: number;
  readonly deleted: number;
  /** Begins with the first hunk's header. Empty for a change without lines. */
  readonly lines: readonly string[];
  /** How many lines were cut off at the end. */
  readonly moreLines: number;
}

/** The options that make git write what `createDiffReader` reads. */
export const DIFF_FORMAT = ['--raw', '-p', '-U2', '-z', '--no-renames', '--no-color'];

/** A bundle can be a single line of several megabytes. */
const MAX_LINE_BYTES = 1_000;
/** No system opens a longer path. */
const MAX_NAME_BYTES = 10_000;

/**
 * How much more may be kept in memory. A few kilobytes of git's folders can stand for any number of
 * files.
 */
export interface DiffRoom {
  bytes: number;
}

/** What the record of a file takes up besides its name and lines. */
const FILE_BYTES = 500;
const [NUL, LINE_FEED, AT_SIGN, PLUS, MINUS] = Buffer.from('\0\n@+-');
const PATCH_HEAD = Buffer.from('diff --git ');

const newPatch = (head: string) => ({
  head,
  added: 0,
  deleted: 0,
  lines: [] as string[],
  moreLines: 0,
  isInHunks: false,
});

/**
 * Reads a diff of any size as it arrives: first the exact names of all files, then their patches in the
 * same order. Most of a large diff is only counted. Once there is no room, the
 * other files are left out.
 */
export function createDiffReader(
  maxLines: number,
  room: DiffRoom,
  onFile: (diff: FileDiff) => void,
) {
  const names: string[] = [];
  let finishedFiles = 0;
  let isName = false;
  let isInPatches = false;
  let patch = newPatch('');

  const finishFile = (): void => {
    const { head, isInHunks: _, ...diff } = patch;
    const file = head ? names[finishedFiles++] : undefined;
    if (file !== undefined) onFile({ file, ...diff });
  };

  /** Before each name, git writes what kind of change it is. */
  function takeName(bytes: Buffer): void {
    if (bytes.length === 0) isInPatches = true;
    else if (!isName) isName = true;
    else {
      isName = false;
      if (room.bytes <= 0) return;
      names.push(bytes.toString());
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
        patch = newPatch(head);
      }
      return;
    }
    patch.isInHunks ||= bytes[0] === AT_SIGN;
    if (!patch.isInHunks) return;
    if (bytes[0] === PLUS) patch.added += 1;
    if (bytes[0] === MINUS) patch.deleted += 1;
    if (patch.lines.length < maxLines && room.bytes > 0) {
      patch.lines.push(`${bytes.toString()}${isCut ? '…' : ''}`);
      room.bytes -= bytes.length;
    } else patch.moreLines += 1;
  }

  let parts: Buffer[] = [];
  let length = 0;
  const keep = (bytes: Buffer): void => {
    const rest = (isInPatches ? MAX_LINE_BYTES : MAX_NAME_BYTES) - length;
    if (rest > 0) parts.push(bytes.subarray(0, rest));
    length += bytes.length;
  };
  const endRecord = (): void => {
    const [first] = parts;
    const bytes = parts.length === 1 && first ? first : Buffer.concat(parts);
    if (isInPatches) takeLine(bytes, length > MAX_LINE_BYTES);
    else takeName(bytes);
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
