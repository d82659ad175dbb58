/*
 * Shows how a workspace's documents spread over the knowledge domains, suggests what to improve,
 * and adds documents from templates. The coverage report reads the rows once, without their
 * content, and derives counts, times and suggestions from that one list. Only the placeholder
 * check needs the text, which it gets through a cache that goes by id and `updatedAt`.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, knowledgeDocs, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import {
  getTemplateById,
  hasPlaceholders,
  KNOWLEDGE_DOMAINS,
  type KnowledgeDomainId,
} from '#shared/knowledge/index.ts';
import { addKnowledgeDoc, type KnowledgeDoc } from './docStore.ts';
import { cachedFromDocText } from './docText.ts';

const STALE_AFTER_MS = 30 * 24 * 3_600_000;
const MAX_SUGGESTIONS = 5;

type Suggestion = { message: string } & (
  | { type: 'missing_domain'; action: 'add_template'; domain: KnowledgeDomainId }
  | {
      type: 'placeholder' | 'stale' | 'uncategorized';
      action: 'edit' | 'categorize';
      fileId: string;
      filename: string;
    }
);

const DOC_ADVICE = {
  placeholder: { action: 'edit', advice: 'has placeholder content — fill it in to make it useful' },
  stale: { action: 'edit', advice: "hasn't been updated in over 30 days — review for accuracy" },
  uncategorized: { action: 'categorize', advice: 'has no domain — categorize it for better organization' },
} as const;

/**
 * Created once for the module, so the answers outlast a single report and a document is read again
 * only after its `updatedAt` has moved or its entry was dropped.
 */
const docHasPlaceholders = cachedFromDocText(hasPlaceholders);

export function createFromTemplate(workspaceId: string, templateId: string, folder?: string): KnowledgeDoc {
  const template = getTemplateById(templateId);
  if (!template) throw new ServiceError('NOT_FOUND', `Unknown template: ${templateId}`);
  const { filename, content, domain } = template;
  // Only documents made from this template in this workspace count; one with the same title from
  // elsewhere does not.
  const taken = new Set(
    getDb()
      .select({ title: knowledgeDocs.title })
      .from(knowledgeDocs)
      .where(and(eq(knowledgeDocs.workspaceId, workspaceId), eq(knowledgeDocs.templateId, templateId)))
      .all()
      .map(({ title }) => title),
  );
  // The first document gets the plain name. With "Pricing" taken the next is "Pricing (2)"; if
  // only "Pricing (2)" is left, the next is "Pricing (3)", because the plain name is used only
  // when the set is empty.
  let number = 2;
  while (taken.has(`${filename} (${number})`)) number++;
  const title = taken.size === 0 ? filename : `${filename} (${number})`;
  return addKnowledgeDoc({ workspaceId, title, content, folder, domain, templateId });
}

/** Which domains the workspace's documents cover, and what would help most. */
export function domainCoverage(workspaceId: string, now = Date.now()) {
  const { id, title, domain, usageCount, updatedAt } = knowledgeDocs;
  // `id` and `updatedAt` are also what the placeholder cache needs to look a document up.
  const docs = getDb()
    .select({ id, title, domain, usageCount, updatedAt })
    .from(knowledgeDocs)
    .where(eq(knowledgeDocs.workspaceId, workspaceId))
    .orderBy(knowledgeDocs.createdAt)
    .all();
  // Holds the row objects themselves, so `totals` must be given rows from this same query.
  const unfilled = new Set(docs.filter(docHasPlaceholders));
  const totals = (group: typeof docs) => ({
    fileCount: group.length,
    filledCount: group.filter((doc) => !unfilled.has(doc)).length,
    totalUsageCount: group.reduce((sum, doc) => sum + doc.usageCount, 0),
  });
  // Null and an empty domain both land under the null key, which is the uncategorized group.
  const byDomain = Map.groupBy(docs, (doc) => doc.domain || null);
  const uncategorized = byDomain.get(null) ?? [];
  // Times are compared as text, so the limit is brought into the stored format first. A document
  // exactly 30 days old is not yet stale.
  const staleBefore = timestamp(now - STALE_AFTER_MS);

  // The order is the priority, since the list is cut to five at the end: four missing domains
  // leave room for one placeholder hint. A document can appear once for each kind of advice that
  // fits it.
  const suggestions: Suggestion[] = [
    ...KNOWLEDGE_DOMAINS.filter((entry) => !byDomain.has(entry.id)).map(suggestDomain),
    ...suggestFor('placeholder', [...unfilled]),
    ...suggestFor(
      'stale',
      docs.filter((doc) => doc.updatedAt < staleBefore),
    ),
    ...suggestFor('uncategorized', uncategorized),
  ];
  return {
    domains: KNOWLEDGE_DOMAINS.map((entry) => {
      // A domain without documents is still listed, with zero counts and null for both times.
      const group = byDomain.get(entry.id) ?? [];
      const times = group.map((doc) => doc.updatedAt).toSorted();
      return {
        domain: entry.id,
        label: entry.label,
        ...totals(group),
        oldestUpdate: times[0] ?? null,
        newestUpdate: times.at(-1) ?? null,
      };
    }),
    uncategorized: totals(uncategorized),
    totalFiles: docs.length,
    suggestions: suggestions.slice(0, MAX_SUGGESTIONS),
  };
}

const suggestDomain = ({ id, label, description }: (typeof KNOWLEDGE_DOMAINS)[number]): Suggestion => ({
  type: 'missing_domain',
  domain: id,
  action: 'add_template',
  message: `Add ${label.toLowerCase()} context to help agents understand your ${description.toLowerCase()}`,
});

function suggestFor(type: keyof typeof DOC_ADVICE, docs: { id: string; title: string }[]): Suggestion[] {
  const { action, advice } = DOC_ADVICE[type];
  return docs.map(({ id, title }) => ({
    type,
    action,
    message: `"${title}" ${advice}`,
    fileId: id,
    filename: title,
  }));
}
