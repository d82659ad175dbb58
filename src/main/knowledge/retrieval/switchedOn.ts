/** What the owner lets agents know. */
import { and, eq, ne } from 'drizzle-orm';
import { knowledgeDocs, memoryItems } from '#main/db/index.ts';

export const isDocOn = () => and(eq(knowledgeDocs.active, true), ne(knowledgeDocs.activationMode, 'never'));

/** Patterns are notes of the program to itself. What is private is only for work on the private route. */
export const isMemoryOn = (isPrivate = false) =>
  and(
    eq(memoryItems.enabled, true),
    ne(memoryItems.type, 'pattern'),
    isPrivate ? undefined : eq(memoryItems.private, false),
  );
