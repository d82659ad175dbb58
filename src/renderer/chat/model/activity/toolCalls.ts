import { isRecord } from '#shared/isRecord.ts';
import type { ToolArgCoercion } from '#shared/schemas/agentEvent.ts';
import type { ActivityState, PlanStep, ToolCallEntry, ToolCallStatus } from './activityState.ts';

/** The calls with one changed; undefined when none of them is meant. */
type Change = (calls: ToolCallEntry[]) => ToolCallEntry[] | undefined;

const activeStep = ({ plan, activePlanIndex }: ActivityState): PlanStep | undefined =>
  plan?.[activePlanIndex];

const replaceStep = (state: ActivityState, step: PlanStep, toolCalls: ToolCallEntry[]): ActivityState => ({
  ...state,
  plan: state.plan?.map((other) => (other === step ? { ...step, toolCalls } : other)) ?? null,
});

/** Looks for the call that a change is about: in the active plan step, the other steps, then outside the plan. */
export function changeToolCall(state: ActivityState, change: Change): ActivityState | undefined {
  const active = activeStep(state);
  const others = state.plan?.filter((step) => step !== active) ?? [];
  for (const step of active ? [active, ...others] : others) {
    const toolCalls = change(step.toolCalls);
    if (toolCalls) return replaceStep(state, step, toolCalls);
  }
  const toolCalls = change(state.toolCalls);
  return toolCalls && { ...state, toolCalls };
}

/** A new call belongs to the active plan step, if there is one. */
export function addToolCall(state: ActivityState, entry: ToolCallEntry): ActivityState {
  const active = activeStep(state);
  const added = active
    ? replaceStep(state, active, active.toolCalls.concat([entry]))
    : { ...state, toolCalls: state.toolCalls.concat([entry]) };
  const node = { kind: 'action', tool: entry.tool, id: entry.id } as const;
  return { ...added, narration: state.narration.concat([node]) };
}

const indexById = (calls: ToolCallEntry[], id: string | undefined): number =>
  id === undefined ? -1 : calls.findLastIndex((call) => call.id === id);

/** Gives a result to the call with that id, else to the latest running call of the tool. */
export function pairToolResult(
  calls: ToolCallEntry[],
  tool: string,
  output: unknown,
  id?: string,
  { failed = false, declined = false }: { failed?: boolean; declined?: boolean } = {},
): { calls: ToolCallEntry[]; found: boolean } {
  const byId = indexById(calls, id);
  const index =
    byId === -1 ? calls.findLastIndex((call) => call.tool === tool && call.status === 'running') : byId;
  const entry = calls[index];
  if (!entry) return { calls, found: false };

  const { error, name } = isRecord(output) ? output : {};
  const errorMessage = typeof error === 'string' ? error : undefined;
  const paired: ToolCallEntry = {
    ...entry,
    result: output,
    status: errorMessage !== undefined || failed ? 'error' : 'done',
    errorMessage,
    ...(declined && { declined }),
    entityName: name === undefined || name === null ? entry.entityName : String(name as string),
  };
  return { calls: calls.with(index, paired), found: true };
}

/** Pairs a result wherever its call stands. The id decides over all lists before the tool's name does. */
export function receiveToolResult(
  state: ActivityState,
  result: { tool: string; output: unknown; id?: string; failed?: boolean; declined?: boolean },
): ActivityState {
  const pair =
    (id: string | undefined): Change =>
    (calls) => {
      if (id !== undefined && indexById(calls, id) === -1) return undefined;
      const paired = pairToolResult(calls, result.tool, result.output, id, result);
      return paired.found ? paired.calls : undefined;
    };
  const byId = result.id === undefined ? undefined : changeToolCall(state, pair(result.id));
  return byId ?? changeToolCall(state, pair(undefined)) ?? state;
}

/** Moves a call on; undefined when no call of that tool has the status that it should leave. */
export function transitionToolStatus(
  state: ActivityState,
  tool: string,
  id: string | undefined,
  fromStatus: ToolCallStatus,
  toStatus: ToolCallStatus,
): ActivityState | undefined {
  return changeToolCall(state, (calls) => {
    const waiting = (call: ToolCallEntry) => call.status === fromStatus;
    const byId = id === undefined ? -1 : calls.findIndex((call) => call.id === id && waiting(call));
    // Another call of the same tool may still wait for its turn.
    const isUnnamed = (call: ToolCallEntry) => id === undefined || call.id === undefined;
    const index =
      byId === -1
        ? calls.findLastIndex((call) => call.tool === tool && waiting(call) && isUnnamed(call))
        : byId;
    const entry = calls[index];
    return entry && calls.with(index, { ...entry, status: toStatus });
  });
}

/** What the owner has made of the call. */
export const withInput =
  (id: string | undefined, input: unknown): Change =>
  (calls) => {
    const index = indexById(calls, id);
    const entry = calls[index];
    return entry && calls.with(index, { ...entry, input });
  };

export const tagLatest =
  (tool: string, coercions: ToolArgCoercion[]): Change =>
  (calls) => {
    const index = calls.findLastIndex((call) => call.tool === tool);
    const entry = calls[index];
    return entry && calls.with(index, { ...entry, coercions: [...(entry.coercions ?? []), ...coercions] });
  };

/** Every call of an activity: those outside the plan, then those of its steps. */
export const collectToolCalls = ({
  toolCalls,
  plan,
}: Pick<ActivityState, 'toolCalls' | 'plan'>): ToolCallEntry[] =>
  plan ? [...toolCalls, ...plan.flatMap((step) => step.toolCalls)] : toolCalls;

/** Puts the prose told last before the calls that are only requested: it is reported after them. */
export function proseBeforeRequests(state: ActivityState): ActivityState {
  const { narration } = state;
  const calls = collectToolCalls(state);
  const prose = narration.at(-1);
  const end = narration.length - 1;
  let start = end;
  for (; start > 0; start--) {
    const node = narration[start - 1];
    if (node?.kind !== 'action' || calls[indexById(calls, node.id)]?.status !== 'requested') break;
  }
  if (!prose || start === end) return state;
  return { ...state, narration: narration.slice(0, start).concat([prose], narration.slice(start, end)) };
}
