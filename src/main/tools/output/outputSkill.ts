/*
 * Stores instructions for one kind of work in the skills table, after checking only the payload's
 * shape. The instructions are kept both in the editor's form and as the model wrote them.
 */
import { z } from 'zod';
import { getDb, skills, timestamp } from '#main/db/index.ts';
import { normalizeKnowledgeContent } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { SKILL_CATEGORIES } from '#shared/schemas/skill.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { choice, requiredText, textOrEmpty } from '../support/parseInput.ts';
import { readPayload, refuseUnfit, type OutputOperation } from './outputKinds.ts';

const SkillPayload = z.object({
  name: requiredText,
  instructions: requiredText,
  description: textOrEmpty,
  category: choice(SKILL_CATEGORIES, 'general'),
});

export const refuseSkill = refuseUnfit(SkillPayload);

export const outputSkillImpl: OutputOperation = (payload, context) => {
  const { data, error } = readPayload(SkillPayload, payload);
  if (error !== undefined) return { error };
  const id = generateId();
  const now = timestamp();
  // The normalized instructions must come after the spread data, or the raw text would replace
  // them while the format still says "blocknote". The original is kept beside them, so the written
  // text isn't lost in the conversion.
  getDb()
    .insert(skills)
    .values({
      ...data,
      id,
      workspaceId: context.workspaceId,
      instructions: normalizeKnowledgeContent(data.instructions),
      instructionsFormat: 'blocknote',
      instructionsOriginal: data.instructions,
      createdAt: now,
      lastModified: now,
    })
    .run();
  return announceEntity(context, { id, entityType: 'skill', name: data.name });
};
