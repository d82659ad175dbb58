/*
 * Puts the engine's run functions within reach of the window as queries, mutations and
 * subscriptions. Each procedure checks its input against a schema and passes it on; the logic of a
 * run stays in the engine. The bases near the top stack their inputs, so a handler finds the run,
 * step or workspace id beside its own fields in one object. Setting a run going takes two calls in
 * a fixed order: one that returns the run, then one that gives its id to the execution engine.
 * Commands without a result of their own go through `succeeding`, which answers once the work has
 * ended without an error.
 */
import { z } from 'zod';
import { executionEngine } from '#main/contracts/engine.ts';
import {
  answerRun,
  approveRemainingSteps,
  approveToolPrompts,
  askAboutCard,
  backfillSummaries,
  countCompletedRuns,
  countRunsByStatus,
  decideStep,
  deleteRun,
  draftReply,
  followRun,
  getRehearsalDetails,
  getRehearsalSummary,
  listBriefNotifications,
  listPendingRuns,
  listRuns,
  listRunSteps,
  listWaitingPeople,
  markBriefNotified,
  openSourceLink,
  preflightRun,
  readRun,
  readStoredRun,
  resumeRun,
  resyncPlaybookNames,
  retryStep,
  saveOutputAsDocument,
  startAgain,
  startRun,
  steerRun,
  watchRun,
} from '#main/engine/index.ts';
import { projectExplainProgress } from '#main/oversight/index.ts';
import { ApprovalPolicySchema } from '#shared/schemas/approvalPolicy.ts';
import { RunStatusSchema } from '#shared/schemas/workflowRun.ts';
import { SourceLinkSchema } from '#shared/schemas/sourceLink.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { procedure, router } from './procedure.ts';

/**
 * Bounds two things: the page size that a caller may ask for, and how many run ids one
 * `markBriefNotified` call may carry.
 */
const MAX_PAGE = 500;
/**
 * A value out of range is refused, not clamped: 0 and 501 both fail, while leaving it out gives
 * 50.
 */
const limit = z.int().min(1).max(MAX_PAGE).default(50);
/**
 * Trimming comes before the length check, so three spaces become an empty string and are refused
 * with this sentence, while "  go on " arrives as "go on".
 */
const words = z.string().trim().min(1, 'Write a few words first.');
/**
 * Stays undefined when left out, so the engine function that receives it decides what that means.
 */
const includeRehearsals = z.boolean().optional();

/**
 * A further `.input` on this base adds fields and does not replace these, which is why `list` can
 * pass one object with both the workspace and the filter to the engine.
 */
const inWorkspace = procedure.input(z.object({ workspaceId: z.string() }));
/**
 * `dryRun` has no default here; an omitted value reaches the two repair functions as undefined.
 */
const repair = inWorkspace.input(z.object({ dryRun: z.boolean().optional() }));
const ofPlaybook = inWorkspace.input(z.object({ playbookId: z.string() }));
const ofRun = procedure.input(z.object({ runId: z.string() }));
/** The origin is the part of the window that the owner has answered in. */
const command = ofRun.input(z.object({ origin: z.string().optional() }));
/**
 * Carries the run id, the optional origin and the step id together, so that `decideStep` and
 * `approveRemainingSteps` can take the whole input as it is.
 */
const stepCommand = command.input(z.object({ stepId: z.string() }));

/**
 * With every field optional, a workspace and a playbook are enough to start a run. The values in
 * `inputs` are unknown: only the shape of a record with string keys is checked here.
 */
const start = z.object({
  agentId: z.string().optional(),
  inputs: z.record(z.string(), z.unknown()).optional(),
  /** The owner has seen the warnings. */
  force: z.boolean().optional(),
  mode: z.enum(['normal', 'rehearsal']).optional(),
  stepMode: z.boolean().optional(),
  model: z.string().optional(),
  approvalPolicy: ApprovalPolicySchema.optional(),
});
/**
 * Only `limit` is filled in when absent. A call with nothing but a workspace reaches `listRuns`
 * with a limit of 50 and no other filter set.
 */
const filter = z.object({
  status: RunStatusSchema.optional(),
  playbookId: z.string().optional(),
  agentId: z.string().optional(),
  search: z.string().optional(),
  includeRehearsals,
  limit,
});
/**
 * The run id is not part of this schema; `draftReply` gets it from `ofRun`, merged into the same
 * object.
 */
const reply = z.object({
  sourceLink: SourceLinkSchema,
  userHint: z.string().optional(),
  feedItemId: z.string().optional(),
});

/** For work that has nothing to answer but that it is done. */
const succeeding =
  <Input>(work: (input: Input) => void | Promise<void>) =>
  async ({ input }: { input: Input }) => {
    // Without the await, a promise that rejects later would already have been answered as a
    // success. Work that returns nothing passes through just as well.
    await work(input);
    // Whatever the work returns is dropped, so it has to throw to let the window know of a
    // refusal.
    return { success: true };
  };

