/*
 * Checks a run in two directions: from its calls to the plan, for external actions that no step
 * declares, and from the plan to its calls, for required work that is missing or whose output
 * failed. Both directions use the same collected calls and compare tools by their bare names. The
 * second is skipped when the run appears to have stopped at a step that allows an early end.
 */
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { OnEmptyBehavior } from '#shared/schemas/planVocabulary.ts';
import { CONSEQUENTIAL_SIDE_EFFECTS, type SideEffectType } from '#shared/schemas/toolContract.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { collectRunCalls, hasSucceeded, type RunCall } from './runCalls.ts';

const EXTERNAL_ACTION_CLASSES: ReadonlySet<unknown> = new Set(CONSEQUENTIAL_SIDE_EFFECTS);
/**
 * Wider than the set above: a declared internal write that never ran is reported, but an
 * undeclared one that did run is not.
 */
const WRITE_CLASSES: ReadonlySet<unknown> = new Set([...CONSEQUENTIAL_SIDE_EFFECTS, 'internal_write']);

interface ConformanceStep {
  id?: string | undefined;
  goal?: string | undefined;
  toolName?: string | undefined;
  allowedToolNames?: readonly string[] | undefined;
  optional?: boolean | undefined;
  outputKey?: string | undefined;
  onEmpty?: OnEmptyBehavior | undefined;
}

export interface ComparedRun {
  steps: readonly ConformanceStep[];
  events: readonly AgentEvent[];
  sideEffectOf: (toolName: string) => SideEffectType | undefined;
}

type Deviation =
  | { kind: 'undeclared_external_action'; tool: string; sideEffect: SideEffectType }
  | { kind: 'required_action_missing'; step: string; tool: string }
  | {
      kind: 'declared_output_producer_missing';
      step: string;
      tool: string;
      outputKey: string;
      reason: 'errored' | 'never_ran';
    };

interface ConformanceReport {
  conforming: boolean;
  deviations: Deviation[];
  /** The run has ended early where its plan lets it, so nothing counts as missing. */
  terminalCheckSuppressed: boolean;
}

/** Compares a run's calls with its plan. Another connection of the same service counts as the declared one. */
export function checkConformance(run: ComparedRun): ConformanceReport {
  const { steps, events } = run;
  const calls = collectRunCalls(events);
  const used = new Set(calls.flatMap(bareNamesOf));
  // Only the first step with such a setting is looked at. If the second of three steps has it and
  // the third step's tool was never used, the run is taken to have ended there. Use of any later
  // step's tool shows that it went on, and missing work is then checked.
  const earlyEnd = steps.findIndex(({ onEmpty }) => onEmpty === 'skip_downstream' || onEmpty === 'fail');
  const terminalCheckSuppressed =
    earlyEnd !== -1 &&
    !steps.slice(earlyEnd + 1).some(({ toolName }) => toolName && used.has(bareToolName(toolName)));
  const deviations = undeclaredActions(run, calls);
  if (!terminalCheckSuppressed) deviations.push(...missingWork(run, calls, used));
  return { conforming: deviations.length === 0, deviations, terminalCheckSuppressed };
}

/**
 * A call may have run another tool than the one requested. Both names count, so it serves a step
 * that declares either of them.
 */
const bareNamesOf = ({ tool, requestedTool = tool }: RunCall) => [tool, requestedTool].map(bareToolName);

function undeclaredActions({ steps, events, sideEffectOf }: ComparedRun, calls: RunCall[]): Deviation[] {
  const declared = new Set(
    steps
      .flatMap(({ toolName, allowedToolNames = [] }) => [toolName ?? [], allowedToolNames].flat())
      .map(bareToolName),
  );
  // Leads from the tool that ran back to the one the plan declared, so that a recorded rewrite is
  // not reported as undeclared. If a tool appears in several such events, the last one holds.
  const rewrittenFrom = new Map<string, string>();
  for (const event of events) {
    if (event.type !== 'plan_deviation' || !event.actualTool || !event.declaredTool) continue;
    rewrittenFrom.set(bareToolName(event.actualTool), bareToolName(event.declaredTool));
  }
  // What a guard or the owner has stopped was not done, and the agent must not be told that it was.
  const made = calls.filter(({ outcome }) => outcome !== 'denied' && outcome !== 'rejected');
  const reported = new Set<string>();
  return [...new Set(made.map(({ tool }) => tool))].flatMap((tool) => {
    // Calls are distinct by full name here, but reported by bare name: the same tool used through
    // two connections gives one deviation, carrying the first full name that qualifies.
    const name = bareToolName(tool);
    if (declared.has(name) || declared.has(rewrittenFrom.get(name) ?? name) || reported.has(name)) return [];
    const sideEffect = sideEffectOf(tool);
    // A tool whose side effect is unknown is passed over, not reported.
    if (!sideEffect || !EXTERNAL_ACTION_CLASSES.has(sideEffect)) return [];
    reported.add(name);
    return { kind: 'undeclared_external_action', tool, sideEffect };
  });
}

function missingWork({ steps, sideEffectOf }: ComparedRun, calls: RunCall[], used: Set<string>): Deviation[] {
  const errored = new Set(calls.filter((call) => !hasSucceeded(call)).flatMap(bareNamesOf));
  const actions: Deviation[] = [];
  const outputs: Deviation[] = [];
  for (const { id, goal, toolName: tool, optional, outputKey } of steps) {
    if (optional || !tool) continue;
    // The label in the report falls back from the id to the goal, then to the tool's name.
    const step = id ?? goal ?? tool;
    const hasRun = used.has(bareToolName(tool));
    // Only a step whose tool writes or acts externally is required for its own sake. A skipped
    // read matters only through its `outputKey`.
    if (!hasRun && WRITE_CLASSES.has(sideEffectOf(tool))) {
      actions.push({ kind: 'required_action_missing', step, tool });
    }
    // A step can be reported twice: a write with an `outputKey` that never ran gives a missing
    // action and a missing output with `never_ran`.
    if (outputKey && (!hasRun || errored.has(bareToolName(tool)))) {
      const reason = hasRun ? 'errored' : 'never_ran';
      outputs.push({ kind: 'declared_output_producer_missing', step, tool, outputKey, reason });
    }
  }
  // Missing actions come before missing outputs, each group in plan order.
  return [...actions, ...outputs];
}
