import { eq } from 'drizzle-orm';
import type { CheckedPlaybook, CritiquedPlaybook } from '#main/contracts/playbookChecks.ts';
import { getDb, playbooks } from '#main/db/index.ts';
import type { Playbook } from '#shared/schemas/playbook.ts';
import { extractCompiledToolNames, readCompiledPlan, type CompiledPlan } from '../compiledPlan.ts';
import type { PlaybookCopy } from '../request.ts';

/** A stored playbook or a draft as the checks see it. */
export interface PlaybookShape extends CritiquedPlaybook {
  workspaceId: string;
  name: string;
  description: string;
  steps: NonNullable<Playbook['steps']>;
  inputs: NonNullable<Playbook['inputs']>;
  defaultAgentId: string | null;
  requiredTools: string[];
  requiredCredentials: NonNullable<Playbook['requiredCredentials']>;
  finalOutput: Playbook['finalOutput'];
  sampleOutput: string | null;
  /** Null for a draft: its plan is not compiled yet. */
  compiledPlan: CompiledPlan | null;
  compiledStepCount: number;
  compiledToolNames: ReadonlySet<string> | null;
}

/** `snapshot` counts in place of the stored playbook. One that is gone is as empty as a new draft. */
export function resolveShape(input: CheckedPlaybook, snapshot?: PlaybookCopy): PlaybookShape {
  if ('draft' in input) return { ...shapeOf(input.draft), workspaceId: input.workspaceId };
  const row = snapshot ?? getDb().select().from(playbooks).where(eq(playbooks.id, input.playbookId)).get();
  if (!row) return { ...shapeOf({}), workspaceId: input.workspaceId };
  const compiledPlan = readCompiledPlan(row.planData);
  return {
    ...shapeOf(row),
    workspaceId: row.workspaceId,
    compiledPlan,
    compiledStepCount: compiledPlan?.steps.length ?? 0,
    compiledToolNames: extractCompiledToolNames(row.planData),
  };
}

const shapeOf = (playbook: Partial<Playbook>): Omit<PlaybookShape, 'workspaceId'> => ({
  name: playbook.name ?? '',
  description: playbook.description ?? '',
  instructions: playbook.instructions ?? null,
  defaultAgentId: playbook.defaultAgentId ?? null,
  steps: playbook.steps ?? [],
  inputs: playbook.inputs ?? [],
  trigger: playbook.trigger ?? null,
  guardrails: textsOf(playbook.guardrails),
  requiredTools: textsOf(playbook.requiredTools),
  requiredCredentials: playbook.requiredCredentials ?? [],
  finalOutput: playbook.finalOutput ?? null,
  sampleOutput: playbook.sampleOutput ?? null,
  compiledPlan: null,
  compiledStepCount: 0,
  compiledToolNames: null,
});

const textsOf = (list: readonly unknown[] | null | undefined): string[] =>
  (list ?? []).filter((item) => typeof item === 'string');

/** Without authored steps the tools of the compiled plan count. Names may repeat. */
export function collectReferencedTools(shape: PlaybookShape): string[] {
  const { requiredTools, steps, compiledToolNames } = shape;
  const authored = steps.flatMap(({ tool, allowedTools }) => [
    ...(tool ? [tool] : []),
    // A draft that a model wrote may lack the list.
    ...(Array.isArray(allowedTools) ? allowedTools : []),
  ]);
  const compiled = steps.length === 0 ? (compiledToolNames ?? []) : [];
  return [...requiredTools, ...authored, ...compiled];
}
