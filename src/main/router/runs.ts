import { z } from 'zod';
import { executionEngine } from '#main/contracts/engine.ts';
import { prepareRun } from '#main/engine/index.ts';
import { ApprovalPolicySchema } from '#shared/schemas/approvalPolicy.ts';
import { followRun } from './followRun.ts';
import { insertRunCommand } from './insertRunCommand.ts';
import { procedure, router } from './procedure.ts';

const start = z.object({
  playbookId: z.string(),
  workspaceId: z.string(),
  agentId: z.string().optional(),
  inputs: z.record(z.string(), z.unknown()).optional(),
  /** The owner has seen the warnings. */
  force: z.boolean().optional(),
  mode: z.enum(['normal', 'rehearsal']).optional(),
  stepMode: z.boolean().optional(),
  model: z.string().optional(),
  approvalPolicy: ApprovalPolicySchema.optional(),
});
const ofRun = procedure.input(z.object({ runId: z.string() }));
/** The part of the window that the owner has answered in. */
const answer = procedure.input(z.object({ runId: z.string(), origin: z.string().optional() }));

/** Runs of playbooks: how the owner starts, watches, stops and answers them. */
export const runsRouter = router({
  start: procedure.input(start).mutation(async ({ input: { mode: runMode, ...request } }) => {
    const run = await prepareRun({ ...request, runMode, mode: 'interactive', triggerKind: 'manual' });
    executionEngine.startRun(run.runId);
    return run;
  }),

  cancel: ofRun.mutation(({ input }) => {
    executionEngine.cancelRun(input.runId);
    return { success: true };
  }),

  /** Goes on with a run that was paused, or that an exit has interrupted and nothing resumes by itself. */
  resume: ofRun.mutation(({ input }) => {
    executionEngine.resumeRun(input.runId);
    return { success: true };
  }),

  approve: answer
    .input(z.object({ stepId: z.string(), approved: z.boolean() }))
    .mutation(({ input: { runId, stepId, approved, origin } }) => {
      insertRunCommand({ runId, stepId, type: approved ? 'approve' : 'reject', origin });
      executionEngine.approveStep(runId, stepId, approved);
      return { success: true };
    }),

  provideInput: answer
    .input(z.object({ inputId: z.string(), answer: z.string() }))
    .mutation(({ input: { runId, inputId, answer: text, origin } }) => {
      insertRunCommand({ runId, type: 'provide_input', payload: { inputId, answer: text }, origin });
      executionEngine.provideInput(runId, inputId, text);
      return { success: true };
    }),

  onProgress: ofRun.subscription(({ input, signal }) => followRun(input.runId, signal)),
});
