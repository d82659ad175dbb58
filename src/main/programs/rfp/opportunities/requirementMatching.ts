/** Which of the company's facts a requirement mentions, and whether they are sure enough to meet it. */
import { and, eq, inArray, isNotNull, sql } from 'drizzle-orm';
import { getDb, knowledgeClaims as claims, knowledgeEntities as entities } from '#main/db/index.ts';
import {
  AUTHORITY_RANK,
  authorityBarFor,
  satisfiesAuthority,
  type ContextAuthority,
} from '#shared/knowledge/index.ts';
import { normalizeMatchText, type Hop } from './groundedFit.ts';

/**
 * Counted in characters after normalizing. Shorter phrases are left out of the tree, as they would
 * turn up in requirements by chance.
 */
const MIN_MATCH_LENGTH = 3;

/** No customer and no bid preference: that a notice names the buyer whom the company serves meets nothing. */
const MATCHED_TYPES = ['product', 'capability', 'certification', 'project', 'person'] as const;

/**
 * One way in which a fact is mentioned. The same entity can appear several times in a result, once
 * by its name and again by its claims, so persist removes the repeated ids.
 */
interface Match {
  entityId: string;
  entityName: string;
  claimId?: string;
  via: 'entity_name' | 'claim_value';
  authority: ContextAuthority;
}

/**
 * Gives the matches in the order in which the facts were loaded, names before claim values; an
 * empty list means that nothing was mentioned.
 */
export type FactMatcher = (requirement: string) => Match[];

interface WordNode {
  next: Map<string, WordNode>;
  /** The places of the matches whose phrase ends here. */
  ending: number[];
}

/** The facts as they stand now, as a tree of words: a requirement costs its own length, however many there are. */
export function loadFactMatcher(workspaceId: string): FactMatcher {
  const db = getDb();
  // Used for both queries, so a claim counts only if its entity is active, of a matched type and
  // has an authority, even where the claim has an authority of its own.
  const isFact = and(
    eq(entities.workspaceId, workspaceId),
    eq(entities.status, 'active'),
    inArray(entities.type, MATCHED_TYPES),
    isNotNull(entities.authority),
  );
  const fact = { entityId: entities.id, entityName: entities.canonicalName };
  const names = db
    .select({
      ...fact,
      phrase: entities.canonicalName,
      authority: sql<ContextAuthority>`${entities.authority}`,
    })
    .from(entities)
    .where(isFact)
    .orderBy(sql`rowid`)
    .all();
  // The claim's own authority goes first and the entity's stands in where it has none. A weak
  // claim therefore does not borrow the strength of its entity.
  const values = db
    .select({
      ...fact,
      claimId: claims.id,
      phrase: claims.objectValue,
      authority: sql<ContextAuthority>`coalesce(${claims.authority}, ${entities.authority})`,
    })
    .from(entities)
    .innerJoin(claims, eq(claims.subjectEntityId, entities.id))
    .where(and(isFact, eq(claims.workspaceId, workspaceId), eq(claims.status, 'active')))
    .all();

  const root: WordNode = { next: new Map(), ending: [] };
  const matches: Match[] = [];
  // The order here fixes each match's place, and the place later decides between matches of equal
  // authority.
  for (const { phrase, ...match } of [...names, ...values]) {
    const normal = normalizeMatchText(phrase ?? '');
    if (normal.length < MIN_MATCH_LENGTH) continue;
    let node = root;
    // Phrases with the same beginning share nodes: "data center" and "data center cooling" part
    // only after the second word.
    for (const word of normal.split(' ')) {
      const child: WordNode = node.next.get(word) ?? { next: new Map(), ending: [] };
      node.next.set(word, child);
      node = child;
    }
    // push answers the new length, so one less is the place of the match just added. Two facts
    // with the same phrase both end up in this node.
    node.ending.push(matches.push({ ...match, via: 'claimId' in match ? 'claim_value' : 'entity_name' }) - 1);
  }

  return (requirement) => {
    const found = new Set<number>();
    // The nodes reached by phrases that have begun but may go on with the next word.
    let open: WordNode[] = [];
    for (const word of normalizeMatchText(requirement).split(' ')) {
      // The root is tried again at each word, so a phrase can begin anywhere. In "secure data
      // center", the word "data" opens a node, where a fact "data" ends, and "center" leads on
      // from it to a fact "data center": both are found. Words must be equal as a whole, so "data"
      // is not found in "database".
      open = [root, ...open].flatMap(({ next }) => next.get(word) ?? []);
      for (const { ending } of open) for (const place of ending) found.add(place);
    }
    // The set holds places in the order in which the text mentions them; sorting numerically
    // brings back the order of loading.
    return [...found].toSorted((a, b) => a - b).flatMap((place) => matches[place] ?? []);
  };
}

function factHops(best: Match | undefined, bar: ContextAuthority): Hop[] {
  const source = 'company state (knowledge substrate)';
  if (!best)
    return [{ label: 'Fact', detail: 'no confirmed company state matches this requirement', source }];
  const { entityName, via, authority } = best;
  const mention = via === 'claim_value' ? ' — claim value mentions the requirement' : '';
  // Worked out in any case, but shown only if the bar is missed.
  const shortfall =
    authority === 'official_document'
      ? 'a document alone never satisfies a mandatory requirement (STRICT ruling); confirm it to satisfy'
      : `below the '${bar}' bar; confirm this fact to satisfy the requirement`;
  const verdict = satisfiesAuthority(authority, bar)
    ? `meets the '${bar}' bar this requirement demands`
    : shortfall;
  return [
    { label: 'Fact', detail: `${entityName}${mention} (authority ${authority})`, source },
    { label: 'Authority', detail: `${authority} — ${verdict}`, source: 'context contract authority ladder' },
  ];
}

export function resolveRequirement(requirement: { text: string; mandatory: boolean }, matcher: FactMatcher) {
  const { text, mandatory } = requirement;
  const bar = authorityBarFor(mandatory ? 'critical' : 'high');
  // Strongest first. The sort is stable, so at equal authority an entity's name stays ahead of a
  // claim value, and the explanation names that fact.
  const matches = matcher(text).toSorted((a, b) => AUTHORITY_RANK[b.authority] - AUTHORITY_RANK[a.authority]);
  const [best] = matches;
  // The strongest match decides alone: several facts below the bar do not add up to satisfied,
  // they remain partial.
  const derived = !best ? 'unknown' : satisfiesAuthority(best.authority, bar) ? 'satisfied' : 'partial';
  const demand = mandatory ? 'mandatory — critical bar' : 'non-mandatory — high bar';
  const hops: Hop[] = [
    ...factHops(best, bar),
    {
      label: 'Requirement',
      detail: `"${text}" → ${derived} (${demand})`,
      source: 'rfp_requirements + context contract',
    },
  ];
  return { requirement: { text, mandatory }, derived, bar, matches, hops } as const;
}
