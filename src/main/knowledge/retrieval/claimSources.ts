/** Where the graph's claims come from, and whether that still says so. */
import { and, eq, ne } from 'drizzle-orm';
import {
  getDb,
  knowledgeClaims,
  knowledgeDocs,
  knowledgeEvidence,
  knowledgeSources,
} from '#main/db/index.ts';
import { dayOfDoc } from '../docs/listPapers.ts';
import { knowledgeDocText } from '../docs/docText.ts';
import { noted } from '../graph/sources.ts';
import { docMaterial } from '../refresh/materials.ts';

const outdated = new WeakMap<object, Map<string, { updatedAt: string; isOutdated: boolean }>>();

/**
 * The sources that hold an earlier text of a knowledge document. The graph reads it again only now and then; until it
 * does, what only that text said is not known. A new title or folder moves a document's time and changes nothing.
 */
export function outdatedSources(): string[] {
  const db = getDb();
  const known = outdated.get(db) ?? new Map<string, { updatedAt: string; isOutdated: boolean }>();
  outdated.set(db, known);
  const { id, title, updatedAt } = knowledgeDocs;
  return db
    .select({ sourceId: knowledgeSources.id, id, title, updatedAt })
    .from(knowledgeSources)
    .innerJoin(knowledgeDocs, eq(id, knowledgeSources.refId))
    .where(and(eq(knowledgeSources.refTable, 'knowledge_docs'), ne(noted('version'), updatedAt)))
    .all()
    .filter((doc) => {
      const judged = known.get(doc.sourceId);
      if (judged?.updatedAt === doc.updatedAt) return judged.isOutdated;
      const { content = '' } =
        db
          .select({ content: knowledgeSources.content })
          .from(knowledgeSources)
          .where(eq(knowledgeSources.id, doc.sourceId))
          .get() ?? {};
      const oldTitle = content.split('\n\n', 1)[0] ?? '';
      const isOutdated = content !== docMaterial(oldTitle, knowledgeDocText(doc));
      known.set(doc.sourceId, { updatedAt: doc.updatedAt, isOutdated });
      return isOutdated;
    })
    .map(({ sourceId }) => sourceId);
}

export interface ClaimPaper {
  id: string;
  title: string;
  changedOn: string;
}

/**
 * The knowledge documents that still say what a claim says, the newest first. None when it rests on something else as
 * well, such as the owner's own words.
 */
export function papersOfClaim(
  claimId: string,
  outdatedIds: readonly string[] = outdatedSources(),
): ClaimPaper[] {
  const { id, title, fileMtime, updatedAt, active } = knowledgeDocs;
  const sources = getDb()
    .select({ sourceId: knowledgeSources.id, paper: { id, title, fileMtime, updatedAt, active } })
    .from(knowledgeEvidence)
    .innerJoin(knowledgeSources, eq(knowledgeSources.id, knowledgeEvidence.sourceId))
    .leftJoin(
      knowledgeDocs,
      and(eq(knowledgeSources.refTable, 'knowledge_docs'), eq(id, knowledgeSources.refId)),
    )
    .where(and(eq(knowledgeEvidence.targetId, claimId), eq(knowledgeEvidence.targetType, 'claim')))
    .all()
    .filter(({ sourceId, paper }) => (paper?.active ?? true) && !outdatedIds.includes(sourceId));
  const papers = sources.flatMap(({ paper }) =>
    paper ? [{ id: paper.id, title: paper.title, changedOn: dayOfDoc(paper) }] : [],
  );
  return papers.length < sources.length
    ? []
    : papers.toSorted((a, b) => b.changedOn.localeCompare(a.changedOn));
}

/** A fact as it is told: with the newest paper that states it, so that nobody takes an old one for today's. */
export const withPaper = (fact: string, [newest]: readonly ClaimPaper[]): string =>
  newest ? `${fact} (From "${newest.title}", ${newest.changedOn}.)` : fact;

type Stated = Pick<
  typeof knowledgeClaims.$inferSelect,
  'id' | 'subjectEntityId' | 'predicate' | 'objectValue' | 'objectEntityId' | 'authority'
>;

/**
 * Whether a newer paper gives the same attribute of the same thing another value. Of two values in one paper both hold,
 * and what the owner has confirmed is overtaken by no paper.
 */
export function isOvertaken(
  claim: Stated,
  papers: readonly ClaimPaper[],
  outdatedIds?: readonly string[],
): boolean {
  const { subjectEntityId, predicate } = claim;
  const [own] = papers;
  if (!own || !subjectEntityId || (claim.authority ?? 'observed') !== 'observed') return false;
  return getDb()
    .select({
      id: knowledgeClaims.id,
      objectValue: knowledgeClaims.objectValue,
      objectEntityId: knowledgeClaims.objectEntityId,
    })
    .from(knowledgeClaims)
    .where(
      and(
        eq(knowledgeClaims.subjectEntityId, subjectEntityId),
        eq(knowledgeClaims.predicate, predicate),
        eq(knowledgeClaims.status, 'active'),
        ne(knowledgeClaims.id, claim.id),
      ),
    )
    .all()
    .filter(
      (rival) => rival.objectValue !== claim.objectValue || rival.objectEntityId !== claim.objectEntityId,
    )
    .some((rival) => {
      const [newest] = papersOfClaim(rival.id, outdatedIds);
      return newest !== undefined && newest.changedOn > own.changedOn;
    });
}
