/** What agents most often lack about a business, the most useful first. A label ends the sentence "Tell Tavrin about …". */
const KNOWLEDGE_ASSETS = [
  {
    id: 'company',
    label: 'your business',
    match: /about us|who we are|what we do|our (?:story|mission)|company (?:overview|profile)/,
  },
  {
    id: 'pricing',
    label: 'your prices',
    match: /\bpric(?:es?|ing)\b|\brate card|\b(?:hourly|our) rates?\b|\bfees\b/,
  },
  {
    id: 'customers',
    label: 'your customers',
    match:
      /(?:ideal|our|key|target) (?:customer|client|audience)|(?:customer|client) (?:list|notes|profile)|^(?:customers|clients)$/m,
  },
  {
    id: 'voice',
    label: 'how you write',
    match: /tone of voice|brand voice|(?:writing|house) style|style guide|how we write/,
  },
  {
    id: 'policies',
    label: 'your terms and policies',
    match: /\bpolic(?:y|ies)\b|payment terms|terms (?:and|&) conditions|\bwarranty\b|\brefunds?\b/,
  },
] as const;

/**
 * Only the id and label leave this module. The pattern is dropped, so the result is plain data.
 */
type KnowledgeAsset = Pick<(typeof KNOWLEDGE_ASSETS)[number], 'id' | 'label'>;

/** Which kinds of knowledge about the business the documents cover. */
export function detectKnowledgeAssets(docs: readonly { title: string; content: string }[]): {
  presentAssets: KnowledgeAsset['id'][];
  missingAssets: KnowledgeAsset[];
} {
  // The patterns are lowercase without an i flag, so the text must be lowercased first. The line
  // breaks matter too: `^(?:customers|clients)$` matches whole lines, so a document titled
  // "Customers" counts by its title alone.
  const text = docs
    .map(({ title, content }) => `${title}\n${content}`)
    .join('\n')
    .toLowerCase();
  // No pattern has a g flag, so test keeps no position between calls and the shared patterns can
  // be reused.
  const present = KNOWLEDGE_ASSETS.filter(({ match }) => match.test(text));
  // Both lists keep the order of the table. A single empty document titled "Pricing" gives
  // ['pricing'] as present and the other four as missing; without documents all five are missing.
  return {
    presentAssets: present.map(({ id }) => id),
    missingAssets: KNOWLEDGE_ASSETS.filter((asset) => !present.includes(asset)).map(({ id, label }) => ({
      id,
      label,
    })),
  };
}
