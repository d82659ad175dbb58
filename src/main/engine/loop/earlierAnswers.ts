import { and, desc, eq, sql } from 'drizzle-orm';
import { getDb, runCommands, timestamp } from '#main/db/index.ts';
import { isBrowserToolName } from '#shared/browser/tools.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { ASKING_TOOLS } from '#shared/tools/index.ts';
import { consumeCommand, type RunCommand } from '../answers/runCommands.ts';
import { listPendingSends } from '../outward/sendRecords.ts';
import type { RunRow } from '../runs.ts';

/**
 * A run that goes on after a crash asks again what it had asked before, under a new id. The owner's answer to the
 * first question still holds, as long as the call that asked has no result.
 */

type Panel = AgentEventOf<'ui_panel'>;
type Call = AgentEventOf<'tool_call'>;

export interface OpenQuestion {
  panel: Panel;
  call: Call;
}

/** The questions of the earlier attempt whose calls never came to a result. */
export function openQuestions(events: readonly AgentEvent[]): OpenQuestion[] {
  const calls: Call[] = [];
  const questions: OpenQuestion[] = [];
  for (const event of events) {
    if (event.type === 'tool_call') calls.push(event);
    if (event.type === 'tool_result') {
      const index = calls.findIndex(({ id }) => id === event.id);
      if (index >= 0) calls.splice(index, 1);
    }
    if (event.type === 'ui_panel' && event.blocking) {
      const call = calls.findLast(({ tool }) => tool === event.props.toolName) ?? calls.at(-1);
      if (call) questions.push({ panel: event, call });
    }
  }
  return questions.filter(({ call }) => calls.includes(call));
}

/** The results that the owner's stored answers give to the calls that asked for them. */
export function resultsFromAnswers(
  runId: string,
  questions: readonly OpenQuestion[],
): AgentEventOf<'tool_result'>[] {
  return questions.flatMap(({ panel, call }) => {
    const command = ASKING_TOOLS.has(call.tool) ? storedAnswer(runId, panel.inputId) : undefined;
    if (!command) return [];
    consumeCommand(command.id);
    const output = parseAnswer(String(command.payload?.answer));
    return [{ type: 'tool_result', tool: call.tool, id: call.id, output, durationMs: 0, outcome: 'ok' }];
  });
}

/**
 * Stores the owner's earlier answer anew for a question that is asked again, so that its gate finds it there. That
 * takes the question off the list: whoever asks a third time wants a new answer.
 */
export function answerAgain(run: RunRow, questions: OpenQuestion[], panel: Panel): void {
  const earlier = questions.filter((question) => isSameQuestion(question.panel, panel));
  for (const question of earlier) questions.splice(questions.indexOf(question), 1);
  if (earlier.length === 0 || isInDoubt(run)) return;
  const [command] = earlier.flatMap(({ panel: { inputId }, call }) => {
    // The page for which a click was approved is gone.
    const answer = isBrowserToolName(call.tool) ? undefined : storedAnswer(run.id, inputId);
    return answer && (answer.consumedAt === null || isOnRecord(call.tool)) ? answer : [];
  });
  if (!command) return;
  const db = getDb();
  db.transaction(() => {
    consumeCommand(command.id);
    const id = generateId();
    db.insert(runCommands)
      .values({
        ...command,
        id,
        payload: { ...command.payload, inputId: panel.inputId },
        createdAt: timestamp(),
        consumedAt: null,
        dedupeKey: `${run.id}:provide_input:${id}`,
      })
      .run();
  });
}

/** Of a connection's call it is known whether it was handed over. Any other may have been made once it was approved. */
const isOnRecord = (tool: string): boolean => tool.startsWith('mcp_');

/** An approval must not be used again for an act that may have happened already. */
const isInDoubt = ({ id, workspaceId }: RunRow): boolean => listPendingSends(workspaceId, id).length > 0;

/** Also one that was handed over: the process ended before anything came of it. */
export const storedAnswer = (runId: string, inputId: string): RunCommand | undefined =>
  getDb()
    .select()
    .from(runCommands)
    .where(
      and(
        eq(runCommands.runId, runId),
        eq(runCommands.type, 'provide_input'),
        sql`${runCommands.payload} ->> 'inputId' = ${inputId}`,
      ),
    )
    .orderBy(desc(runCommands.commandSeq))
    .get();

const isSameQuestion = (a: Panel, b: Panel): boolean =>
  a.panelType === b.panelType && sortedJson(a.props) === sortedJson(b.props);

const sortedJson = (value: unknown): string =>
  JSON.stringify(value, (_key, part: unknown) =>
    isRecord(part) ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1))) : part,
  );

function parseAnswer(answer: string): unknown {
  try {
    return JSON.parse(answer);
  } catch {
    return answer;
  }
}
