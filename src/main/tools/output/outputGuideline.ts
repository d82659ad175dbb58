import { z } from 'zod';
import { getDb, knowledgeDocs, timestamp } from '#main/db/index.ts';
import { normalizeKnowledgeContent } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { parseInput, requiredText } from '../support/parseInput.ts';
import { activationMode, type OutputOperation } from './outputKinds.ts';

const GuidelinePayload = z.object({ name: requiredText, rule: requiredText, activationMode });

export const outputGuidelineImpl: OutputOperation = (payload, context) => {
  const { data, error } = parseInput(GuidelinePayload, payload);
  if (error !== undefined) return { error };
  const id = generateId();
  const now = timestamp();
  getDb()
    .insert(knowledgeDocs)
    .values({
      id,
      workspaceId: context.workspaceId,
      title: data.name,
      content: normalizeKnowledgeContent(data.rule),
      contentFormat: 'blocknote',
      folder: 'Guidelines',
      activationMode: data.activationMode,
      createdAt: now,
      updatedAt: now,
    })
    .run();
  return announceEntity(context, { id, entityType: 'guideline', name: data.name });
};
