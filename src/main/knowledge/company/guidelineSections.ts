/** Keeps the opening sections of the installed scoring guidelines in step with what the owner has confirmed. */
import { and, eq } from 'drizzle-orm';
import { getDb, knowledgeDocs, readInstalledMap } from '#main/db/index.ts';
import { markdownToDocument, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { type Block, blockSelfText, headingLevel, parseDocumentJson } from '#shared/documents/index.ts';
import { type ContextAuthority, substrateTypesFor } from '#shared/knowledge/index.ts';
import { SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import { keepOwnersText, writeKnowledgeDocContent } from '../docs/docStore.ts';
import { getUserProfile } from '../memory/userProfile.ts';
import { entitiesOfCategory, requireCategory } from './coverage.ts';
import { captureStateEntity, isVouchedFor } from './stateEntities.ts';

const log = createLogger('guideline-writer');

/**
 * The keys say which categories the product section shows, and their order is the order of its
 * lists.
 */
const RENDERED_CATEGORIES = {
  products_services: 'Products & services',
  capabilities: 'Capabilities',
  certifications: 'Certifications',
  past_performance: 'Past performance',
};
const BID_CATEGORIES = ['bid_preferences'];
const TARGET_SECTION = 'Your products / services';
const BID_SECTION = 'Bid preferences';
const BID_INTRODUCTION =
  'These confirmed preferences OVERRIDE the generic contract-value and geography assumptions in the scoring criteria below:';
/**
 * Also the mark by which rewriteSections knows a section written here, compared as exact text.
 * With new wording, sections written earlier would pass for the owner's own and be copied before
 * being replaced.
 */
const FOOTER =
  'Maintained from confirmed Company State (Settings → Memory ▸ Facts). Edits inside this section are replaced on update.';
const MAX_FACTS_LISTED = 12;
const MAX_NOTE_CHARS = 160;

interface ConfirmedFact {
  name: string;
  note: string | null;
}

/** By category key; a category without confirmed facts is absent. */
export function confirmedByCategory(
  workspaceId: string,
  keys: readonly string[] = Object.keys(RENDERED_CATEGORIES),
): Map<string, ConfirmedFact[]> {
  const confirmed = new Map<string, ConfirmedFact[]>();
  for (const key of keys) {
    const facts = entitiesOfCategory(workspaceId, requireCategory(key))
      .filter(isVouchedFor)
      .map(({ canonicalName, summary }) => ({ name: canonicalName, note: summary }));
    if (facts.length > 0) confirmed.set(key, facts);
  }
  return confirmed;
}

/**
 * Lists the first 12 facts and cuts notes to 160 characters. Folding all whitespace comes last and
 * keeps each fact on one line; a line break followed by "---" in a name would otherwise become
 * markup of its own.
 */
const factLines = (facts: readonly ConfirmedFact[]): string =>
  facts
    .slice(0, MAX_FACTS_LISTED)
    .map(({ name, note }) => `- ${name}${note ? ` — ${note.slice(0, MAX_NOTE_CHARS)}` : ''}`)
    .map((line) => line.replaceAll(/\s+/g, ' '))
    .join('\n');

/**
 * The underscores only set the footer in italics. Once parsed, the block's text is the bare
 * footer, which is what the check in rewriteSections relies on.
 */
const sectionMarkdown = (prefix: string, heading: string, paragraphs: readonly string[]): string =>
  [`${prefix} ${heading}`, ...paragraphs, `_${FOOTER}_`].join('\n\n');

/**
 * The profile sentence alone is enough for a section, and so is a single confirmed fact. Null
 * means that there is neither.
 */
function renderProductProfileMarkdown(workspaceId: string, prefix: string): string | null {
  const sentence = getUserProfile(workspaceId)?.profileText?.trim();
  const confirmed = confirmedByCategory(workspaceId);
  const lists = Object.entries(RENDERED_CATEGORIES).flatMap(([key, label]) => {
    const facts = confirmed.get(key);
    return facts ? [`**${label}:**\n${factLines(facts)}`] : [];
  });
  const paragraphs = sentence ? [sentence, ...lists] : lists;
  return paragraphs.length > 0 ? sectionMarkdown(prefix, TARGET_SECTION, paragraphs) : null;
}

/**
 * The introduction speaks of confirmed preferences, so without any the result is null and not a
 * lone introduction.
 */
function renderBidPreferencesMarkdown(workspaceId: string, prefix: string): string | null {
  const facts = [...confirmedByCategory(workspaceId, BID_CATEGORIES).values()].flat();
  return facts.length > 0 ? sectionMarkdown(prefix, BID_SECTION, [BID_INTRODUCTION, factLines(facts)]) : null;
}

/**
 * Handled in this order, each working on the blocks that the one before has left. Missing sections
 * are therefore appended in this order too.
 */
const SECTIONS = [
  { heading: TARGET_SECTION, render: renderProductProfileMarkdown },
  { heading: BID_SECTION, render: renderBidPreferencesMarkdown },
];

interface DocumentSection {
  headingText: string;
  level: number;
  /** The place of its heading among the document's blocks. */
  start: number;
  /** From the heading up to the next that is not below it. */
  blocks: Block[];
}

/**
 * Sections overlap, as a heading's section includes those of deeper headings. With levels 2, 3 and
 * 2 at places 0, 4 and 9, the first covers 0 to 8 and the second 4 to 8. The last one runs to the
 * end of the document.
 */
const extractDocumentSections = (blocks: readonly Block[]): DocumentSection[] =>
  blocks.flatMap((heading, start) => {
    if (heading.type !== 'heading') return [];
    const level = headingLevel(heading);
    const end = blocks.findIndex(
      (next, at) => at > start && next.type === 'heading' && headingLevel(next) <= level,
    );
    const headingText = blockSelfText(heading);
    return [{ headingText, level, start, blocks: blocks.slice(start, end === -1 ? undefined : end) }];
  });

/** With a blank at each end, so that one heading contains another only by whole words. */
const normalizeHeading = (text: string): string =>
  ` ${(text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(' ')} `;

function matchSection(sections: readonly DocumentSection[], target: string): DocumentSection | undefined {
  const wanted = normalizeHeading(target);
  const named = sections
    .map((section) => ({ section, name: normalizeHeading(section.headingText) }))
    .filter(({ name }) => name.trim());
  // An exact match anywhere wins over a partial one further up. Partial matches work both ways:
  // "Products" is found for "Your products / services", and so is a longer heading that contains
  // all of those words in a row.
  const match =
    named.find(({ name }) => name === wanted) ??
    named.find(({ name }) => name.includes(wanted) || wanted.includes(name));
  return match?.section;
}

/** A divider or a heading in the owner's own text would end the section early at the next rewrite. */
const sectionBlocks = (markdown: string): Block[] =>
  markdownToDocument(markdown)
    .blocks.filter(({ type }) => type !== 'divider')
    .map((block, at) =>
      at > 0 && block.type === 'heading' ? { ...block, type: 'paragraph', props: {} } : block,
    );

/** `replaced` holds what was not written here. Null when there is nothing to write. */
function rewriteSections(
  workspaceId: string,
  before: Block[],
): { blocks: Block[]; replaced: Block[] } | null {
  let blocks = before;
  const others: Block[] = [];
  for (const { heading, render } of SECTIONS) {
    // Worked out anew for each section, because the splice of the round before may have moved
    // every later block.
    const section = matchSection(extractDocumentSections(blocks), heading);
    // Only the part before the first divider is replaced; the divider and what follows it stay.
    // Without a divider the whole section goes, deeper headings included.
    const divider = section?.blocks.findIndex(({ type }) => type === 'divider') ?? -1;
    const replaced = section?.blocks.slice(0, divider === -1 ? undefined : divider) ?? [];
    // Keeps the level of the heading that is there, and uses level 2 for a section still to be
    // added.
    const prefix = '#'.repeat(section?.level || 2);
    // The last fact that is no longer true must leave a section that was written here.
    const wasWritten = replaced.some((block) => blockSelfText(block) === FOOTER);
    // With nothing to render, a section written here shrinks to heading and footer. One that was
    // never written here yields false and is left alone.
    const markdown = render(workspaceId, prefix) ?? (wasWritten && sectionMarkdown(prefix, heading, []));
    if (!markdown) continue;
    // Text under the footer was generated and can be lost. Anything else is handed back so that
    // the caller can save it.
    if (!wasWritten) others.push(...replaced);
    // A missing section is appended, since its place is the end and the number of blocks removed
    // is 0. One that starts at 3 with its divider 4 blocks on loses blocks 3 to 6, and the divider
    // stays behind the new text.
    blocks = blocks.toSpliced(section?.start ?? blocks.length, replaced.length, ...sectionBlocks(markdown));
  }
  // Each splice makes a new array, so the same reference means that no section was written. Equal
  // content still counts as a rewrite.
  return blocks === before ? null : { blocks, replaced: others };
}

/**
 * Goes by the names that the catalog gives, whether or not such a document still exists;
 * rewriteGuideline finds that out.
 */
function installedScoringGuidelineTitles(workspaceId: string): string[] {
  const installed = readInstalledMap(workspaceId);
  return SOLUTION_PACKS.filter(({ id }) => installed[id])
    .flatMap(({ guidelines }) => guidelines.map(({ name }) => name))
    .filter((name) => /scoring/i.test(name));
}

/** The texts of the guideline as its pack ships it, which asks the owner to write their own into a section. */
const shippedTexts = (title: string): Set<string> =>
  new Set(
    SOLUTION_PACKS.flatMap(({ guidelines }) => guidelines)
      .filter(({ name }) => name === title)
      .flatMap(({ rule }) => markdownToDocument(rule).blocks.map(blockSelfText)),
  );

function rewriteGuideline(workspaceId: string, title: string): boolean {
  try {
    // Found by its title, so a guideline that the owner has renamed or deleted counts as skipped.
    const doc = getDb()
      .select()
      .from(knowledgeDocs)
      .where(and(eq(knowledgeDocs.workspaceId, workspaceId), eq(knowledgeDocs.title, title)))
      .get();
    if (!doc) return false;
    const document = parseDocumentJson(doc.content);
    const rewritten = rewriteSections(workspaceId, document.blocks);
    if (!rewritten) return false;
    const { blocks, replaced } = rewritten;
    const shipped = replaced.length > 0 ? shippedTexts(title) : null;
    // The copy is made before the overwrite, so if it throws, the owner's text is still in place.
    getDb().transaction((tx) => {
      // Blocks without text, and texts that the pack itself ships, are not the owner's words and
      // need no copy.
      if (replaced.some((block) => blockSelfText(block) && !shipped?.has(blockSelfText(block))))
        keepOwnersText(doc);
      writeKnowledgeDocContent(tx, doc.id, { content: { ...document, blocks } });
    });
    return true;
  } catch (err) {
    // Caught for each guideline, so one that cannot be parsed or written does not keep the others
    // from being updated.
    log.warn({ err, workspaceId, title }, 'guideline-writer: skipped (parse/write failed)');
    return false;
  }
}

/** The titles of the guidelines that were written, and of those that were not. */
export interface GuidelineRewrite {
  updated: string[];
  skipped: string[];
}

/**
 * A title lands in `skipped` for any of three reasons: no such document, nothing to write, or a
 * failure, of which only the last is logged.
 */
export function writeProductProfileSections(workspaceId: string): GuidelineRewrite {
  const result: GuidelineRewrite = { updated: [], skipped: [] };
  for (const title of installedScoringGuidelineTitles(workspaceId)) {
    result[rewriteGuideline(workspaceId, title) ? 'updated' : 'skipped'].push(title);
  }
  if (result.updated.length > 0) {
    log.info({ workspaceId, titles: result.updated }, 'guideline-writer: product profile written');
  }
  return result;
}

/** Facts before a refused one stay captured. `guideline` is null when the rewrite failed. */
export function captureConfirmedCompanyFacts(
  workspaceId: string,
  facts: readonly { categoryKey: string; name: string; note?: string | undefined }[],
  authority: ContextAuthority = 'user_confirmed',
): { entityIds: string[]; guideline: GuidelineRewrite | null } {
  // A refused fact throws before the rewrite below, so the facts captured ahead of it are not
  // written into the guidelines by this call.
  const entityIds = facts.map(({ categoryKey, name, note }) => {
    // Where a category maps to several types, the first one is used.
    const [type] = substrateTypesFor(requireCategory(categoryKey));
    if (!type) throw new ServiceError('BAD_REQUEST', `category ${categoryKey} has no substrate type`);
    return captureStateEntity({ workspaceId, type, name, note, authority }).entityId;
  });
  // The facts are already stored at this point, so a failed rewrite must not look like a failed
  // capture.
  try {
    return { entityIds, guideline: writeProductProfileSections(workspaceId) };
  } catch (err) {
    log.warn({ err, workspaceId }, 'guideline-writer: rewrite failed (non-fatal)');
    return { entityIds, guideline: null };
  }
}
