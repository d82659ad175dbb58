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

/** What is still open the planner has to change, and mostly it has said so in the conversation. */
const stuckPrompt = (unresolved: number): string =>
  unresolved === 0
    ? 'The plan is not complete, and it is not clear what is missing. Recompile to let the planner try again, or check your connections.'
    : 'The plan cannot be carried out like this. Tell the planner what you would like instead, or recompile to let it try again.';

/** The questions of a stored compile result that the owner should see; never none while it waits for input. */
export function selectDisplayCompileQuestions(compileResult: unknown): CompileQuestion[] {
  if (!isRecord(compileResult)) return [];
  const questions = Array.isArray(compileResult.questions) ? compileResult.questions.filter(isQuestion) : [];
  const shown = questions.filter((question) => compileQuestionAudience(question) === 'user');
  if (shown.length > 0 || compileResult.status !== 'needs_input') return shown;
  return [{ id: COMPILE_BLOCKED_QUESTION_ID, prompt: stuckPrompt(questions.length), audience: 'user' }];
}
