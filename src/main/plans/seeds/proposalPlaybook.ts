/*
 * Hands out the id of the playbook that a workspace's proposals run. A missing playbook is
 * compiled from the shared seed and inserted; an existing one may first be recompiled and must
 * then match the seed stage by stage. A failed compile on install, or a plan of another form, ends
 * in an error instead of an id.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, playbooks, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { RFP_SCOUT_NAME } from '#shared/packs/definitions/rfpPacks.ts';
import {
  RFP_PROPOSAL_AUTHORING_REQUIREMENTS,
  RFP_PROPOSAL_SEMANTIC_PLAN,
  RFP_PROPOSAL_WORKFLOW_NAME,
} from '#shared/packs/seeds/proposalSeed.ts';
import { PhysicalPlanSchema } from '#shared/schemas/physicalPlan.ts';
import { compileSeedColumns, compileStrictly, ensureSeedCompiled, type Seed } from './seedCompile.ts';

/** The id of the playbook that all of a workspace's proposals run, made on first use. Fails with a sentence for the owner. */
export function ensureRfpProposalPlaybook(workspaceId: string, defaultAgentId: string): string {
  // The name is part of the key, so it must be the same constant under which `install` writes the
  // row.
  const installed = getDb()
    .select()
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), eq(playbooks.name, RFP_PROPOSAL_WORKFLOW_NAME)))
    .get();
  if (!installed) return install(workspaceId, defaultAgentId);
  // A newer compiler has dropped the plan.
  ensureSeedCompiled(installed, workspaceId);
  // `ensureSeedCompiled` also updates the given row, so `planData` is read only after it. It
  // returns nothing and swallows its failures, so this check decides.
  if (isProposalPlan(installed.planData)) return installed.id;
  throw new Error(
    `The installed RFP proposal workflow is not the expected compiled serial process. Reinstall ${RFP_SCOUT_NAME} before drafting.`,
  );
}

/** Every stage in its place, so that no review can be left out. */
function isProposalPlan(planData: unknown): boolean {
  const plan = PhysicalPlanSchema.safeParse(planData).data;
  const stages = RFP_PROPOSAL_SEMANTIC_PLAN.operations;
  // Data that does not parse leaves `plan` undefined and gives false. The lengths must be compared
  // too, since `every` would accept a plan that stops after the first stages.
  return (
    plan?.executionPolicy?.executor === 'serial' &&
    plan.steps.length === stages.length &&
    plan.steps.every(
      ({ definitionRef }, index) => definitionRef?.definitionId === stages[index]?.stageDefinitionId,
    )
  );
}

function install(workspaceId: string, defaultAgentId: string): string {
  const seed: Seed = {
    semanticPlan: RFP_PROPOSAL_SEMANTIC_PLAN,
    requirements: RFP_PROPOSAL_AUTHORING_REQUIREMENTS,
    name: RFP_PROPOSAL_WORKFLOW_NAME,
    workspaceId,
    nowIso: timestamp(),
  };
  // Compiled before anything is written, so a failure leaves no row behind.
  const columns = compileSeedColumns(seed);
  if (!columns) throw new Error(`The shared RFP proposal workflow could not compile. ${diagnose(seed)}`);
  const id = generateId();
  // The snapshots are stored beside the compiled columns because `ensureSeedCompiled` needs both
  // to compile again later.
  getDb()
    .insert(playbooks)
    .values({
      id,
      workspaceId,
      name: seed.name,
      description: 'Prepare, review, repair once, and package an evidence-grounded RFP proposal draft.',
      category: 'operations',
      instructions: 'Run the installed compiled proposal process. Never submit a bid.',
      defaultAgentId,
      guardrails: ['Draft for human review only.'],
      successCriteria: ['A passing current review exists before packaging.'],
      programId: 'rfp',
      createdAt: seed.nowIso,
      lastModified: seed.nowIso,
      semanticPlanSnapshotJson: seed.semanticPlan,
      requirementsSnapshotJson: seed.requirements,
      ...columns,
    })
    .run();
  return id;
}

/**
 * `compileSeedColumns` gives only null, so the seed is compiled again for its messages. Without
 * hard errors the status has to do: a plan with no steps can yield "Status: compiled."
 */
function diagnose(seed: Seed): string {
  const { status, errors } = compileStrictly(seed);
  const messages = errors.filter(({ severity }) => severity === 'hard').map(({ message }) => message);
  return messages.join('; ') || `Status: ${status}.`;
}
