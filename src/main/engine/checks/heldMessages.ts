import { and, desc, eq, inArray, isNull, sql, type SQL } from 'drizzle-orm';
import type { HeldMessage } from '#main/contracts/heldMessages.ts';
import { getDb, workflowRuns as runs } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { heldBackMark } from '#main/runtime/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { VerifierVerdict } from '#shared/schemas/verifierVerdict.ts';
import { HELD_BACK_INPUT_KEY, IN_PROGRESS_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { readPreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { readStep, readStepEvents, storedEvents, writeStep } from '../loop/stepRow.ts';
import type { ToolArgs } from '../outward/connectionCall.ts';
import { addresseesOf, answeredMessage, hasReached } from '../outward/sendIdentity.ts';
import { callAllDone } from '../results/notAllDone.ts';
import { writeRun, type RunRow } from '../runs.ts';
import { stateMachine } from '../stateMachine.ts';
import { callsHeldBack, heldBackReason, questionOf, settledBy, type HeldCall } from './heldBack.ts';
import { isAnsweredAlready } from './ownAnswers.ts';

const log = createLogger('held-messages');

const { workspaceId: ofWorkspace, status, dismissedAt, startTime } = runs;

/**
 * Runs that have held something back, for which the owner has not decided yet. The plus keeps SQLite on the index of
 * these few: other runs have ended with errors for years.
 */
export const waitsForYes = (): SQL | undefined =>
  and(sql`+${status} IN ('completed_with_errors', 'failed')`, isNull(dismissedAt), sql`${heldBackMark} = 1`);

const allThatWait = (...conditions: SQL[]): RunRow[] =>
  getDb()
    .select()
    .from(runs)
    .where(and(waitsForYes(), ...conditions))
    .orderBy(desc(startTime))
    .all();

const runsThatWait = (workspaceId: string, ...conditions: SQL[]): RunRow[] =>
  allThatWait(sql`+${ofWorkspace} = ${workspaceId}`, ...conditions);

/** Also of those that ask the owner at this moment, or are still at work. */
export const runsWithMessages = (workspaceId: string, ...conditions: SQL[]): RunRow[] => [
  ...runsThatWait(workspaceId, ...conditions),
  ...getDb()
    .select()
    .from(runs)
    .where(
      and(
        inArray(status, [...IN_PROGRESS_RUN_STATUSES]),
        sql`+${ofWorkspace} = ${workspaceId}`,
        ...conditions,
      ),
    )
    .all(),
];

export const listHeldMessages = (workspaceId: string): HeldMessage[] =>
  runsWithMessages(workspaceId).flatMap(({ id, playbookName, taskTitle }) =>
    callsHeldBack(readStepEvents(id))
      .filter(({ addressees }) => addressees.length > 0)
      .map(({ input, addressees: to }) => ({ job: playbookName || taskTitle || 'A task', to, input })),
  );

/** Who would get no answer if a run, or a job with all its runs, were deleted. */
export function listWaitingPeople(
  workspaceId: string,
  of: { runId: string } | { playbookId: string },
): string[] {
  const isMeant = 'runId' in of ? eq(runs.id, of.runId) : eq(runs.playbookId, of.playbookId);
  const calls = runsWithMessages(workspaceId, isMeant).flatMap(({ id }) => callsHeldBack(readStepEvents(id)));
  return [...new Set(calls.flatMap(({ addressees }) => addressees))];
}

/** Whether all that a run has held back are questions to the owner. */
export function hasOnlyAsked(runId: string): boolean {
  const held = callsHeldBack(readStepEvents(runId));
  return held.length > 0 && held.every((call) => questionOf(call) !== undefined);
}

const LOOK_EVERY_MS = 5 * 60_000;

/**
 * Takes away what has been answered elsewhere, such as in the owner's own mail program, for as long as Tavrin runs: at
 * once what a run has just written in vain.
 */
export function keepHeldMessages(): () => void {
  const look = () =>
    void settleOwnAnswers().catch((err: unknown) =>
      log.error({ err }, 'What waits could not be compared with what the owner has sent'),
    );
  const timer = setInterval(look, LOOK_EVERY_MS).unref();
  eventBus.on('run.completed', look);
  return () => {
    clearInterval(timer);
    eventBus.off('run.completed', look);
  };
}

export async function settleOwnAnswers(): Promise<void> {
  for (const { id, workspaceId, startTime: since } of allThatWait()) {
    for (const { result, input } of callsHeldBack(readStepEvents(id))) {
      if (isRecord(input) && (await isAnsweredAlready(result.tool, input, since)))
        settleAnswered(workspaceId, { by: 'This message has been answered meanwhile', input });
    }
  }
}

/**
 * Whoever has been answered, such as from a chat, must not get the answer as well that a run has held back for the
 * same message. What was written about it to somebody else waits on. Returns the names of the jobs that had one.
 */
export function settleAnswered(
  workspaceId: string,
  { by, input, byRun }: { by: string; input: ToolArgs; byRun?: string | undefined },
): string[] {
  const message = answeredMessage(input);
  if (!message) return [];
  const people = addresseesOf(input);
  const isAnswered = (call: HeldCall): boolean =>
    answeredMessage(call.input) === message && isRecord(call.input) && hasReached(people, call.input);
  return runsThatWait(workspaceId).flatMap((run) => {
    const step = run.id === byRun ? undefined : readStep(run.id);
    if (!step) return [];
    const events = storedEvents(step);
    const answered = callsHeldBack(events).filter(isAnswered);
    if (answered.length === 0) return [];
    const output = `${by}, so this one was not sent.`;
    const sent = answered.flatMap((call) => settledBy(call, { output, outcome: 'rejected', declined: true }));
    const eventLog = [...events, ...sent].map((event) => ({ ...event }));
    getDb().transaction(() => {
      writeStep(step.id, { eventLog });
      endWait(run, events, [...events, ...sent]);
    });
    return run.playbookName || run.taskTitle || [];
  });
}

/** It has ended well, unless something else is missing. */
function endWait(run: RunRow, before: AgentEvent[], after: AgentEvent[]): void {
  const playbook = readPreparedPlaybook(run);
  const reason = (events: AgentEvent[]) => heldBackReason(run, playbook, events, true) ?? '';
  const error = (run.error ?? '').replace(reason(before), () => reason(after)).trim() || null;
  if (reason(after)) return writeRun(run.id, { error });
  const { [HELD_BACK_INPUT_KEY]: _waits, ...inputs } = run.inputs;
  const verdict = run.verifierVerdict as VerifierVerdict | null;
  if (error || verdict?.status === 'failed') return writeRun(run.id, { error, inputs });
  stateMachine.transition(run.id, 'completed', { error, inputs, endTime: run.endTime });
  callAllDone(run.id);
}
