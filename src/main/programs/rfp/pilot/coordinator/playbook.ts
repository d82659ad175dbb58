/** The hidden playbook that every coordinator turn of a workspace is a run of. */
import { and, eq } from 'drizzle-orm';
import { getDb, playbooks, timestamp } from '#main/db/index.ts';
import {
  compileSeedColumns,
  compileStrictly,
  ensureSeedCompiled,
  type SeedColumns,
} from '#main/plans/index.ts';
import { generateId } from '#shared/ids.ts';
import { RFP_SCOUT_NAME } from '#shared/packs/definitions/rfpPacks.ts';
import { operation } from '#shared/packs/seeds/seedBuilders.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import { PhysicalPlanSchema } from '#shared/schemas/physicalPlan.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';

/** It is found by this name: never change it. */
const RFP_CONVERSATION_WORKFLOW_NAME = 'Coordinate RFP Email Conversation';
/**
 * The compiled step must carry this same id: the semantic plan hands it to the compiler as the
 * operation's id, and isCoordinatorPlan later looks for it on the physical step.
 */
const RFP_CONVERSATION_STAGE_ID = 'coordinate_turn';
/**
 * Pinned whole on the compiled step. isCoordinatorPlan compares the definitionId alone, so a
 * changed id makes workspaces with an installed row refuse to run, while a changed version or
 * contractHash passes unnoticed there.
 */
const RFP_CONVERSATION_STAGE = {
  definitionId: `rfp-conversation:${RFP_CONVERSATION_STAGE_ID}:v1`,
  version: '1.0.0',
  contractHash: 'rfp-conversation-v1',
};

const DESCRIPTION = 'Interpret one private RFP conversation turn and select one bounded response.';
const GUARDRAILS = ['Private conversation only.', 'Never submit a bid.'];

/**
 * The input's name is the key under which admitTurn hands over the turn and
 * executeRfpConversationStage reads it from the run. Rename it in all three places or the stage
 * finds no turn.
 */
const requirements: AuthoringRequirements = {
  cadence: { kind: 'manual' },
  sources: [{ id: 'turn', label: 'Private email', kind: 'user_input', selectedByUser: false }],
  output: { shape: 'file', destination: { kind: 'workspace' } },
  inputs: [
    { id: 'turn', name: 'rfpConversationTurn', type: 'text', label: 'Conversation turn', required: true },
  ],
  constraints: GUARDRAILS,
  examples: [],
};

/**
 * One operation, since isCoordinatorPlan turns down a plan of two steps or none.
 */
const semanticPlan: SemanticPlan = {
  version: 'semantic-ir/0.1',
  archetype: 'evidence_document',
  title: RFP_CONVERSATION_WORKFLOW_NAME,
  objective: DESCRIPTION,
  operations: [
    operation({
      id: RFP_CONVERSATION_STAGE_ID,
      type: 'write_artifact',
      title: 'Coordinate RFP conversation',
      goal: DESCRIPTION,
      onEmpty: 'fail',
      stageDefinitionId: RFP_CONVERSATION_STAGE.definitionId,
    }),
  ],
};

/**
 * Gives false for data that doesn't parse, because safeParse then leaves the plan undefined and
 * each comparison fails without throwing.
 */
function isCoordinatorPlan(planData: unknown): boolean {
  const plan = PhysicalPlanSchema.safeParse(planData).data;
  const [step, ...others] = plan?.steps ?? [];
  return (
    plan?.executionPolicy?.executor === 'serial' &&
    others.length === 0 &&
    step?.id === RFP_CONVERSATION_STAGE_ID &&
    step.definitionRef?.definitionId === RFP_CONVERSATION_STAGE.definitionId
  );
}

/**
 * Replaces whatever definitionRef the compiler gave with the full reference. It copies the steps
 * and the plan, so the compiled columns passed in stay as they were.
 */
function pinCoordinatorStage({ planData, ...columns }: SeedColumns): SeedColumns {
  const steps = planData.steps.map((step) => ({ ...step, definitionRef: RFP_CONVERSATION_STAGE }));
  return { ...columns, planData: { ...planData, steps } };
}

/**
 * Returns the id of the workspace's row and inserts it on first use, so each admission can call
 * it. Nothing is awaited between the lookup and the insert, so two calls in one process can't both
 * find it absent.
 */
export function ensureRfpConversationCoordinatorPlaybook(
  workspaceId: string,
  defaultAgentId: string,
): string {
  const name = RFP_CONVERSATION_WORKFLOW_NAME;
  const installed = getDb()
    .select()
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), eq(playbooks.name, name)))
    .get();
  if (installed) {
    // A newer compiler has dropped the plan.
    ensureSeedCompiled(installed, workspaceId);
    if (isCoordinatorPlan(installed.planData)) return installed.id;
    // Thrown before admitTurn has claimed the mail, which therefore fails straight from "pending".
    throw new Error(
      `The installed RFP conversation workflow is not the expected compiled process. Reinstall ${RFP_SCOUT_NAME} before replying.`,
    );
  }
  const seed = { semanticPlan, requirements, name, workspaceId, nowIso: timestamp() };
  const columns = compileSeedColumns(seed);
  if (!columns) {
    // Compiles a second time just to learn the reasons. Errors of other severities are left out,
    // and the trim removes the trailing space when no hard error is found.
    const hard = compileStrictly(seed).errors.filter(({ severity }) => severity === 'hard');
    const reasons = hard.map(({ message }) => message).join('; ');
    throw new Error(`The RFP conversation workflow could not compile. ${reasons}`.trim());
  }
  const id = generateId();
  // The compiled columns are spread last, so they win over a column of the same name above.
  getDb()
    .insert(playbooks)
    .values({
      id,
      workspaceId,
      name,
      description: DESCRIPTION,
      category: 'operations',
      listed: false,
      instructions: 'Use only private conversation evidence and select exactly one response capability.',
      defaultAgentId,
      guardrails: GUARDRAILS,
      successCriteria: ['One valid response capability is selected.'],
      programId: RFP_PROGRAM_ID,
      createdAt: seed.nowIso,
      lastModified: seed.nowIso,
      semanticPlanSnapshotJson: semanticPlan,
      requirementsSnapshotJson: requirements,
      ...pinCoordinatorStage(columns),
    })
    .run();
  return id;
}
