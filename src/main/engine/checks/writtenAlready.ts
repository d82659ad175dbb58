import { and, eq, gte, inArray, ne, sql, type SQL } from 'drizzle-orm';
import {
  connections,
  getDb,
  rowCount,
  runCommands,
  runSteps,
  timestamp,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { hasWorkReadOutside, markWork } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { localDate } from '#shared/localDate.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { connectionIdOfTool } from '#shared/toolNames.ts';
import { toolFacts } from '#shared/tools/index.ts';
import { readStepEvents } from '../loop/stepRow.ts';
import { addresseesOf, answeredMessage } from '../outward/sendIdentity.ts';
import type { RunRow } from '../runs.ts';
import { callsHeldBack, questionOf, type HeldCall } from './heldBack.ts';
import { runsWithMessages } from './heldMessages.ts';

const { workspaceId: ofWorkspace } = runs;

/**
 * What a job must not write once more: it finds the same unanswered mail each time, as do the other jobs. Rooms hear of
 * no work but their own.
 */
export function writtenAlready({
  id: runId,
  workspaceId,
  playbookId: job,
  roomId,
  mode,
}: RunRow): string | undefined {
  if (!job || mode === 'rehearsal') return undefined;
  const linesOf = (found: RunRow[], callsIn: (events: AgentEvent[], run: RunRow) => HeldMessageCall[]) => {
    const lines = found.flatMap((run) =>
      callsIn(readStepEvents(run.id), run).flatMap((call) => lineOf(call, run.startTime) ?? []),
    );
    return [...new Set(lines)].join('\n');
  };
  // The plus keeps SQLite off all that the room or the job has ever done.
  const ofPlace = roomId ? sql`+${runs.roomId} = ${roomId}` : sql`+${runs.roomId} IS NULL`;
  const earlier = runsWithMessages(workspaceId, ofPlace, ne(runs.id, runId));
  const waiting = linesOf(earlier, (events, { playbookId }) =>
    callsHeldBack(events).filter(
      // A reminder of one job says something else than that of another.
      (call) => !isAccountGone(call) && (playbookId === job || answeredMessage(call.input)),
    ),
  );
  const ofJob = earlier.filter(({ playbookId }) => playbookId === job);
  const asked = waitingOf(ofJob, (call) => questionOf(call) && `“${questionOf(call)}”`);
  // A stranger's words may stand in a question that was asked about them.
  if (asked && ofJob.some(({ id }) => hasWorkReadOutside(id))) markWork(workspaceId, runId);
  const changes = waitingOf(ofJob, ({ result: { tool } }) =>
    toolFacts(tool)?.setsUp === 'a_change' ? tool : undefined,
  );
  const declined = linesOf(runsDecided(workspaceId, ofPlace), declinedAnswers);
  const text = [
    waiting &&
      `These messages wait on Home for the owner's approval. Write none of them anew; only what tells of its own day, such as that day's hours, is another message each time:\n${waiting}`,
    asked &&
      `These questions wait on Home for the owner's answer. Ask none of them anew, and leave undone what they decide, unless he has told it since:\n${asked}`,
    changes &&
      `These changes of the owner's workflows, such as turning this job off, wait on Home for his yes. Ask for none of them anew:\n${changes}`,
    declined && `These answers the owner did not want sent. Write no other to the same message:\n${declined}`,
  ].filter(Boolean);
  return text.length > 0 ? `# Written already\n${text.join('\n\n')}` : undefined;
}

/** A line for each held call of which there is something to say. */
const waitingOf = (found: RunRow[], say: (call: HeldCall) => string | undefined): string =>
  found
    .flatMap(({ id, startTime }) =>
      callsHeldBack(readStepEvents(id)).flatMap((call) => {
        const said = say(call);
        return said ? `- ${localDate(new Date(startTime))}: ${said}` : [];
      }),
    )
    .join('\n');

/** It can never leave. Connected anew, the account has the same mail, which needs an answer then. */
function isAccountGone({ result }: HeldCall): boolean {
  const connectionId = connectionIdOfTool(result.tool);
  return connectionId !== undefined && rowCount(connections, eq(connections.id, connectionId)) === 0;
}

const REMEMBERED_FOR_MS = 30 * 24 * 60 * 60 * 1000;

/** Runs in which the owner was asked something lately and has declined. */
const runsDecided = (workspaceId: string, ofPlace: SQL): RunRow[] =>
  getDb()
    .select()
    .from(runs)
    .where(
      and(
        inArray(
          runs.id,
          getDb()
            .select({ id: runCommands.runId })
            .from(runCommands)
            .where(
              and(
                gte(runCommands.createdAt, timestamp(Date.now() - REMEMBERED_FOR_MS)),
                eq(runCommands.type, 'provide_input'),
              ),
            ),
        ),
        eq(sql`+${ofWorkspace}`, workspaceId),
        ofPlace,
        // Few are, and their logs are long.
        sql`EXISTS (SELECT 1 FROM ${runSteps} WHERE ${runSteps.runId} = ${runs.id} AND instr(${runSteps.eventLog}, '"declined":true') > 0)`,
      ),
    )
    .all();

/** His no holds for the message that was answered, and for nothing that comes again, such as a weekly reminder. */
function declinedAnswers(events: AgentEvent[]): HeldMessageCall[] {
  const inputs = new Map(
    events.flatMap((event) => (event.type === 'tool_call' ? [[event.id, event.input]] : [])),
  );
  const declined = new Map<string, HeldMessageCall>();
  for (const event of events) {
    if (event.type !== 'tool_result' || (event.outcome !== 'ok' && !event.declined)) continue;
    const input = inputs.get(event.id);
    const message = answeredMessage(input);
    if (!message || !isRecord(input)) continue;
    if (event.declined) declined.set(message, { input, addressees: addresseesOf(input) });
    else declined.delete(message);
  }
  return [...declined.values()];
}

type HeldMessageCall = Pick<HeldCall, 'input' | 'addressees'>;

/** Without its words, in which a stranger's may stand. */
function lineOf({ input, addressees }: HeldMessageCall, at: string): string | undefined {
  const answers = answeredMessage(input);
  return addressees.length > 0
    ? `- ${localDate(new Date(at))}, to ${addressees.join(', ')}${answers ? `, in answer to message ${answers}` : ''}`
    : undefined;
}
