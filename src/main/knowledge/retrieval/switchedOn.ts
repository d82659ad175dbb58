/** What the owner lets agents know. */
import { and, eq, gte, isNull, ne, or } from 'drizzle-orm';
import { knowledgeDocs, memoryItems } from '#main/db/index.ts';
import { localDate } from '#shared/localDate.ts';

export const isDocOn = () => and(eq(knowledgeDocs.active, true), ne(knowledgeDocs.activationMode, 'never'));

/** What was true until a certain day is told no more from the next one on. */
export const isMemoryTrue = () =>
  or(isNull(memoryItems.holdsUntil), gte(memoryItems.holdsUntil, localDate(new Date())));

/** Patterns are notes of the program to itself. What is private is only for work on the private route. */
export const isMemoryOn = (isPrivate = false) =>
  and(
    eq(memoryItems.enabled, true),
    ne(memoryItems.type, 'pattern'),
    isMemoryTrue(),
    isPrivate ? undefined : eq(memoryItems.private, false),
  );
