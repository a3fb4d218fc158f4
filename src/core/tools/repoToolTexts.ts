/*
 * Turns what the repository services return into the text that a model reads. Search results are
 * laid out in full and then cut by capText, while a file is cut between lines where possible, so
 * that the line numbers shown stay attached to whole lines. Where something is left out, a notice
 * in brackets says how to ask for the rest.
 */
import type { RepoFileContent } from '../../data/localRepoServer/services/fileService.ts';
import type { GlobResult, GrepResult } from '../../data/localRepoServer/services/searchService.ts';
import { cutText } from '../../shared/text.ts';

/** How much of a repository a single result may show a model: about 3,000 tokens. */
export const MAX_TOOL_RESULT_CHARS = 12_000;

/**
 * The notice is added after cutting, so a cut result is longer than the limit by the length of the
 * notice and a line break.
 */
export function capText(text: string): string {
  if (text.length <= MAX_TOOL_RESULT_CHARS) return text;
  const notice = `[RESULT TRUNCATED at ${MAX_TOOL_RESULT_CHARS} chars — narrow the query (more specific pattern/path, smaller limit) and retry]`;
  return `${cutText(text, MAX_TOOL_RESULT_CHARS)}\n${notice}`;
}

/** Returns one page of a search's lines, and says where the next one starts. */
export function grepText(
  { lines, mode }: GrepResult,
  { offset, limit }: { readonly offset: number; readonly limit: number },
): { readonly text: string; readonly shown: number } {
  // With 60 lines, an offset of 50 and a limit of 50, the page has 10 lines, shownEnd is 60 and
  // nothing is left. An offset of 70 gives an empty page and makes `more` -10, which is why it is
  // tested with "> 0".
  const page = lines.slice(offset, offset + limit);
  const shownEnd = offset + page.length;
  const more = lines.length - shownEnd;
  const total = `${lines.length}${more > 0 ? '+' : ''}`;
  // A result without a mode is headed as matching lines.
  const heading = {
    files_with_matches: `Files with matches (${total}):`,
    count: `Match counts per file (${total} file(s)):`,
    content: `Matching lines (${page.length} shown${more > 0 ? ', more available' : ''}):`,
  }[mode ?? 'content'];
  const next = `[${more} more — call grep again with offset=${shownEnd} (or a narrower pattern/glob/path)]`;
  const text = [`${heading}\n${page.join('\n')}`, ...(more > 0 ? [next] : [])].join('\n');
  return { text: capText(text), shown: page.length };
}

export function globText(pattern: string, { files, totalFiles, truncated }: GlobResult): string {
  // Paths need the repository's name only if the files found come from more than one.
  const isOneRepo = new Set(files.map(({ repoName }) => repoName)).size === 1;
  const count = truncated ? `${files.length} of ${totalFiles}+` : `${files.length}`;
  return capText(
    [
      `Files matching ${pattern} (${count}, newest first):`,
      ...files.map(({ repoName, path }) => (isOneRepo ? path : `${repoName}: ${path}`)),
      ...(truncated
        ? ['[More matches than shown — narrow the pattern/path or raise maxResults.]']
        : []),
    ].join('\n'),
  );
}

/** Returns the lines with their numbers in the file, as many as fit. */
export function fileText(file: RepoFileContent): string {
  const { path, startLine, endLine, totalLines, language } = file;
  const head = `${path} (lines ${startLine}-${endLine} of ${totalLines}, ${language}):`;
  const { body, isCut } = formatCatN(file.content, startLine);
  const notice = `[Output truncated at ${MAX_TOOL_RESULT_CHARS} chars (file has ${totalLines} lines). Read a specific slice with offset/limit.]`;
  return [head, body, ...(isCut ? [notice] : [])].join('\n');
}

/**
 * Keeps as many whole numbered lines as fit. Numbers start at startLine, so a slice shows the
 * positions in the file and not in the slice.
 */
function formatCatN(content: string, startLine: number): { body: string; isCut: boolean } {
  const lines = content
    .split('\n')
    .map((line, index) => `${String(startLine + index).padStart(6)}\t${line}`);
  // Starts at -1 because joining needs one line break fewer than there are lines: two lines of 10
  // characters count as -1 + 11 + 11 = 21.
  let length = -1;
  const fitting = lines.findIndex((line) => {
    length += 1 + line.length;
    return length > MAX_TOOL_RESULT_CHARS;
  });
  if (fitting === -1) return { body: lines.join('\n'), isCut: false };
  const whole = lines.slice(0, fitting).join('\n');
  // Nothing whole is left only if the very first line is too long, as in a minified file. That
  // line is then cut, and its number and tab count towards the limit.
  return { body: whole || cutText(lines[0] ?? '', MAX_TOOL_RESULT_CHARS), isCut: true };
}
