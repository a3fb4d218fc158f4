/** The story that the test world's team refines. It contradicts its sibling. */
export const TICKET = { key: 'WEB-41', siblingKey: 'WEB-42', projectName: 'Storefront' } as const;

/** What the ticket says about tapping the rating, before and after its edit. */
export const AC_BEFORE = 'Ratings are display only and are not tappable';
export const AC_AFTER =
  'Tapping the rating opens the full reviews drawer (see the reviews drawer story)';

export function ticketDescription(tapLine: string): string {
  return [
    'When a shopper clicks Quick view on a product tile, a panel opens over the listing. It shows the product’s main image, name, price (the sale price too) and star rating.',
    '',
    'Acceptance criteria:',
    '- The panel matches the product page for image, name and price',
    '- Ratings show as stars and the review count, such as "4.7 (14)"',
    `- ${tapLine}`,
    '- A "View full details" link opens the product page',
    '- Products with no reviews show no rating at all',
  ].join('\n');
}

interface Node {
  readonly type: string;
  readonly text?: string;
  readonly content?: readonly Node[];
}

/** Converts text to the tracker's document format: paragraphs, and lists below their first line. */
export function toDocument(text: string) {
  const content = text.split('\n\n').flatMap((part): Node[] => {
    const [first = '', ...items] = part.split('\n');
    if (items.length === 0 || !items.every((item) => item.startsWith('- '))) {
      return [paragraph(part)];
    }
    const listed = items.map((item) => ({ type: 'listItem', content: [paragraph(item.slice(2))] }));
    return [paragraph(first), { type: 'bulletList', content: listed }];
  });
  return { type: 'doc', version: 1, content };
}

const paragraph = (text: string): Node => ({
  type: 'paragraph',
  content: [{ type: 'text', text }],
});
