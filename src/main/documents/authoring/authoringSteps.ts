/**
 * The steps from a brief over an outline to a drafted document. Each runs without a pause from its first read
 * to its last write, so nobody can change the document in between.
 */
import { and, eq } from 'drizzle-orm';
import type { z } from 'zod';
import { artifacts, getDb, timestamp } from '#main/db/index.ts';
import { prepareArtifactContent } from '#main/files/index.ts';
import { eventBus, normalizeMemoryContent } from '#main/lib/index.ts';
import {
  announceEntity,
  originOf,
  saveArtifactVersion,
  type ToolExecutionContext,
} from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  type DocumentLifecycle,
  DocumentOutlineSchema,
  type DocumentSpec,
  type OutlineSection,
} from '#shared/schemas/artifact.ts';
import { type DocumentRow, writeArtifactContent } from '../documentRecord.ts';
import { composeSections } from './composeSections.ts';
import {
  applyOutlineOperation,
  newSection,
  outlineOf,
  type OutlineOperationSchema,
  type SectionSchema,
} from './outlineOperations.ts';

const entityType = 'artifact';

/**
 * `purpose` is a required string here and may be empty, while in the stored spec it can be absent.
 */
interface Brief extends Omit<DocumentSpec, 'purpose'> {
  name: string;
  purpose: string;
  tags: string[];
  folder: string | null;
}

/**
 * Stores an empty document in phase `spec`, then announces it, so listeners find the row. The name
 * is also recorded in the context, where it leads to the new id.
 */
export function createDocumentSpec(
  { name, tags, folder, purpose, ...brief }: Brief,
  context: ToolExecutionContext,
) {
  // Spreading an empty string adds no key, so an empty purpose is left out of the spec instead of
  // being stored as `''`.
  const spec: DocumentSpec = { ...brief, ...(purpose && { purpose }) };
  const id = generateId();
  const now = timestamp();
  getDb()
    .insert(artifacts)
    .values({
      ...prepareArtifactContent({ type: 'document', content: '' }),
      ...originOf(context),
      id,
      workspaceId: context.workspaceId,
      name,
      type: 'document',
      tags,
      folder,
      lifecycle: 'spec',
      spec,
      createdAt: now,
      lastModified: now,
    })
    .run();
  eventBus.emit({ type: 'artifact.created', artifactId: id, artifactType: 'document' });
  context.createdArtifacts.set(name, id);
  return announceEntity(context, { id, entityType, subType: 'document_spec', name });
}

/**
 * Works once for each document: `storeOutline` moves it on to `outline`, and a second call is
 * refused by the phase check. Like the other steps, it returns a refusal as `{ error }` and does
 * not throw it.
 */
export function createDocumentOutline(
  artifactId: string,
  sections: z.infer<typeof SectionSchema>[],
  context: ToolExecutionContext,
) {
  const document = findDocument(artifactId, context, ['spec'], '"spec" lifecycle phase to create an outline');
  if ('error' in document) return document;
  if (sections.length === 0) return { error: 'sections array is required and must not be empty' };
  return storeOutline(document, sections.map(newSection), context);
}

export function updateDocumentOutline(
  artifactId: string,
  operations: z.infer<typeof OutlineOperationSchema>[],
  context: ToolExecutionContext,
) {
  const document = findDocument(
    artifactId,
    context,
    ['outline'],
    '"outline" lifecycle phase to update the outline',
  );
  if ('error' in document) return document;
  const sections = sectionsOf(document);
  if (!sections) return { error: 'Artifact has no outline to update' };
  if (operations.length === 0) return { error: 'operations array is required' };
  // The operations change only the parsed sections in memory. If the third of four fails, the
  // return skips `storeOutline`, and the first two are dropped with it. Each operation sees the
  // result of those before it.
  for (const operation of operations) {
    const error = applyOutlineOperation(sections, operation);
    if (error) return { error };
  }
  return storeOutline(document, sections, context);
}

/**
 * Sections may be drafted in any order, and a drafted one again while another is pending. Once the
 * last pending one is done the phase is `review`, and further calls are refused.
 */