/** Runs: how the owner finds, starts, watches, answers and tidies them. */
export const runsRouter = router({
  list: inWorkspace.input(filter).query(({ input }) => listRuns(input)),
  listPending: inWorkspace.query(({ input }) => listPendingRuns(input.workspaceId)),
  statusCounts: inWorkspace.query(({ input }) => countRunsByStatus(input.workspaceId)),
  completedCounts: inWorkspace.query(({ input }) => countCompletedRuns(input.workspaceId)),
  listBriefNotifications: procedure
    .input(z.object({ workspaceId: z.string().optional() }).optional())
    .query(({ input }) => listBriefNotifications(input?.workspaceId ?? DEFAULT_WORKSPACE_ID)),
  markBriefNotified: procedure
    .input(z.object({ runIds: z.array(z.string()).max(MAX_PAGE) }))
    .mutation(succeeding(({ runIds }) => markBriefNotified(runIds))),

  getById: procedure.input(z.object({ id: z.string() })).query(({ input }) => readRun(input.id) ?? null),
  getSteps: ofRun.query(({ input }) => listRunSteps(input.runId)),
  explainProgress: ofRun.query(({ input }) => projectExplainProgress(input)),
  getRehearsalSummary: ofRun.query(({ input }) => getRehearsalSummary(input.runId)),
  getRehearsalDetails: ofRun.query(({ input }) => getRehearsalDetails(input.runId)),
  onProgress: ofRun.subscription(({ input, signal }) => followRun(input.runId, signal)),
  watch: ofRun.subscription(({ input, signal }) => watchRun(input.runId, signal)),
  getStored: ofRun.query(({ input }) => readStoredRun(input.runId)),

  preflight: ofPlaybook.query(({ input }) => preflightRun(input)),
  start: ofPlaybook.input(start).mutation(async ({ input }) => {
    // If this throws, the engine below is never called and the window gets the error.
    const run = await startRun(input);
    // This is a different `startRun` from the one above: it takes only the id of the run. Its
    // result is not awaited, so the window gets the run back at once and follows it through
    // `onProgress` or `watch`.
    executionEngine.startRun(run.runId);
    return run;
  }),
  startAgain: ofRun.mutation(async ({ input }) => {
    // The id that goes in names the earlier run; the id to use from here on is the one in the
    // answer.
    const run = await startAgain(input.runId);
    // Takes the id from the returned run and not from the input, for the same two-step start as in
    // `start`.
    executionEngine.startRun(run.runId);
    return run;
  }),
  cancel: ofRun.mutation(succeeding(({ runId }) => executionEngine.cancelRun(runId))),
  resume: ofRun.mutation(succeeding(({ runId }) => resumeRun(runId))),
  retryStep: ofRun
    .input(z.object({ stepId: z.string().optional(), note: z.string().optional() }))
    .mutation(succeeding(({ runId, stepId, note }) => retryStep(runId, stepId, note))),

  approve: stepCommand
    .input(z.object({ approved: z.boolean(), seen: z.string().optional() }))
    .mutation(succeeding(decideStep)),
  /** A run waits between its steps at the same gate as for an approval. */
  advanceStep: stepCommand.mutation(succeeding((input) => decideStep({ ...input, approved: true }))),
  approveAll: stepCommand.mutation(succeeding(approveRemainingSteps)),
  approveTools: command.mutation(succeeding(approveToolPrompts)),
  provideInput: command
    .input(z.object({ inputId: z.string(), answer: z.string() }))
    .mutation(succeeding(answerRun)),
  steer: command.input(z.object({ message: words })).mutation(succeeding(steerRun)),

  openSourceLink: procedure
    .input(z.object({ url: z.string() }))
    .mutation(succeeding(({ url }) => openSourceLink(url))),
  draftReply: ofRun.input(reply).mutation(({ input }) => draftReply(input)),
  askAboutCard: ofRun
    .input(z.object({ question: words }))
    .mutation(({ input }) => askAboutCard(input.runId, input.question)),
  saveOutputAsDocument: inWorkspace
    .input(z.object({ runId: z.string() }))
    .mutation(({ input }) => saveOutputAsDocument(input.runId, input.workspaceId)),

  listWaitingPeople: inWorkspace
    .input(z.union([z.object({ runId: z.string() }), z.object({ playbookId: z.string() })]))
    .query(({ input }) => listWaitingPeople(input.workspaceId, input)),
  delete: ofRun.mutation(({ input }) => deleteRun(input.runId)),
  backfillSummaries: repair
    .input(z.object({ includeRehearsals, limit }))
    .mutation(({ input }) => backfillSummaries(input)),
  resyncPlaybookNames: repair.mutation(({ input }) => resyncPlaybookNames(input)),
});
