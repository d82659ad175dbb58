/*
 * Stores a standing rule as a knowledge document in the guidelines folder, after checking only its
 * shape; the rule's text is not verified for links as that of a context file is.
 */
import { z } from 'zod';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { requiredText } from '../support/parseInput.ts';
import {
  activationFor,
  activationMode,
  readPayload,
  refuseUnfit,
  type OutputOperation,
} from './outputKinds.ts';

const GuidelinePayload = z.object({ name: requiredText, rule: requiredText, activationMode });

export const refuseGuideline = refuseUnfit(GuidelinePayload);

export const outputGuidelineImpl: OutputOperation = (payload, context) => {
  const { data, error } = readPayload(GuidelinePayload, payload);
  if (error !== undefined) return { error };
  // The folder is fixed here because it is what makes the text a rule. A wish for "always" is
  // lowered to "when_relevant" if the owner neither approved nor is present.
  const { id } = addKnowledgeDoc({
    workspaceId: context.workspaceId,
    title: data.name,
    content: data.rule,
    folder: KNOWLEDGE_FOLDERS.guidelines,
    activationMode: activationFor(context, data.activationMode),
  });
  return announceEntity(context, { id, entityType: 'guideline', name: data.name });
};
