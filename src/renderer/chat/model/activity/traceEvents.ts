import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import type { BrowserEvent } from './browserRuns.ts';

type Stored = Record<string, unknown>;

const text = (value: unknown): string => (typeof value === 'string' ? value : '');
const optionalText = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);
const number = (value: unknown): number => (typeof value === 'number' ? value : 0);
const optionalNumber = (value: unknown): number | undefined =>
  typeof value === 'number' ? value : undefined;
const record = (value: unknown): Stored => (isRecord(value) ? value : {});
/** Elements are trusted once the list is one: only this program writes them. */
const list = <Item>(value: unknown): Item[] => (Array.isArray(value) ? (value as Item[]) : []);

const call = ({ tool, input, id }: Stored) => ({ tool: text(tool), input, id: optionalText(id) });

const browser = <Type extends BrowserEvent['type']>(event: Stored) =>
  ({ ...event, holder: text(event.holder), seq: number(event.seq) }) as AgentEventOf<Type>;

/** The events that the activity is made of, with what is read of each. */
const READERS = {
  tool_requested: call,
  tool_call: call,
  call_changed: ({ input, id }: Stored) => ({ input, id: optionalText(id) }),
  tool_result: ({ tool, output, id, outcome, declined }: Stored) => ({
    tool: text(tool),
    output,
    id: optionalText(id),
    // A long result is stored cut off, and then its own error can no longer be read from it.
    ...(typeof outcome === 'string' && outcome !== 'ok' ? { failed: true } : {}),
    ...(declined === true ? { declined } : {}),
  }),
  plan: ({ items }: Stored) => ({
    items: list<unknown>(items).map((item) => {
      const { text: name, status } = isRecord(item) ? item : { text: item };
      return { text: text(name), status: optionalText(status) };
    }),
  }),
  plan_update: ({ index, status }: Stored) => ({ index: number(index), status: text(status) }),
  progress: ({ phase, summary, percentComplete }: Stored) => ({
    phase: optionalText(phase),
    summary: text(summary),
    percentComplete: optionalNumber(percentComplete),
  }),
  context_loaded: ({ items }: Stored) => ({
    items: list<AgentEventOf<'context_loaded'>['items'][number]>(items),
  }),
  cost_update: ({ costUsd }: Stored) => ({ costUsd: number(costUsd) }),
  structured_output: ({ entityType, data }: Stored) => ({ entityType: text(entityType), data: record(data) }),
  run_started: ({ runId, playbookId, playbookName }: Stored) => ({
    runId: text(runId),
    playbookId: text(playbookId),
    playbookName: text(playbookName),
  }),
  run_completed_event: ({ runId }: Stored) => ({ runId: text(runId) }),
  step_started: ({ stepId, stepName, stepIndex }: Stored) => ({
    stepId: text(stepId),
    stepName: text(stepName),
    stepIndex: number(stepIndex),
  }),
  status: ({ message }: Stored) => ({ message: text(message) }),
  compile_progress: ({ phase, message }: Stored) => ({ phase: text(phase), message: text(message) }),
  ui_panel: ({ panelType, inputId, props }: Stored) => ({
    panelType: text(panelType),
    inputId: optionalText(inputId),
    props: record(props),
  }),
  text_segment: ({ content }: Stored) => ({ content: text(content) }),
  user_steer_message: ({ content }: Stored) => ({ content: text(content) }),
  tool_arg_coerced: ({ tool, coercions }: Stored) => ({
    tool: text(tool),
    coercions: list<AgentEventOf<'tool_arg_coerced'>['coercions'][number]>(coercions),
  }),
  propose_step_lint: ({ stepIndex, findings }: Stored) => ({
    stepIndex: number(stepIndex),
    findings: list<unknown>(findings),
  }),
  playbook_auto_repaired: ({ fixes }: Stored) => ({ fixes: list<unknown>(fixes) }),
  reasoning: ({ content, blockIndex }: Stored) => ({
    content: text(content),
    blockIndex: number(blockIndex),
  }),
  reasoning_complete: ({ blockIndex }: Stored) => ({ blockIndex: number(blockIndex) }),
  browser_action: browser<'browser_action'>,
  browser_view: browser<'browser_view'>,
  browser_download: browser<'browser_download'>,
} satisfies Partial<Record<AgentEvent['type'], (event: Stored) => object>>;

type Readers = typeof READERS;

/** What the activity is built from, whether it comes live, from a replay or out of a stored log. */
export type TraceEvent = {
  [Type in keyof Readers]: { type: Type } & Omit<ReturnType<Readers[Type]>, 'type'>;
}[keyof Readers];

const isTraced = (type: unknown): type is keyof Readers =>
  typeof type === 'string' && Object.hasOwn(READERS, type);

/** The part of an event that belongs to the activity; undefined for events that have none. */
export function agentEventToTrace(event: { type: string }): TraceEvent | undefined {
  const { type } = event;
  if (!isTraced(type)) return undefined;
  return { ...READERS[type](event as Stored), type } as TraceEvent;
}

/** Reads the trace that was saved with a message. What is not an event is left out. */
export const executionTraceToEvents = (trace: unknown): TraceEvent[] =>
  list<unknown>(trace).flatMap((event) =>
    isRecord(event) && typeof event.type === 'string'
      ? (agentEventToTrace({ ...event, type: event.type }) ?? [])
      : [],
  );

/** Reads the log of a run's step or of a room's reply, whose events may stand in a wrapper. */
export const eventLogToTraceEvents = (log: unknown): TraceEvent[] =>
  executionTraceToEvents(
    list<unknown>(log).map((entry) =>
      isRecord(entry) && entry.type === 'agent_event' && isRecord(entry.event) ? entry.event : entry,
    ),
  );
