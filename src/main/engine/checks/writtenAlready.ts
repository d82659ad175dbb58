import { and, eq, gte, ne, sql } from 'drizzle-orm';
import { getDb, runCommands, timestamp, workflowRuns as runs } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { localDate } from '#shared/localDate.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { readStepEvents } from '../loop/stepRow.ts';
import { addresseesOf, answeredMessage } from '../outward/sendIdentity.ts';
import type { RunRow } from '../runs.ts';
import { callsHeldBack, type HeldCall } from './heldBack.ts';
import { runsWithMessages } from './heldMessages.ts';

const { workspaceId: ofWorkspace, playbookId, startTime } = runs;

/** What a job that comes again must not write once more: it finds the same unanswered mail each time. */
export function writtenAlready({
  id: runId,
  workspaceId,
  playbookId: job,
  mode,
}: RunRow): string | undefined {
  if (!job || mode === 'rehearsal') return undefined;
  const linesOf = (found: RunRow[], callsIn: (events: AgentEvent[]) => HeldMessageCall[]) => {
    const lines = found.flatMap(({ id, startTime: at }) =>
      callsIn(readStepEvents(id)).flatMap((call) => lineOf(call, at) ?? []),
    );
    return [...new Set(lines)].join('\n');
  };
  // The plus keeps SQLite off all that the job has ever done.
  const earlier = runsWithMessages(workspaceId, sql`+${playbookId} = ${job}`, ne(runs.id, runId));
  const waiting = linesOf(earlier, callsHeldBack);
  const declined = linesOf(runsDecided(workspaceId, job), declinedAnswers);
  const text = [
    waiting &&
      `These messages of earlier runs wait on Home for the owner's approval. Write none of them anew:\n${waiting}`,
    declined && `These answers the owner did not want sent. Write no other to the same message:\n${declined}`,
  ].filter(Boolean);
  return text.length > 0 ? `# Written already\n${text.join('\n\n')}` : undefined;
}

const REMEMBERED_FOR_MS = 30 * 24 * 60 * 60 * 1000;

/** Runs of a job in which the owner was asked something and has answered. */
const runsDecided = (workspaceId: string, job: string): RunRow[] =>
  getDb()
    .select()
    .from(runs)
    .where(
      and(
        eq(playbookId, job),
        gte(startTime, timestamp(Date.now() - REMEMBERED_FOR_MS)),
        eq(sql`+${ofWorkspace}`, workspaceId),
        sql`EXISTS (SELECT 1 FROM ${runCommands} WHERE ${runCommands.runId} = ${runs.id} AND ${runCommands.type} = 'provide_input')`,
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
