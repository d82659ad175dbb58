/** Outlines as a model sends and changes them. */
import { z } from 'zod';
import { number, oneOf, orNull, textOrEmpty, textsOrOne, wantedText } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import type { DocumentOutline, OutlineSection } from '#shared/schemas/artifact.ts';

const ChangesSchema = z.object({
  title: textOrEmpty,
  description: orNull(z.string()).describe('What it covers, in a sentence'),
  keyPoints: orNull(textsOrOne).describe('What it must say'),
  dataSources: orNull(textsOrOne),
});

/** A title alone is a section, too. */
export const SectionSchema = z.preprocess(
  (value) => (typeof value === 'string' ? { title: value } : value),
  ChangesSchema.extend({ title: wantedText }),
);

export const OutlineOperationSchema = z.object({
  op: oneOf(['add', 'remove', 'reorder', 'edit']),
  sectionId: textOrEmpty,
  afterSectionId: textOrEmpty.describe('add: default the end'),
  toIndex: orNull(number).describe('reorder: from 0'),
  section: orNull(ChangesSchema).describe('add, edit'),
});

export const newSection = (given: z.infer<typeof ChangesSchema>): OutlineSection => ({
  id: generateId(),
  title: given.title.trim() || 'Untitled section',
  description: given.description ?? '',
  keyPoints: given.keyPoints ?? [],
  dataSources: given.dataSources ?? [],
  status: 'pending',
  order: 0,
});

export const outlineOf = (sections: OutlineSection[]): DocumentOutline => ({
  sections: sections.map((section, order) => ({ ...section, order })),
});

/** Changes the list in place. Answers the refusal, if there is one. */
export function applyOutlineOperation(
  sections: OutlineSection[],
  { op, sectionId, afterSectionId, toIndex, section }: z.infer<typeof OutlineOperationSchema>,
): string | undefined {
  const placeOf = (wanted: string) => sections.findIndex(({ id }) => id === wanted);
  if (op === 'add') {
    if (!section?.title) return 'add operation requires section.title';
    if (afterSectionId && placeOf(afterSectionId) < 0) return `Section not found: ${afterSectionId}`;
    sections.splice(afterSectionId ? placeOf(afterSectionId) + 1 : sections.length, 0, newSection(section));
    return undefined;
  }
  if (!sectionId) return `${op} operation requires sectionId`;
  if (op === 'reorder' && toIndex === undefined) return 'reorder operation requires toIndex';
  const place = placeOf(sectionId);
  const found = sections[place];
  if (!found) return `Section not found: ${sectionId}`;

  if (op === 'edit') {
    const { title, description, keyPoints, dataSources } = section ?? {};
    if (title) found.title = title;
    if (description !== undefined) found.description = description;
    if (keyPoints) found.keyPoints = keyPoints;
    if (dataSources) found.dataSources = dataSources;
  } else {
    sections.splice(place, 1);
    if (op === 'reorder') sections.splice(Math.max(0, toIndex ?? 0), 0, found);
  }
  return undefined;
}
