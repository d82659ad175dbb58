/*
 * Keeps standing rules in two places that change together: as bullets of a guideline document that
 * agents link to, and as records in the room's extras. Adding a rule takes out the lines it
 * replaces, finds or makes the document, links it to its readers, appends the bullet and then
 * updates the extras, all in one transaction. Bullet and record share an id, by which a later
 * withdrawal tells added rules from the criteria around them. Counting and finding go by the
 * document and not by the records.
 */
import { eq } from 'drizzle-orm';
import { agents, getDb, timestamp } from '#main/db/index.ts';
import {
  addKnowledgeDoc,
  deleteKnowledgeDoc,
  getKnowledgeApplicability,
  getKnowledgeDoc,
  writeKnowledgeApplicability,
  writeKnowledgeDocContent,
  type KnowledgeDoc,
} from '#main/knowledge/index.ts';
import { markdownToDocument, ServiceError } from '#main/lib/index.ts';
import { isBlockNoteDocumentJson, parseDocumentJson, type BlockDocument } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import {
  cleanRule,
  crewAgentNamesFor,
  STANDING_RULE_MAX,
  standingRuleKey,
  type ProgramDefinition,
} from '#shared/rooms/index.ts';
import { programRow, requireProgram } from '../definitions/programs.ts';
import { legacyRoomExecutorId, resolveProgramRoom } from '../definitions/roomBinding.ts';
import { changeExtras, listAddedCrewAgentIds, readExtras, type StandingRule } from './extrasRecord.ts';

/** A room's standing rules are the bullets of a guideline that all its colleagues read. */

function docIn(workspaceId: string, id: string | null | undefined): KnowledgeDoc | undefined {
  // A stored id can outlive its document or name one of another workspace; both give undefined, so
  // the caller can try the next candidate.
  const doc = id ? getKnowledgeDoc(id) : undefined;
  return doc?.workspaceId === workspaceId ? doc : undefined;
}

const criteriaDocId = (workspaceId: string, programId: string) =>
  programRow(workspaceId, programId)?.definitionJson.guidelineDocId;

/** The document that holds the rules: the room's own, else the criteria that the program was made with. */
export const resolveRuleDoc = (workspaceId: string, programId: string): KnowledgeDoc | undefined =>
  docIn(workspaceId, readExtras(workspaceId, programId).guidelineDocId) ??
  docIn(workspaceId, criteriaDocId(workspaceId, programId));

/** Undefined for a block document that is damaged. */
function blockDocumentOf({ content }: KnowledgeDoc): BlockDocument | undefined {
  // Content that is not in block form also gives undefined, so counting and searching find nothing
  // in it.
  if (!isBlockNoteDocumentJson(content)) return undefined;
  try {
    return parseDocumentJson(content);
  } catch {
    return undefined;
  }
}

/** Bullets that the owner wrote by hand count too. */
export function countGuidelineRules(workspaceId: string, docId: string | null): number {
  const doc = docIn(workspaceId, docId);
  const blocks = (doc && blockDocumentOf(doc)?.blocks) ?? [];
  // Only top-level blocks are looked at, so a bullet nested under another adds nothing. A document
  // that is missing or unreadable counts as 0.
  return blocks.filter(({ type }) => type === 'bulletListItem' || type === 'numberedListItem').length;
}

function appendRuleToGuideline(doc: KnowledgeDoc, rule: StandingRule): void {
  // The content is tested as well as the format field, since blocks can be stored without the
  // field saying so.
  const isMarkdown = doc.contentFormat !== 'blocknote' && !isBlockNoteDocumentJson(doc.content);
  // Blank content takes the markdown way whatever its format, because there are no blocks to parse
  // in it.
  const document = isMarkdown || !doc.content.trim() ? markdownToDocument(doc.content) : blockDocumentOf(doc);
  if (!document) {
    throw new ServiceError(
      'UNPROCESSABLE_CONTENT',
      "The guideline couldn't be read — open it in Knowledge to repair it, then try again.",
    );
  }
  // Parsed as a markdown list item, so the rule arrives as a bullet block.
  const added = markdownToDocument(`- ${rule.text}`).blocks;
  // By this id the bullet is found again when the room starts over.
  if (added[0]) added[0].id = rule.id;
  // For blank content the converted blocks are left out, and the rule becomes the first block.
  const blocks = [...(doc.content.trim() ? document.blocks : []), ...added];
  writeKnowledgeDocContent(getDb(), doc.id, { content: { ...document, blocks } });
}

/** The text of the doc's line that says just this, as it stands there. */
export function findRule(workspaceId: string, programId: string, text: string): string | undefined {
  const doc = resolveRuleDoc(workspaceId, programId);
  // Both sides are compared by key, so 'sign as penny' finds 'Sign as Penny'. The line is returned
  // unchanged because `takeOutRules` matches exact text.
  const lines = (doc && blockDocumentOf(doc)?.blocks.flatMap(linesOf)) ?? [];
  return lines.find((line) => standingRuleKey(line) === standingRuleKey(text));
}

type Block = BlockDocument['blocks'][number];
const textOf = (part: unknown): string => (isRecord(part) && typeof part.text === 'string' ? part.text : '');
/**
 * Each inline part is split by itself, so a line that is spread over two parts comes back as two
 * pieces. A block whose content is no array has no lines.
 */
const linesOf = ({ content }: Block): string[] =>
  Array.isArray(content) ? content.flatMap((part) => textOf(part).split('\n')) : [];

