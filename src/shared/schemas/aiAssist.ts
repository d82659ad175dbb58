import { z } from 'zod';

export const AI_ASSIST_ACTIONS = [
  'improve_writing',
  'fix_grammar',
  'make_shorter',
  'make_longer',
  'make_professional',
  'summarize',
  'custom',
] as const;
export type AiAssistAction = (typeof AI_ASSIST_ACTIONS)[number];

export const AiAssistInputSchema = z.object({
  artifactId: z.string(),
  action: z.enum(AI_ASSIST_ACTIONS),
  customPrompt: z.string().optional(),
  selection: z.string().optional(),
  /** The result is only shown, as a continuation is: it does not become the document's draft. */
  previewOnly: z.boolean().optional(),
});
export type AiAssistInput = z.infer<typeof AiAssistInputSchema>;

export const BlockEditInputSchema = z.object({
  artifactId: z.string(),
  originGhostBlockId: z.string(),
  targetBlockId: z.string(),
  /** The window's live document, unsaved edits included. */
  expectedContent: z.string(),
  replacementBlocks: z.array(z.unknown()),
});
export type BlockEditInput = z.infer<typeof BlockEditInputSchema>;
