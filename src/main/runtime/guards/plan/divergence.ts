/*
 * Finds external actions that no step of the plan declares. observeDivergence takes them from
 * detectPrefixDivergences, drops the tools already in alreadyReported, records the rest and, if
 * asked to, renders a note for the model. Errors in detection or recording are swallowed, so the
 * check then reports nothing instead of breaking the caller.
 */
import { checkConformance, recordContractEvent, type ComparedRun } from '#main/oversight/index.ts';

export interface Divergence {
  kind: 'undeclared_external_action';
  tool: string;
}

/** The actions outside the workspace that no step of the plan names. */
export function detectPrefixDivergences({ steps, events, sideEffectOf }: ComparedRun): Divergence[] {
  if (steps.length === 0 || events.length === 0) return [];
  try {
    // Other kinds of deviation are dropped here; flatMap filters and narrows the type in one step.
    return checkConformance({ steps, events, sideEffectOf }).deviations.flatMap(({ kind, tool }) =>
      kind === 'undeclared_external_action' ? { kind, tool } : [],
    );
  } catch {
    return [];
  }
}

export function renderDivergenceNudge(divergences: readonly Divergence[]): string | undefined {
  if (divergences.length === 0) return undefined;
  // Names a tool once, however many of its actions are in the list.
  const tools = [...new Set(divergences.map(({ tool }) => `\`${tool}\``))].join(', ');
  return [
    '',
    '## Check against the plan',
    '',
    `You just took a consequential external action the compiled plan did not declare: ${tools}.`,
    '',
    'The plan is the approved description of this job, and an undeclared external',
    'action is the one deviation that cannot be walked back — a sent message, an',
    'external write. If this was necessary, say why in your final answer so a',
    'human can see the reasoning. If it was a mistake, do not repeat it.',
  ].join('\n');
}

/** Records each undeclared action once. Answers what to tell the model when `injectEnabled`. */
export function observeDivergence({
  workspaceId,
  runId,
  stepId,
  alreadyReported,
  injectEnabled,
  ...run
}: ComparedRun & {
  workspaceId: string;
  runId?: string | undefined;
  stepId?: string | undefined;
  /** Tools of which the record knows already; grows here. */
  alreadyReported: Set<string>;
  injectEnabled: boolean;
}): string | undefined {
  try {
    const fresh = detectPrefixDivergences(run).filter(({ tool }) => !alreadyReported.has(tool));
    for (const { kind, tool } of fresh) {
      // Added before the event is written, so the tool counts as known even if the write throws.
      alreadyReported.add(tool);
      recordContractEvent({
        workspaceId,
        runId,
        stepId,
        kind: 'plan_divergence_observed',
        mode: 'log_only',
        reasonCode: kind,
        toolName: tool,
        detail: { injected: injectEnabled },
      });
    }
    // With injection off the tools are marked as known all the same, so switching it on later says
    // nothing about them.
    return injectEnabled ? renderDivergenceNudge(fresh) : undefined;
  } catch {
    return undefined;
  }
}
