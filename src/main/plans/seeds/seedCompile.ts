import { eq } from 'drizzle-orm';
import { getDb, playbooks, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { SolutionPlaybook } from '#shared/packs/solutionPack.ts';
import {
  AuthoringRequirementsSchema,
  type AuthoringRequirements,
} from '#shared/schemas/authoringRequirements.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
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
}

/** Spread over a row of `playbooks`. */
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
  const { name, requirements, nowIso } = seed;
  const plan = cleanPlanOf(seed);
  if (!plan) return null;
  const planData = { ...plan, approvedAt: nowIso, approvedBy: 'solution_pack', outdated: false };
  const { steps } = projectPhysicalPlanToPlaybookSteps({ physicalPlan: planData, existingSteps: [] });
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

/** Also a plan that is outdated or waits for approval: no seed may be approved in its place. */
const isGroundedPlanData = (planData: unknown): boolean =>
  isRecord(planData) && Array.isArray(planData.steps) && planData.steps.length > 0;

/**
 * Compiles the seed of a playbook that is about to run, in the store and in the given row: its connection was
 * often not up yet when it was installed. Never throws.
 */
export function ensureSeedCompiled(playbook: typeof playbooks.$inferSelect, workspaceId: string): void {
  const { id, semanticPlanSnapshotJson, requirementsSnapshotJson, planData } = playbook;
  if (!semanticPlanSnapshotJson || !requirementsSnapshotJson || isGroundedPlanData(planData)) return;
  // A seed comes without steps, so these are the owner's, and compiling would overwrite them.
  if (playbook.steps?.length) return;
  try {
    const columns = compileSeedColumns({
      semanticPlan: SemanticPlanSchema.parse(semanticPlanSnapshotJson),
      requirements: AuthoringRequirementsSchema.parse(requirementsSnapshotJson),
      name: playbook.name || 'seeded playbook',
      workspaceId,
      nowIso: timestamp(),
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
