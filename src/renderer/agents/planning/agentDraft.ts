/*
 * Turns the tool calls of a planning conversation into a draft, the draft into form values, and
 * keeps the conversation's whereabouts in session storage. Tool input and stored text are both
 * taken as unknown data: each value is checked before use, and what does not fit is left out and
 * raises no error. The lists of field names drive the draft's type, the reading of calls and the
 * prefill alike.
 */
import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import { AgentSchema } from '#shared/schemas/agent.ts';
import { NEW_AGENT, type AgentForm } from '../editor/agentForm.ts';

/**
 * Two hours, or 7,200,000 milliseconds, counted from the last time the planning was stored.
 */
const PLANNING_TTL_MS = 2 * 60 * 60 * 1000;

/**
 * Fields that hold one text. Each name must also be a field of `AgentSchema`, which is asked for
 * it by name in the prefill.
 */
const TEXTS = [
  'name',
  'role',
  'description',
  'writingStyle',
  'riskTolerance',
  'planApproval',
  'preferredModel',
  'outputLength',
  'citationPolicy',
] as const;
const LISTS = [
  'tools',
  'permissions',
  'memory',
  'restrictions',
  'linkedGuidelines',
  'linkedContextFiles',
  'linkedMemoryItems',
  'linkedSkills',
] as const;
/**
 * In order of preference: a step with a blank `name` and the `title` "Check mail" is labelled
 * "Check mail".
 */
const STEP_LABELS = ['name', 'step', 'title', 'description', 'action', 'text', 'label'];

export type AgentDraft = Partial<
  Record<(typeof TEXTS)[number], string> & Record<(typeof LISTS)[number] | 'planOutline', string[]>
>;

interface ToolCall {
  tool: string;
  input?: unknown;
}

const isText = (value: unknown): value is string => typeof value === 'string';

/**
 * Takes a step as an object or as plain text, and gives undefined when neither holds any words.
 */
function planStepLabel(step: unknown): string | undefined {
  const candidates = isRecord(step) ? STEP_LABELS.map((field) => step[field]) : [step];
  return candidates
    .filter(isText)
    .map((text) => text.trim())
    .find(Boolean);
}

/** The finished configuration, where the call carries one. */
function agentConfigInput({ tool, input }: ToolCall): Record<string, unknown> | undefined {
  if (!isRecord(input)) return undefined;
  if (tool === 'output_agent_config') return input;
  // The general output tool counts only with the right kind and an object as payload; other
  // outputs are not about the agent.
  return tool === 'output' && input.kind === 'agent_config' && isRecord(input.payload)
    ? input.payload
    : undefined;
}

/** The agent as the conversation has it so far: a later call overrides an earlier one. */
export function deriveAgentDraft(toolCalls: readonly ToolCall[]): { draft: AgentDraft; isComplete: boolean } {
  const draft: AgentDraft = {};
  for (const call of toolCalls) {
    const { tool, input } = call;
    if (tool === 'create_plan' && isRecord(input) && Array.isArray(input.steps)) {
      const outline = input.steps.map(planStepLabel).filter(isText);
      // A plan without one usable label leaves the earlier outline standing.
      if (outline.length > 0) draft.planOutline = outline;
    }
    // A draft call may carry only some fields. Its input is still unknown here, hence the check on
    // the next line.
    const config = agentConfigInput(call) ?? (tool === 'draft_agent_config' ? input : undefined);
    if (!isRecord(config)) continue;
    for (const field of TEXTS) {
      const value = config[field];
      // Fields a call leaves out keep their earlier value: name "A" and role "x", then name "B",
      // gives "B" with role "x".
      if (isText(value)) draft[field] = value;
    }
    for (const field of LISTS) {
      const value = config[field];
      // A list replaces the earlier one as a whole, so an empty list clears it. Entries that are
      // not text are dropped.
      if (Array.isArray(value)) draft[field] = value.filter(isText);
    }
  }
  return { draft, isComplete: toolCalls.some(agentConfigInput) };
}

/** A value that a model made up gives way to that of a new agent. */
export function applyAgentPrefill(draft: AgentDraft): AgentForm {
  // Each field is checked by itself, so one bad value costs only that field. The plan outline is
  // in neither list and does not reach the form.
  const valid = [...TEXTS, ...LISTS].filter(
    (field) => draft[field] && AgentSchema.shape[field].safeParse(draft[field]).success,
  );
  return { ...NEW_AGENT, ...Object.fromEntries(valid.map((field) => [field, draft[field]])) };
}

export interface Planning {
  intent: string;
  sessionId?: string;
}

/**
 * A malformed session id is read as none, which saves the intent; a bad `intent` or `ts` rejects
 * the whole entry.
 */
const StoredPlanningSchema = z.object({
  intent: z.string(),
  ts: z.number(),
  sessionId: z.string().optional().catch(undefined),
});

const keyOf = (workspaceId: string) => `tavrin-agent-planning:${workspaceId}`;

/** The conversation that was under way in this window. */
export function readStoredAgentPlanning(workspaceId: string): Planning | undefined {
  try {
    const { ts, ...planning } = StoredPlanningSchema.parse(
      JSON.parse(sessionStorage.getItem(keyOf(workspaceId)) ?? ''),
    );
    // An entry exactly two hours old still counts; an older one is removed.
    if (Date.now() - ts <= PLANNING_TTL_MS) return planning;
    sessionStorage.removeItem(keyOf(workspaceId));
  } catch {
    // There is none to bring back.
  }
  return undefined;
}

export function storeAgentPlanning(workspaceId: string, planning: Planning | undefined): void {
  try {
    // Each store sets a new time, so the two hours begin again.
    if (planning) sessionStorage.setItem(keyOf(workspaceId), JSON.stringify({ ...planning, ts: Date.now() }));
    else sessionStorage.removeItem(keyOf(workspaceId));
  } catch {
    // The conversation goes on, and only does not outlast a reload.
  }
}
