import { eq } from 'drizzle-orm';
import { getDb, playbooks, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { SolutionPlaybook } from '#shared/packs/solutionPack.ts';
import {
  AuthoringRequirementsSchema,
  type AuthoringRequirements,
} from '#shared/schemas/authoringRequirements.ts';
import { PhysicalPlanSchema, type PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PlaybookFinalOutput } from '#shared/schemas/playbookOutput.ts';
import type { PlaybookStep } from '#shared/schemas/playbookStep.ts';
import type { SemanticCompileResult } from '#shared/schemas/semanticCompileResult.ts';
import {
  SemanticPlanSchema,
  type SemanticOperation,
  type SemanticPlan,
} from '#shared/schemas/semanticPlan.ts';
import { OPEN_WEB_TOOLS } from '../binding/toolPools.ts';
import { compileSemanticPlan } from '../compileSemanticPlan.ts';
import { projectPhysicalPlanToPlaybookSteps } from '../playbookSteps.ts';

const log = createLogger('seed-compile');

/** Raise it when plans that were compiled earlier should no longer be trusted. */
export const PLAN_COMPILER_VERSION = 1;

const SEED_APPROVER = 'solution_pack';

/**
 * The steps that remember what was handled. A run does them by itself, once its result is delivered. The instructions
 * that a pack's plan arrives with ask the agent for them.
 */
export const closingStepsOf = <Step extends object>(plan: {
  steps: readonly Step[];
  approvedBy?: string | null | undefined;
}): Step[] =>
  plan.approvedBy === SEED_APPROVER
    ? []
    : plan.steps.filter((step) => 'toolName' in step && step.toolName === 'mark_seen');

type PlaybookRow = typeof playbooks.$inferSelect;
type DestinationKind = AuthoringRequirements['output']['destination']['kind'];

const OUTPUT_DEST: Partial<Record<DestinationKind, PlaybookFinalOutput['destination']>> = {
  slack: 'slack',
  email: 'email',
  feed: 'feed',
  pack_records: 'feed',
};

/** The plan that a playbook written by the application itself arrives with. */
export interface Seed {
  semanticPlan: SemanticPlan;
  requirements: AuthoringRequirements;
  /** For the log. */
  name: string;
  workspaceId: string;
  nowIso: string;
  /** Of an earlier compile: the names and agents that the owner gave them stay. */
  existingSteps?: readonly PlaybookStep[];
}

/** They are spread over a row of `playbooks`. */
export interface SeedColumns {
  planData: PhysicalPlan;
  steps: PlaybookStep[];
  finalOutput: PlaybookFinalOutput;
}

export interface SnapshotColumns {
  semanticPlanSnapshotJson: SemanticPlan;
  requirementsSnapshotJson: AuthoringRequirements;
}

export const compileStrictly = ({ semanticPlan, requirements, workspaceId }: Seed): SemanticCompileResult =>
  compileSemanticPlan(semanticPlan, requirements, [], { workspaceId, strict: true });

/** Null unless the seed compiles cleanly: the playbook then runs on its instructions. Never throws. */
export function compileSeedColumns(seed: Seed): SeedColumns | null {
  const { name, requirements, nowIso, existingSteps = [] } = seed;
  const plan = cleanPlanOf(seed);
  if (!plan) return null;
  const planData = { ...plan, approvedAt: nowIso, approvedBy: SEED_APPROVER, outdated: false };
  const { steps } = projectPhysicalPlanToPlaybookSteps({ physicalPlan: planData, existingSteps });
  log.info(
    { name, stepCount: steps.length },
    'pack seed compiled cleanly; grounding playbook with the compiled plan',
  );
  return {
    planData,
    steps,
    finalOutput: {
      // For every shape: records go out as cards, and the run's own answer is a sentence.
      format: 'prose',
      destination: OUTPUT_DEST[requirements.output.destination.kind] ?? 'workspace',
      description: '',
    },
  };
}

function cleanPlanOf(seed: Seed): PhysicalPlan | undefined {
  const { name, semanticPlan } = seed;
  let result: SemanticCompileResult;
  try {
    result = compileStrictly(seed);
  } catch (err) {
    log.warn({ err, name }, 'pack seed compile threw; falling back to prose instructions');
    return undefined;
  }
  const { status, errors, physicalPlan } = result;
  const steps = physicalPlan?.steps ?? [];
  const hardErrors = errors.filter(({ severity }) => severity === 'hard').length;
  if (status !== 'compiled' || hardErrors > 0 || steps.length === 0) {
    log.warn(
      { name, status, hardErrors, stepCount: steps.length },
      'pack seed compile did not cleanly succeed; falling back to prose instructions',
    );
    return undefined;
  }
  const curated = new Set(semanticPlan.operations.filter(isCuratedSearch).map(({ id }) => id));
  if (steps.some(({ id, toolName }) => curated.has(id) && toolName === 'web_search')) {
    log.warn(
      { name },
      'pack seed curated search op degraded to web_search (MCP not warm); falling back to prose',
    );
    return undefined;
  }
  return physicalPlan;
}

function isCuratedSearch({ type, inferredTools: [tool], sourceRefs }: SemanticOperation): boolean {
  if (type !== 'search_records' && type !== 'fetch_records') return false;
  return tool === undefined ? sourceRefs.length > 0 : !OPEN_WEB_TOOLS.includes(tool);
}

/** The snapshots are there even when the seed does not compile, so that a run can try again. */
export function buildCompiledPlaybookColumns(
  { name, semanticPlan, requirements }: Pick<SolutionPlaybook, 'name' | 'semanticPlan' | 'requirements'>,
  workspaceId: string,
  nowIso: string,
): (SnapshotColumns & Partial<SeedColumns>) | null {
  if (!semanticPlan || !requirements) return null;
  return {
    semanticPlanSnapshotJson: semanticPlan,
    requirementsSnapshotJson: requirements,
    ...compileSeedColumns({ semanticPlan, requirements, name, workspaceId, nowIso }),
  };
}

const hasSteps = (planData: unknown): planData is Record<string, unknown> =>
  isRecord(planData) && Array.isArray(planData.steps) && planData.steps.length > 0;

/** An outdated plan is not grounded. */
const isGroundedPlanData = (planData: unknown): boolean => hasSteps(planData) && planData.outdated !== true;

/** Whether plan and steps are nothing but what a seed gave. Otherwise they are the owner's, and no seed replaces them. */
export function followsItsSeed({ planData, steps }: Pick<PlaybookRow, 'planData' | 'steps'>): boolean {
  if (!hasSteps(planData)) return !steps?.length;
  const physicalPlan = PhysicalPlanSchema.safeParse(planData).data;
  if (physicalPlan?.approvedBy !== SEED_APPROVER) return false;
  const change = projectPhysicalPlanToPlaybookSteps({ physicalPlan, existingSteps: steps ?? [] });
  return change.changedCount + change.addedCount + change.removedCount === 0;
}

/**
 * Compiles the seed of a playbook that is about to run, in the store and in the given row: its connection was
 * often not up yet when it was installed, or a release has brought another seed. Never throws.
 */
export function ensureSeedCompiled(playbook: PlaybookRow, workspaceId: string): void {
  const { id, semanticPlanSnapshotJson, requirementsSnapshotJson, planData } = playbook;
  if (!semanticPlanSnapshotJson || !requirementsSnapshotJson || isGroundedPlanData(planData)) return;
  if (!followsItsSeed(playbook)) return;
  try {
    const columns = compileSeedColumns({
      semanticPlan: SemanticPlanSchema.parse(semanticPlanSnapshotJson),
      requirements: AuthoringRequirementsSchema.parse(requirementsSnapshotJson),
      name: playbook.name || 'seeded playbook',
      workspaceId,
      nowIso: timestamp(),
      existingSteps: playbook.steps ?? [],
    });
    if (!columns) return;
    getDb().update(playbooks).set(columns).where(eq(playbooks.id, id)).run();
    Object.assign(playbook, columns);
    log.info(
      { playbookId: id },
      'ran lazy run-start recompile — seeded playbook grounded with the compiled plan',
    );
  } catch (err) {
    log.warn(
      { err, playbookId: id },
      'lazy seed recompile failed (non-fatal); run proceeds on the prose plan',
    );
  }
}
