/*
 * Describes a playbook under construction and refuses one that would ask questions with nobody
 * there to answer. Once the fields have parsed, the draft's inputs and trigger go to
 * `promptParamsOnUnattendedTrigger`, and the names it returns are worded into a single issue.
 */
import { z } from 'zod';
import { PlaybookFinalOutputSchema, PlaybookOutputDefSchema } from './playbookOutput.ts';
import { PlaybookParamSchema, promptParamsOnUnattendedTrigger } from './playbookParam.ts';
import { ParsedStepSchema } from './playbookStep.ts';
import { TriggerConfigSchema } from './triggerConfig.ts';

/**
 * Expects at least one name; an empty list would get the plural text with a gap in it. The tests
 * compare both texts word for word.
 */
function unanswerable(names: readonly string[]): string {
  const list = names.join(', ');
  return names.length === 1
    ? `This workflow runs on a schedule, so no one is present to answer a question about ${list}. Give it a value now, take the value from an earlier step, or remove it.`
    : `This workflow runs on a schedule, so no one is present to answer questions about ${list}. Give them values now, take the value from an earlier step, or remove them.`;
}

/** The playbook that an authoring session is working on. */
export const PlaybookDraftSchema = z
  .object({
    name: z.string().min(1),
    description: z.string(),
    instructions: z.string(),
    steps: z.array(ParsedStepSchema).optional(),
    trigger: TriggerConfigSchema.optional(),
    guardrails: z.array(z.string()).optional(),
    defaultAgentId: z.string().optional(),
    inputs: z.array(PlaybookParamSchema).optional(),
    outputSchema: z.array(PlaybookOutputDefSchema).optional(),
    sourceUrls: z.array(z.string()).optional(),
    finalOutput: PlaybookFinalOutputSchema.optional(),
    sampleOutput: z.string().optional(),
  })
  .superRefine((draft, ctx) => {
    // The inputs have been parsed by now, so `kind` and `required` hold their defaults. A required
    // prompt with the default 'EU', 0 or false is not named, but one with an empty string is.
    const names = promptParamsOnUnattendedTrigger(draft.inputs ?? [], draft.trigger);
    if (names.length > 0) ctx.addIssue({ code: 'custom', path: ['inputs'], message: unanswerable(names) });
  });
export type PlaybookDraft = z.infer<typeof PlaybookDraftSchema>;
