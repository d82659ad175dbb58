import type { AgentTask } from '#main/contracts/agents.ts';
import { markItemsSeen, toolRegistry } from '#main/tools/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import type { PreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { addresseesOf, emailAddressesIn } from '../outward/sendIdentity.ts';

const log = createLogger('run-follow-up');

type Call = { input: Record<string, unknown>; result: AgentEventOf<'tool_result'> };

function callsOf(events: readonly AgentEvent[]): Call[] {
  const inputs = new Map(
    events.flatMap((event) => (event.type === 'tool_call' ? [[event.id, event.input]] : [])),
  );
  return events.flatMap((event) => {
    const input = event.type === 'tool_result' ? inputs.get(event.id) : undefined;
    return event.type === 'tool_result' && isRecord(input) ? { input, result: event } : [];
  });
}

/** The people who have got something of the run, without those who are still to get it. */
function peopleServed(calls: readonly Call[]): Set<string> {
  const served = new Set<string>();
  const waiting = new Set<string>();
  for (const { input, result } of calls) {
    if (toolRegistry.getSideEffects(result.tool) !== 'external_send') continue;
    for (const person of addresseesOf(input)) {
      const isServed = result.outcome === 'ok' || result.declined;
      (isServed ? served : waiting).add(person);
      if (isServed) waiting.delete(person);
    }
  }
  return served.difference(waiting);
}

/** What the run has made to-dos about. */
const thingsWithTodo = (calls: readonly Call[]): Set<unknown> =>
  new Set(
    calls.flatMap(({ input: { kind, about, payload }, result: { tool, outcome } }) => {
      const thing = about ?? (isRecord(payload) ? payload.about : undefined);
      const isNamed = typeof thing === 'string' || typeof thing === 'number';
      return tool === 'output' && outcome === 'ok' && kind === 'todo' && isNamed ? String(thing) : [];
    }),
  );

/**
 * Remembers what a run has handled, so that the next one leaves it out. When not all of it is done, only the records
 * count whose people have got their message: the others are offered again. So are, once more, those that were left out
 * where others have got their to-do: of ten, an agent may forget two. Never fails.
 */
export function markHandledRecords(
  task: Pick<AgentTask, 'workspaceId' | 'runMode'>,
  { planData }: PreparedPlaybook,
  events: readonly AgentEvent[],
  isDone: boolean,
): void {
  if (task.runMode === 'rehearsal') return;
  try {
    const calls = callsOf(events);
    const served = isDone ? undefined : peopleServed(calls);
    const isHandled = (item: unknown) =>
      !served || emailAddressesIn(JSON.stringify(item)).some((person) => served.has(person));
    const withTodo = thingsWithTodo(calls);
    const closingSteps: readonly Record<string, unknown>[] = planData?.closingSteps ?? [];
    for (const { staticInputs } of closingSteps) {
      const { stream, keyField } = isRecord(staticInputs) ? staticInputs : {};
      const found = calls.flatMap(({ input, result: { tool, outcome, output } }) =>
        tool === 'filter_unseen' && outcome === 'ok' && input.stream === stream && isRecord(output)
          ? [output.unseen].flat()
          : [],
      );
      const hasTodo = (item: unknown) => isRecord(item) && withTodo.has(String(item[textOf(keyField) ?? '']));
      const handled = found.filter(isHandled);
      const items = isDone && handled.some(hasTodo) ? handled.filter(hasTodo) : handled;
      if (items.length > 0) {
        markItemsSeen(task, { stream: textOf(stream) ?? '', keyField: textOf(keyField) ?? '', items });
      }
    }
  } catch (err) {
    log.warn({ err }, 'What a run has handled could not be remembered');
  }
}
