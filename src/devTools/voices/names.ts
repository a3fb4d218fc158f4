import type { CorpusFacts } from './corpusFacts.ts';

/** Returns the person whom a label stands for, or undefined if that is unclear. */
export type NameResolver = (label: string | undefined) => string | undefined;

/** Resolves names like the reference scorer, by the first known fragment anywhere in the label. */
export function createFragmentResolver({ nameFragments }: CorpusFacts): NameResolver {
  return (label = '') => {
    const letters = label.toLowerCase().replace(/[^a-z\- ]/g, '');
    return nameFragments.find(([fragment]) => letters.includes(fragment))?.[1];
  };
}

/** Resolves the short names in manual labels to full names. */
export function createGoldNames({ goldAliases }: CorpusFacts): (label: string) => string {
  const aliases = new Map(Object.entries(goldAliases));
  return (label) => aliases.get(label) ?? label;
}
