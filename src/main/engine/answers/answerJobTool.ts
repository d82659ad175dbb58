import { z } from 'zod';
import { markWork } from '#main/lib/index.ts';
import { isMarkedWork } from '#main/runtime/index.ts';
import { defineTool, requiredText } from '#main/tools/index.ts';
import { answerHeldQuestion, listHeldQuestions } from './heldQuestions.ts';

/** A pasted text is no part of an answer. */
const MAX_WORDS_CHARS = 1000;

/** It is there only while a job has a question on Home. */
export const answerJobTool = defineTool({
  name: 'answer_job',
  description:
    'When the owner answers here what a job has asked on Home, hand his answer on. The job then does all that follows, also writing to whoever waits for it: do none of that here.',
  input: z.object({
    id: requiredText,
    answer: requiredText.optional().describe('Plain without this chat. Left out, you get the question'),
  }),
  sideEffects: 'internal_write',
  riskLevel: 'low',
  mockResponse: { status: 'The job goes on with this answer.' },
  run({ id, answer }, { workspaceId, task }) {
    const asked = listHeldQuestions(workspaceId).find((one) => one.id === id);
    if (!asked) return { error: 'This question no longer waits: the owner has answered it, or removed it.' };
    const { job, question, isOutside } = asked;
    if (!answer) {
      if (isOutside && task.sessionId) markWork(workspaceId, task.sessionId, task);
      return { job, question };
    }
    // What a stranger's text has made of the chat must not pass for the owner's answer, so his own words go with it.
    const said = task.userMessage?.slice(0, MAX_WORDS_CHARS).toWellFormed();
    const isMarked = isMarkedWork(task);
    const given = said ? { answer: said, meaning: answer } : { answer };
    const run = answerHeldQuestion(workspaceId, id, given);
    if (run && isMarked) markWork(workspaceId, run.runId);
    return {
      status: `“${job}” goes on with this answer by itself. What it writes to others comes to Home for the owner's approval: tell him so.`,
    };
  },
});
