/*
 * Runs the wiring engine over a plan that is already wired and reports where the two would differ.
 * The engine's lists of repaired, wired, ambiguous and unreachable inputs become findings of four
 * kinds, after the unreachable inputs that the agent writes at run time are taken out and merely
 * counted. A second function turns the report into one silent decision with a readable summary.
 */
import type { CompileDecision } from '#shared/schemas/compileDecision.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import { toolOf, type ToolCatalog } from '../context/toolCatalog.ts';
import { stepsById } from './invariantContext.ts';
import { isAuthoredAtRunTime, propagateWiring, type WiringResult } from './propagateWiring.ts';

export interface WiringFinding {
  kind: 'contradicted_wire' | 'fillable_gap' | 'ambiguous_gap' | 'unreachable_gap';
  stepId: string;
  /**
   * For `contradicted_wire` this is the field read from the source step; for the three gap kinds
   * it is the empty input of the step.
   */
  field: string;
  /**
   * Present for a contradicted wire and a fillable gap, the two kinds where the engine settled on
   * a source.
   */
  fromStepId?: string;
  detail: string;
}

export interface WiringParityReport {
  findings: WiringFinding[];
  /**
   * The length of the plan, or 0 when the engine threw.
   */
  stepsExamined: number;
  clean: boolean;
  /** How many wires the engine would rewrite. */
  contradictions: number;
  /** How many empty inputs are no finding, since the agent writes them. */
  runtimeFilled: number;
}

/** Where the wiring engine would wire a binder's plan differently. It only measures, so it never fails. */
export function compareBinderWiring({
  plan,
  availableTools,
}: {
  plan: PhysicalPlan;
  availableTools: ToolCatalog;
}): WiringParityReport {
  let wiring: WiringResult;
  try {
    wiring = propagateWiring(plan, availableTools);
  } catch {
    // A failure of the engine must not stop the caller, so it yields an empty report. Its
    // `stepsExamined` of 0 tells it from a plan with steps that was compared and matched.
    return { findings: [], stepsExamined: 0, clean: true, contradictions: 0, runtimeFilled: 0 };
  }
  const byId = stepsById(plan.steps);
  const unreachable = wiring.unreachable.filter(({ stepId, field }) => {
    const step = byId.get(stepId);
    const tool = toolOf(step, availableTools);
    // An input is taken out only if its step and tool are both known and the agent writes it. When
    // either is missing, the finding stays.
    return !(step && tool && isAuthoredAtRunTime(step, tool, field));
  });
  // The shortened list has to come after the spread, or the engine's full list would win.
  const findings = findingsOf({ ...wiring, unreachable });
  // If the engine lists 5 unreachable inputs and 2 are written at run time, 3 become findings and
  // `runtimeFilled` is 5 - 3 = 2.
  return {
    findings,
    stepsExamined: plan.steps.length,
    clean: findings.length === 0,
    contradictions: wiring.repaired.length,
    runtimeFilled: wiring.unreachable.length - unreachable.length,
  };
}

const findingsOf = ({ repaired, wired, ambiguous, unreachable }: WiringResult): WiringFinding[] => [
  ...repaired.map(({ stepId, fromStepId, badFromField, correctedFromField }) => ({
    kind: 'contradicted_wire' as const,
    stepId,
    field: badFromField,
    fromStepId,
    detail: `binder wired "${stepId}" from "${fromStepId}.${badFromField}"; the wiring engine would rewrite that to "${correctedFromField}" — unifying the paths would change this compiled value`,
  })),
  ...wired.map(({ stepId, field, fromStepId, fromField }) => ({
    kind: 'fillable_gap' as const,
    stepId,
    field,
    fromStepId,
    detail: `binder left "${field}" on step "${stepId}" empty; the wiring engine would bind it from "${fromStepId}.${fromField}"`,
  })),
  ...ambiguous.map(({ stepId, field, candidates }) => ({
    kind: 'ambiguous_gap' as const,
    stepId,
    field,
    detail: `binder left "${field}" on step "${stepId}" empty; the wiring engine found ${candidates.length} plausible producers and declined to choose`,
  })),
  ...unreachable.map(({ stepId, field }) => ({
    kind: 'unreachable_gap' as const,
    stepId,
    field,
    detail: `"${field}" on step "${stepId}" is empty and no upstream step produces it — neither path can wire this`,
  })),
];

export function wiringParityDecision(report: WiringParityReport): CompileDecision {
  const { findings, stepsExamined, contradictions, runtimeFilled } = report;
  // Kinds without findings do not appear. One contradicted wire and two fillable gaps give
  // `contradicted_wire=1, fillable_gap=2`.
  const counts = Array.from(
    Map.groupBy(findings, ({ kind }) => kind),
    ([kind, { length }]) => `${kind}=${length}`,
  );
  // The parts are joined without a separator, so the optional ones bring their own leading space
  // or semicolon.
  const detail = [
    report.clean
      ? `wiring parity: binder wiring matched the engine across ${stepsExamined} step(s)`
      : `wiring parity: ${findings.length} difference(s) across ${stepsExamined} step(s) — ${counts.join(', ')}`,
    contradictions > 0 ? ` (${contradictions} would change an existing wire)` : '',
    runtimeFilled > 0 ? `; ${runtimeFilled} judgment-step input(s) excluded as run-time filled` : '',
  ].join('');
  // Kind and flags are the same whatever the report holds; only `detail` varies.
  return { kind: 'tool_selected', detail, silent: true, overridable: false };
}
