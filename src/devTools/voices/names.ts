import type { CorpusFacts } from './corpusFacts.ts';

/** Tells whom a label means; none when it can't. */
export type NameResolver = (label: string | undefined) => string | undefined;

/** The reference scorer's: the first known fragment anywhere in the label. */
export function createFragmentResolver({ nameFragments }: CorpusFacts): NameResolver {
  return (label = '') => {
    const letters = label.toLowerCase().replace(/[^a-z\- ]/g, '');
    return nameFragments.find(([fragment]) => letters.includes(fragment))?.[1];
  };
}

/** The whole name behind a label of the person who wrote down the speakers. */
export function createGoldNames({ goldAliases }: CorpusFacts): (label: string) => string {
  const aliases = new Map(Object.entries(goldAliases));
  return (label) => aliases.get(label) ?? label;
}