export function draftDocumentSection(
  { artifactId, sectionId, content: markdown }: Record<'artifactId' | 'sectionId' | 'content', string>,
  context: ToolExecutionContext,
) {
  const document = findDocument(
    artifactId,
    context,
    ['outline', 'drafting'],
    '"outline" or "drafting" lifecycle phase',
  );
  if ('error' in document) return document;
  const sections = sectionsOf(document);
  if (!sections) return { error: 'Artifact has no outline' };
  const target = sections.find(({ id }) => id === sectionId);
  if (!target) return { error: `Section not found: ${sectionId}` };

  const { id, name } = document;
  const allDrafted = storeSection(document, sections, target, markdown, originOf(context));
  const result = {
    id,
    entityType,
    subType: 'section_drafted',
    name,
    sectionId,
    sectionTitle: target.title,
    allDrafted,
  };
  return announceEntity(context, result);
}

/** `target` is one of `sections`. Answers whether it was the last that was pending. */
export function storeSection(
  document: Pick<DocumentRow, 'id' | 'content' | 'draftContent' | 'lifecycle'>,
  sections: OutlineSection[],
  target: OutlineSection,
  markdown: string,
  origin: Partial<ReturnType<typeof originOf>> = {},
): boolean {
  // The text in the editor that is not yet saved, if there is one, is the base for the new
  // section. Starting from the saved content instead would drop what the owner has just typed.
  const { id, draftContent } = document;
  const prior = normalizeMemoryContent(draftContent ?? document.content).document;
  const { blocks, replacesText } = composeSections(prior.blocks, sections, target, markdown);
  // Changes the object inside `sections`, which the check below and `outlineOf` then read. Marking
  // a copy would leave the section pending in the stored outline.
  target.status = 'drafted';
  const allDrafted = sections.every(({ status }) => status !== 'pending');
  // With two of three sections drafted the phase is `drafting`; the third makes it `review`.
  const lifecycle = allDrafted ? 'review' : 'drafting';
  // Text and outline change together; otherwise a section could count as drafted while its text is
  // absent.
  getDb().transaction((tx) => {
    // The owner may have edited the text that goes. An unsaved edit is kept by the write itself.
    if (replacesText && !draftContent)
      saveArtifactVersion(id, document.content, `Before redrafting "${target.title}"`);
    writeArtifactContent(tx, id, { content: JSON.stringify({ ...prior, blocks }) });
    // Without an `origin` the spread adds nothing, and the stored origin stays as it was.
    tx.update(artifacts)
      .set({ ...origin, outline: outlineOf(sections), lifecycle, contentFormat: 'blocknote' })
      .where(eq(artifacts.id, id))
      .run();
  });
  announceStage(document, lifecycle);
  return allDrafted;
}

/**
 * The workspace is part of the query, so a document of another workspace gets the same answer as
 * an id that does not exist. A row without a lifecycle fits no phase and is reported as `none`.
 */
function findDocument(
  id: string,
  { workspaceId }: ToolExecutionContext,
  stages: DocumentLifecycle[],
  neededStage: string,
): DocumentRow | { error: string } {
  const document = getDb()
    .select()
    .from(artifacts)
    .where(and(eq(artifacts.id, id), eq(artifacts.workspaceId, workspaceId)))
    .get();
  if (!document) return { error: `Artifact not found: ${id}` };
  const { lifecycle } = document;
  if (lifecycle && stages.includes(lifecycle)) return document;
  return { error: `Artifact must be in ${neededStage} (current: ${lifecycle ?? 'none'})` };
}

/**
 * Undefined when the stored outline is null or does not fit the schema. The sections come sorted
 * by `order` in an array of their own, so callers may change it without touching the row that was
 * read.
 */
export const sectionsOf = ({ outline }: { outline: unknown }): OutlineSection[] | undefined =>
  DocumentOutlineSchema.safeParse(outline).data?.sections.toSorted((a, b) => a.order - b.order);

/**
 * Serves creation and update alike. On an update the phase is `outline` already, so no lifecycle
 * event follows.
 */
function storeOutline(document: DocumentRow, sections: OutlineSection[], context: ToolExecutionContext) {
  const { id, name } = document;
  const outline = outlineOf(sections);
  getDb()
    .update(artifacts)
    .set({ outline, lifecycle: 'outline', lastModified: timestamp() })
    .where(eq(artifacts.id, id))
    .run();
  announceStage(document, 'outline');
  return announceEntity(context, { id, entityType, subType: 'document_outline', name, outline });
}

/**
 * `before` has to be the row as read before the write. A row read afterwards would carry the new
 * phase already, and the event would never go out.
 */
function announceStage(before: Pick<DocumentRow, 'id' | 'lifecycle'>, lifecycle: DocumentLifecycle): void {
  if (before.lifecycle === lifecycle) return;
  eventBus.emit({ type: 'artifact.lifecycle_changed', artifactId: before.id, lifecycle });
}
