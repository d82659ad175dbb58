/** Outlines as a model sends and changes them. */
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { DocumentOutline, OutlineSection } from '#shared/schemas/artifact.ts';

/** A scalar as text; anything else counts as not given. */
export const asText = (value: unknown): string =>
  ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : '';

export const asTexts = (value: unknown): string[] =>
  Array.isArray(value) ? value.map((item) => (isRecord(item) ? JSON.stringify(item) : asText(item))) : [];

const membersOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});

export function newSection(given: unknown): OutlineSection {
  const { title, description, keyPoints, dataSources } = isRecord(given)
    ? given
    : membersOf({ title: given });
  return {
    id: generateId(),
    title: asText(title).trim() || 'Untitled section',
    description: asText(description),
    keyPoints: asTexts(keyPoints),
    dataSources: asTexts(dataSources),
    status: 'pending',
    order: 0,
  };
}

export const outlineOf = (sections: OutlineSection[]): DocumentOutline => ({
  sections: sections.map((section, order) => ({ ...section, order })),
});

/** Changes the list in place. Answers the refusal, if there is one. */
export function applyOutlineOperation(sections: OutlineSection[], operation: unknown): string | undefined {
  const { op, sectionId, afterSectionId, toIndex, section } = membersOf(operation);
  const given = membersOf(section);
  const title = asText(given.title).trim();
  const placeOf = (id: unknown) => sections.findIndex((candidate) => candidate.id === asText(id));

  if (op === 'add') {
    if (!title) return 'add operation requires section.title';
    const after = asText(afterSectionId);
    if (after && placeOf(after) < 0) return `Section not found: ${after}`;
    sections.splice(after ? placeOf(after) + 1 : sections.length, 0, newSection(given));
    return undefined;
  }
  if (op !== 'remove' && op !== 'reorder' && op !== 'edit') {
    return `Unknown operation: ${asText(op)}. Valid: add, remove, reorder, edit`;
  }
  if (!asText(sectionId)) return `${op} operation requires sectionId`;
  const newPlace = Number.parseInt(asText(toIndex), 10);
  if (op === 'reorder' && Number.isNaN(newPlace)) return 'reorder operation requires toIndex';
  const place = placeOf(sectionId);
  const found = sections[place];
  if (!found) return `Section not found: ${asText(sectionId)}`;

  if (op === 'edit') {
    if (title) found.title = title;
    if (given.description !== undefined && given.description !== null)
      found.description = asText(given.description);
    if (Array.isArray(given.keyPoints)) found.keyPoints = asTexts(given.keyPoints);
    if (Array.isArray(given.dataSources)) found.dataSources = asTexts(given.dataSources);
  } else {
    sections.splice(place, 1);
    if (op === 'reorder') sections.splice(Math.max(0, newPlace), 0, found);
  }
  return undefined;
}
