import { z } from 'zod';
import { isRecord } from '../isRecord.ts';
import { FieldSourcePolicySchema } from './toolContract.ts';

/** Something the compiler needs to know before it can go on. */
export const CompileQuestionSchema = z.object({
  id: z.string(),
  prompt: z.string(),
  target: z
    .object({
      operationId: z.string().optional(),
      toolName: z.string().optional(),
      field: z.string().optional(),
    })
    .optional(),
  /** The planner answers its own questions by changing the plan; without a mark the owner is asked. */
  audience: z.enum(['planner', 'user']).optional(),
  /** What the owner might answer, from what the workspace already knows. */
  suggestedValues: z
    .array(z.object({ value: z.string(), label: z.string(), description: z.string() }))
    .optional(),
  sourcePolicy: FieldSourcePolicySchema.optional(),
  repairTool: z.string().optional(),
  repairHint: z.string().optional(),
});
export type CompileQuestion = z.infer<typeof CompileQuestionSchema>;

/** The id of the question shown when the compiler is stuck without one for the owner. */
export const COMPILE_BLOCKED_QUESTION_ID = 'compile_blocked';

export function compileQuestionAudience(question: Pick<CompileQuestion, 'audience'>): 'planner' | 'user' {
  return question.audience === 'planner' ? 'planner' : 'user';
}

/** The id is all that is checked: the rest was, when the compile result was stored. */
function isQuestion(value: unknown): value is CompileQuestion {
  return isRecord(value) && typeof value.id === 'string';
}

/** Something has to be connected before the plan can work. */
export const asksForConnection = ({ id }: Pick<CompileQuestion, 'id'>): boolean =>
  id === 'tool_health' || id === 'search_tool';

/** What stands in the way, for questions that are put to the planner in its own terms. */
const IN_THE_WAY: Partial<Record<string, string>> = {
  books:
    'A workflow cannot enter anything in your books or pay. A room with your accounting service can: it reads receipts, and enters each one after your yes.',
  recipient_missing: 'The plan sends a message, but not to anybody yet. Tell the planner who gets it.',
  delivery_missing: 'The plan does not send its result yet. Tell the planner who gets it.',
};

const stuckPrompt = (open: readonly CompileQuestion[]): string =>
  open.length === 0
    ? 'The plan is not complete, and it is not clear what is missing. Tell the planner more, or let it try again.'
    : (open.map(({ id }) => IN_THE_WAY[id]).find(Boolean) ??
      'The plan cannot be carried out like this. Tell the planner what you would like instead, or let it try again.');

/** The questions of a stored compile result that the owner should see; never none while it waits for input. */
export function selectDisplayCompileQuestions(compileResult: unknown): CompileQuestion[] {
  if (!isRecord(compileResult)) return [];
  const questions = Array.isArray(compileResult.questions) ? compileResult.questions.filter(isQuestion) : [];
  const shown = questions.filter((question) => compileQuestionAudience(question) === 'user');
  if (shown.length > 0 || compileResult.status !== 'needs_input') return shown;
  return [{ id: COMPILE_BLOCKED_QUESTION_ID, prompt: stuckPrompt(questions), audience: 'user' }];
}
