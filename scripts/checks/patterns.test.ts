import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';
import { parseAst } from 'vitest/node';

import { projectFiles, ROOT } from './projectFiles.ts';

/**
 * Some patterns start again at each character and read on to the end. A page or an answer could then stop
 * the whole program, a meeting included.
 */
test('no pattern takes more than twice the time for a text of twice the length', () => {
  const files = projectFiles('src/*.ts').filter((file) => !/\.test\.ts$|\/test[A-Z]/.test(file));
  // The others look at a few characters at a time.
  const found = files.flatMap(patternsIn).filter(({ pattern }) => /[*+]|,\}/.test(pattern.source));
  expect(found.length).toBeGreaterThan(200);
  const slow = found.flatMap(({ file, pattern }) => {
    const textOf = textsFor(pattern).find((each) => isQuadratic(pattern, each));
    return textOf ? [`${file}: ${pattern} on ${JSON.stringify(textOf(20))}`] : [];
  });
  expect(slow).toEqual([]);
});

function patternsIn(file: string): { file: string; pattern: RegExp }[] {
  const found: RegExp[] = [];
  const code = readFileSync(join(ROOT, file), 'utf8');
  JSON.stringify(parseAst(code, { lang: 'ts' }), (key, value: unknown) => {
    if (key !== 'regex') return value;
    const { pattern, flags } = value as { pattern: string; flags: string };
    found.push(new RegExp(pattern, flags));
    return undefined;
  });
  return found.map((pattern) => ({ file, pattern }));
}

const MAX_PARTS = 16;

/** Returns functions that make texts of any length from parts of the pattern itself. */
function textsFor({ source }: RegExp): ((length: number) => string)[] {
  const own = source.match(/[A-Za-z]{2,}|[^\w\s\\]/g) ?? [];
  const all = new Set([' ', '\n', '.', '-', '"', '\\', 'a', 'A', '0', ...own]);
  const parts = [...all].slice(0, MAX_PARTS);
  const pairs = parts.flatMap((first) => parts.map((second) => [first, second] as const));
  return pairs.flatMap(([first, second]) => [
    (length) => repeated(first + second, length),
    (length) => repeated(`${first + second} `, length),
    (length) => first + repeated(second, length),
  ]);
}

const repeated = (text: string, length: number) => `${text.repeat(length / text.length)}\n\0`;

function isQuadratic(pattern: RegExp, textOf: (length: number) => string): boolean {
  const timeFor = (length: number): number => {
    const text = textOf(length);
    const start = process.cpuUsage();
    text.replace(pattern, '');
    const { user, system } = process.cpuUsage(start);
    return user + system;
  };
  // Other threads can only add to the time.
  const fastest = (length: number) => Math.min(...Array.from({ length: 5 }, () => timeFor(length)));
  if (timeFor(2_000) <= 200) return false;
  const short = fastest(4_000);
  return short > 200 && fastest(16_000) > 9 * short;
}
