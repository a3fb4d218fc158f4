/*
 * Checks which names become domain terms, in what order, and where the list is cut.
 */
import { expect, test } from 'vitest';

import { domainTermsFromDiscovery, mergeDomainTerms } from './domainTerms.ts';

test('the glossary comes first and keeps its spelling', () => {
  const discovered = domainTermsFromDiscovery({
    repos: [{ name: 'PAYMENTS-API' }, { name: ' ' }],
    jiraProjects: [{ name: 'Core', key: 'CORE' }],
    confluenceSpaces: [{ name: 'Handbook', key: 'HB' }],
  });
  expect(discovered).toEqual(['PAYMENTS-API', 'Core', 'Handbook', 'HB']);
  // X is a single character and 2024 a bare number, so both are dropped, while S3 is neither. The
  // discovered PAYMENTS-API repeats a glossary term, apart from case and spaces.
  expect(mergeDomainTerms([' payments-api ', 'X', '2024', 'S3'], discovered)).toEqual([
    'payments-api',
    'S3',
    'Core',
    'Handbook',
    'HB',
  ]);
  expect(domainTermsFromDiscovery(undefined)).toEqual([]);
});

test('a glossary of forty terms leaves no room for others', () => {
  const glossary = Array.from({ length: 40 }, (_, index) => `Term ${index}`);
  expect(mergeDomainTerms([...glossary, 'One more'], ['Repository'])).toEqual(glossary);
});