/** Criteria that a model has written stand as lines of one paragraph, the owner's rules as bullets. */
function takeOutRules(doc: KnowledgeDoc, rules: readonly string[]): void {
  const document = blockDocumentOf(doc);
  if (!document) return;
  // With 'Shipping does not matter.' as the rule, 'Prices matter.\nShipping does not matter.' is
  // left as 'Prices matter.'.
  const without = (text: string) =>
    text
      .split('\n')
      .filter((line) => !rules.includes(line))
      .join('\n');
  const blocks = document.blocks.flatMap((block) => {
    const lines = linesOf(block);
    // This test has to come first: `every` is true for an empty list, so the next line alone would
    // delete blocks that have no lines at all.
    if (!lines.some((line) => rules.includes(line)) || !Array.isArray(block.content)) return [block];
    // A block that would lose all its lines goes as a whole, which leaves no empty bullet behind.
    if (lines.every((line) => rules.includes(line))) return [];
    const content = block.content.map((part) =>
      textOf(part) ? { ...part, text: without(textOf(part)) } : part,
    );
    return [{ ...block, content }];
  });
  writeKnowledgeDocContent(getDb(), doc.id, { content: { ...document, blocks } });
}

function linkGuidelineToReaders(workspaceId: string, program: ProgramDefinition, docId: string): void {
  const names = crewAgentNamesFor(program);
  // Readers are matched by crew name or by these ids: the agents added to the room, and the agent
  // of its session or, where that does not resolve, the legacy executor.
  const ids = new Set([
    ...listAddedCrewAgentIds(workspaceId, program.id),
    resolveProgramRoom(workspaceId, program.id)?.session.agentId ??
      legacyRoomExecutorId(workspaceId, program.id),
  ]);
  const db = getDb();
  for (const { id, name, linkedGuidelines } of db
    .select()
    .from(agents)
    .where(eq(agents.workspaceId, workspaceId))
    .all()) {
    // This runs again for every added rule; skipping agents that have the link keeps their lists
    // free of duplicates.
    if (!(names.includes(name) || ids.has(id)) || linkedGuidelines.includes(docId)) continue;
    db.update(agents)
      .set({ linkedGuidelines: [...linkedGuidelines, docId] })
      .where(eq(agents.id, id))
      .run();
  }
}

const isSharedWithAll = (workspaceId: string, docId: string): boolean =>
  getKnowledgeApplicability(workspaceId, 'knowledge_doc', docId)?.scopeKey === '*';

/** `replaced`: the rules that it takes the place of, as `findRule` gives them. */
export function addStandingRule(
  workspaceId: string,
  programId: string,
  given: string,
  replaced: readonly string[] = [],
) {
  // Cleaning comes first, so both checks apply to the text that is kept. A text of exactly the
  // maximum length passes.
  const text = cleanRule(given);
  if (!text) throw new ServiceError('BAD_REQUEST', 'A rule needs some text.');
  if (text.length > STANDING_RULE_MAX) {
    throw new ServiceError('BAD_REQUEST', `Keep a rule under ${STANDING_RULE_MAX} characters.`);
  }
  const program = requireProgram(workspaceId, programId);
  return getDb().transaction(() => {
    const known = resolveRuleDoc(workspaceId, programId);
    if (known && replaced.length > 0) takeOutRules(known, replaced);
    // Resolved again after the replaced lines are gone: appending to the copy in `known` would
    // write those lines back.
    const doc =
      resolveRuleDoc(workspaceId, programId) ??
      addKnowledgeDoc({
        workspaceId,
        title: `${program.name} — standing rules`,
        content: `Standing rules for ${program.roomHandle}. Every colleague in this room reads these before working:`,
        folder: 'Guidelines',
        activationMode: 'when_relevant',
      });
    // The id made here goes to both the bullet and the record, and withdrawal depends on the two
    // being equal.
    const rule = { id: generateId(), text, at: timestamp() };
    linkGuidelineToReaders(workspaceId, program, doc.id);
    // Throws for a guideline that cannot be parsed; the transaction then takes back the links set
    // just before.
    appendRuleToGuideline(doc, rule);
    // Rules that the owner has shared with all rooms stay shared.
    writeKnowledgeApplicability({
      workspaceId,
      targetType: 'knowledge_doc',
      targetId: doc.id,
      originProgramId: programId,
      scopeKey: isSharedWithAll(workspaceId, doc.id) ? '*' : `program:${programId}`,
      usage: 'instruction',
    });
    // Replaced rules are dropped from the records by exact text. A replaced line of the criteria
    // has no record, so for it only the document changes.
    const { standingRules } = changeExtras(workspaceId, programId, (extras) => ({
      standingRules: [...extras.standingRules.filter(({ text: kept }) => !replaced.includes(kept)), rule],
      guidelineDocId: doc.id,
    }));
    return { rule, standingRules, guidelineDocId: doc.id };
  });
}

/**
 * Deletes the room's own rules document. The program's criteria only lose the rules that were added to them, and rules
 * that all rooms go by stay.
 */
export function withdrawStandingRules(workspaceId: string, programId: string): void {
  const doc = resolveRuleDoc(workspaceId, programId);
  // Tested before anything is deleted, so even a document that is the room's own survives once it
  // is shared.
  if (!doc || isSharedWithAll(workspaceId, doc.id)) return;
  if (doc.id !== criteriaDocId(workspaceId, programId)) return deleteKnowledgeDoc(doc.id);
  // Only bullets with a recorded id are taken out; what the owner typed into the criteria has no
  // such id and stays.
  const ruleIds = new Set(readExtras(workspaceId, programId).standingRules.map(({ id }) => id));
  const document = blockDocumentOf(doc);
  // Nothing is written when none of the recorded bullets is left or the document cannot be read.
  if (!document?.blocks.some(({ id }) => ruleIds.has(id))) return;
  const blocks = document.blocks.filter(({ id }) => !ruleIds.has(id));
  writeKnowledgeDocContent(getDb(), doc.id, { content: { ...document, blocks } });
}
