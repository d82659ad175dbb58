/*
 * Renders the block that tells an agent which company facts the owner has established. Coverage
 * supplies the categories and the counts, and each category is then read again and filtered down
 * to confirmed entities. Categories without such facts vanish, and without a single one the whole
 * block does too. A closing rule tells the agent how to treat everything else it finds.
 */
import { computeContextCoverage, listStateByCategory } from '#main/knowledge/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('run-briefing');

const MAX_FACTS_PER_CATEGORY = 12;

const WHERE_TO_REVIEW =
  'Suggestions are not on any Settings page: in the RFP room the owner reviews them on a company facts card (`propose_company_facts`).';
const RULE =
  'Rule: treat ONLY the facts above as established company state. Anything else that you retrieve from workspace knowledge is unconfirmed evidence: label it as such, and never present it as an established company fact. Only the owner makes a fact official: in the RFP room, post a company facts card (`propose_company_facts`), which reads the project knowledge for facts that the owner confirms there; anywhere, the owner can add one under Settings → Memory ▸ Facts.';

/** What the owner has established about the company. Null when that is nothing, and on any failure. */
export function renderCompanyStateBriefing(workspaceId: string): string | null {
  try {
    const { items, knownCount, total, criticalGaps } = computeContextCoverage(workspaceId);
    const categories = items.flatMap(({ key, label }) => categoryLine(workspaceId, key, label) ?? []);
    // Suggestions alone do not bring the block about: with no confirmed fact, their count is
    // dropped as well.
    if (categories.length === 0) return null;
    const gaps = criticalGaps.length > 0 ? ` · critical gaps: ${criticalGaps.join(', ')}` : '';
    const suggested = items.reduce((sum, { suggestedCount }) => sum + suggestedCount, 0);
    return [
      '# Company State (confirmed)',
      `Known categories: ${knownCount}/${total}${gaps}`,
      ...categories,
      ...(suggested > 0 ? [`Suggestions awaiting review: ${suggested}. ${WHERE_TO_REVIEW}`] : []),
      RULE,
    ].join('\n');
  } catch (err) {
    // The caller joins whatever parts it gets, so a failure here costs the run this block and not
    // its start.
    log.warn({ err, workspaceId }, 'company-state briefing render failed (non-fatal)');
    return null;
  }
}

function categoryLine(workspaceId: string, key: string, label: string): string | undefined {
  const facts = listStateByCategory(workspaceId, key)
    // An entity stays active when a model finds it again on a web page, and nobody has confirmed it by that.
    .state.filter(
      ({ status, authority, tier }) =>
        status === 'active' && (authority !== 'observed' || tier === 'affirmed'),
    )
    .map(({ name, authority, tier }) => `${name.replaceAll(/\s+/g, ' ')} (${authority ?? tier})`);
  if (facts.length === 0) return undefined;
  // With 14 facts this is 2 and the line ends in `(+2 more)`; with 12 or fewer it is zero or
  // negative and nothing is added.
  const more = facts.length - MAX_FACTS_PER_CATEGORY;
  return `- ${label}: ${facts.slice(0, MAX_FACTS_PER_CATEGORY).join('; ')}${more > 0 ? ` (+${more} more)` : ''}`;
}
