/*
 * Reads the knowledge units that an agent has pinned and brings three kinds of them into one
 * shape. The linked ids are sorted by the kind in front of the colon, each kind with ids goes to
 * its own reader, and the kind is put back in front of the id afterwards. The result follows the
 * order of KINDS, not the order in which the agent links the units.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { getDb, knowledgeClaims, knowledgeEntities } from '#main/db/index.ts';
import { claimTitle, freshProjections } from '#main/knowledge/index.ts';
import type { AgentRow } from './PromptRequest.ts';

export interface PinnedKnowledge {
  /** With the kind in front, such as "claim:". */
  id: string;
  title: string;
  content: string;
  linked: true;
}

const MAX_BODY_CHARS = 1500;

const KINDS = ['projection', 'claim', 'entity'] as const;
type Kind = (typeof KINDS)[number];

/** The units of the knowledge graph that the agent is given on every turn. What is out of date is left out. */
export function pinnedKnowledgeMemories(workspaceId: string, agent: AgentRow | null): PinnedKnowledge[] {
  const ids = idsByKind(agent?.linkedKnowledgeIds ?? []);
  return KINDS.flatMap((kind) =>
    ids[kind].length > 0
      ? readers[kind](workspaceId, ids[kind]).map((unit) => ({
          ...unit,
          id: `${kind}:${unit.id}`,
          linked: true as const,
        }))
      : [],
  );
}

function idsByKind(linked: readonly unknown[]): Record<Kind, string[]> {
  const ids: Record<Kind, string[]> = { projection: [], claim: [], entity: [] };
  for (const entry of linked) {
    if (typeof entry !== 'string') continue;
    const colon = entry.indexOf(':');
    const kind = KINDS.find((known) => known === entry.slice(0, colon));
    const id = entry.slice(colon + 1);
    // "claim:42" gives kind claim and id "42", and "claim:" is skipped for its empty id. The check
    // for -1 is needed because slice(0, -1) cuts the last letter: "claims" without a colon would
    // otherwise pass as a claim with the id "claims".
    if (colon !== -1 && kind && id) ids[kind].push(id);
  }
  return ids;
}

interface Unit {
  id: string;
  title: string;
  content: string;
}

const readers: Record<Kind, (workspaceId: string, ids: string[]) => Unit[]> = {
  projection: (workspaceId, ids) =>
    freshProjections(workspaceId, { ids }).map(({ id, title, body }) => ({
      id,
      title,
      content: body.slice(0, MAX_BODY_CHARS),
    })),

  claim: (workspaceId, ids) =>
    getDb()
      .select()
      .from(knowledgeClaims)
      .where(
        and(
          eq(knowledgeClaims.workspaceId, workspaceId),
          inArray(knowledgeClaims.id, ids),
          eq(knowledgeClaims.status, 'active'),
        ),
      )
      .all()
      .map((claim) => ({ id: claim.id, title: claimTitle(claim), content: claim.statement })),

  entity(workspaceId, ids) {
    // The pages are looked up by entity id below. An entity whose page is absent or empty falls
    // back to its summary, and without one to its name, so its content is empty only if the name
    // is.
    const pages = new Map(
      freshProjections(workspaceId, { entityIds: ids }).map(({ key, body }) => [
        key,
        body.slice(0, MAX_BODY_CHARS),
      ]),
    );
    return getDb()
      .select()
      .from(knowledgeEntities)
      .where(
        and(
          eq(knowledgeEntities.workspaceId, workspaceId),
          inArray(knowledgeEntities.id, ids),
          eq(knowledgeEntities.status, 'active'),
        ),
      )
      .all()
      .map(({ id, canonicalName, summary }) => ({
        id,
        title: canonicalName,
        content: pages.get(id) || summary || canonicalName,
      }));
  },
};
