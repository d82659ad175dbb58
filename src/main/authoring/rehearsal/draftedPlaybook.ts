import { and, asc, eq } from 'drizzle-orm';
import { agents, getDb, playbooks } from '#main/db/index.ts';
import { buildAvailableToolCatalog, plannedOutcomeOf, recipientInput } from '#main/plans/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { DEFAULT_ASSISTANT_AGENT_ID, DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { WES_VERSION } from '#shared/schemas/planVocabulary.ts';
import { FINAL_DESTINATIONS } from '#shared/schemas/playbookOutput.ts';
import { inferShortPlaybookTitle } from '#shared/schemas/playbookTitle.ts';
import { compilerRequirementsOf, irRequirementsToSession } from '#shared/schemas/requirementMapping.ts';
import type { OutputDestination } from '#shared/schemas/sessionRequirements.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import type { WorkSpec } from '#shared/schemas/workSpec.ts';
import { listPhysicalSteps } from '../steps/stepRows.ts';
import { compileStepSubgraph, type SubgraphCompileResult } from '../subgraph/compileStepSubgraph.ts';
import { cadenceOfTrigger, triggerOf } from './cadence.ts';
import { fetchLatestOutputPreviewPayload, resolveFinalOutputForPromote } from './finalOutput.ts';
import { resolvePromotedParams } from './promotedParams.ts';

// The playbook that a draft would become. Readiness, rehearsal and promotion all ask here, so that what is
// shown and rehearsed is what is saved.

const MAX_INSTRUCTION_CHARS = 50_000;

type PlaybookRow = typeof playbooks.$inferSelect;

const synthesizeWorkSpec = ({ id, intent }: AuthoringSession): WorkSpec => ({
  wesVersion: WES_VERSION,
  id: `promote-workspec-${id}`,
  createdAt: new Date().toISOString(),
  intent,
  successCriteria: [],
  context: { entities: [], runInputs: {} },
  constraints: { allowExternalSend: false, allowDestructive: false, requireHumanApproval: [], forbid: [] },
});

/** A workflow that only makes to-dos, or only writes to people, has its result in what its steps do. */
export function hasResult(
  { finalOutput }: { finalOutput: unknown },
  steps: readonly PhysicalStep[],
): boolean {
  const { requiredOutputStepIds = [], requiredDeliveryStepIds = [] } = plannedOutcomeOf(steps) ?? {};
  return Boolean(finalOutput) || requiredOutputStepIds.length + requiredDeliveryStepIds.length > 0;
}

/** Compiles all steps once more as a whole. */
export function compileDraft(
  session: AuthoringSession,
  steps: readonly PhysicalStep[],
): SubgraphCompileResult {
  const result = compileStepSubgraph({
    ...buildAvailableToolCatalog(),
    steps,
    workSpec: synthesizeWorkSpec(session),
    changedStepId: null,
    revisionAtStart: session.revision,
    bindPlannerIntent: true,
    playbookName: session.playbookDraft?.name ?? '',
  });
  // Whether a send may leave is decided when it runs, by its approval.
  const errors = result.errors.filter(({ policyReason }) => policyReason !== 'external_send_not_allowed');
  const outcomeEvidence = plannedOutcomeOf(result.physicalPlan.steps);
  return { ...result, physicalPlan: { ...result.physicalPlan, outcomeEvidence }, errors };
}

/** The wanted agent if it works in the workspace, else the owner's oldest, else the assistant. */
export function pickAgent(workspaceId: string, wantedId: string | null | undefined) {
  const assistant = { id: DEFAULT_ASSISTANT_AGENT_ID, name: DEFAULT_ASSISTANT_AGENT_NAME };
  const staff = getDb()
    .select({ id: agents.id, name: agents.name })
    .from(agents)
    .where(and(eq(agents.workspaceId, workspaceId), eq(agents.status, 'active')))
    .orderBy(asc(agents.createdAt))
    .all()
    .filter(({ id }) => !isSystemAgentId(id));
  return [...staff, assistant].find(({ id }) => id === wantedId) ?? staff[0] ?? assistant;
}

const resolvePromotedInstructions = (...candidates: (string | null | undefined)[]): string =>
  candidates
    .find((text) => text?.trim())
    ?.trim()
    .slice(0, MAX_INSTRUCTION_CHARS) ?? 'Execute the compiled playbook steps.';

/** An edit that leaves the cadence alone leaves a schedule switched off, and a webhook in place. */
function resolveTrigger(
  session: AuthoringSession,
  existing: TriggerConfig | null = null,
): TriggerConfig | null {
  const wanted = triggerOf(session);
  if (!wanted || !existing || session.playbookDraft?.trigger) return wanted ?? existing;
  const isUntouched =
    stableJson(cadenceOfTrigger(wanted)) === stableJson(cadenceOfTrigger(existing)) &&
    (wanted.timezone === existing.timezone || !existing.timezone);
  return isUntouched ? existing : wanted;
}

export function readForkedPlaybook({
  promotedPlaybookId,
  workspaceId,
}: AuthoringSession): PlaybookRow | undefined {
  if (!promotedPlaybookId) return undefined;
  return getDb()
    .select()
    .from(playbooks)
    .where(and(eq(playbooks.id, promotedPlaybookId), eq(playbooks.workspaceId, workspaceId)))
    .get();
}

/** Whom the steps were written for, when the owner has chosen somebody else since. */
export function plannedDestination({ requirements }: AuthoringSession): OutputDestination {
  const planned = requirements?.semanticContext && irRequirementsToSession(requirements.semanticContext);
  return (planned ?? requirements)?.outputDestination ?? { kind: 'none' };
}

/** The input that the owner has answered by choosing where the result goes. */
function answeredByDestination(session: AuthoringSession): { name: string; value: string } | undefined {
  const { kind = 'none', target: value = '' } = session.requirements?.outputDestination ?? {};
  const isMessage = kind === 'slack_channel' || kind === 'email_recipient';
  if (!isMessage || !value.trim() || value === plannedDestination(session).target) return undefined;
  const name = recipientInput({ planData: { steps: listPhysicalSteps(session.id) } });
  return name ? { name, value: value.trim() } : undefined;
}

/** What must hold in every run, in the owner's words. */
const conditionsOf = ({ constraints = [], examples = [] }: Partial<AuthoringRequirements>): string[] => [
  ...constraints,
  ...examples.map((example) => `A good result looks like this: ${example}`),
];

/** What a playbook says besides: the conditions among its requirements come and go with those. */
export function ownGuardrailsOf({
  requirementsSnapshotJson,
  guardrails,
}: Pick<PlaybookRow, 'requirementsSnapshotJson' | 'guardrails'>): string[] {
  const conditions = new Set(conditionsOf(requirementsSnapshotJson ?? {}));
  return guardrails?.filter((rule) => !conditions.has(rule)) ?? [];
}

function guardrailsOf(
  requirements: AuthoringRequirements | undefined,
  own: readonly string[] | undefined,
  existing: PlaybookRow | undefined,
): string[] | null {
  const kept = own ?? (existing ? ownGuardrailsOf(existing) : []);
  const guardrails = [...new Set([...conditionsOf(requirements ?? {}), ...kept])];
  return guardrails.length > 0 ? guardrails : null;
}

/** What the draft says; where it is silent, what the forked playbook has; else what follows from the goal. */
export function draftedPlaybook(session: AuthoringSession) {
  const { playbookDraft: draft, requirements, intent } = session;
  const existing = readForkedPlaybook(session);
  const compiledFrom = requirements && compilerRequirementsOf(requirements);
  const goal = intent.raw || intent.objective || '';
  const trigger = resolveTrigger(session, existing?.trigger);
  const { params, openQuestions, boundSettings } = resolvePromotedParams({
    draftInputs: draft?.inputs,
    // What the owner has settled for the playbook is not asked again.
    keptInputs: existing?.inputs,
    requirements,
    trigger,
    goalText: goal,
    contextText: [requirements?.outputDestination.target],
    answered: answeredByDestination(session),
  });
  const { finalOutput } = resolveFinalOutputForPromote({
    draft,
    previewPayload: fetchLatestOutputPreviewPayload(session.id),
    // They know where the result goes, but not the format that an edited playbook has.
    requirements: existing?.finalOutput?.format ? undefined : requirements,
    isReEdit: existing !== undefined,
    existingPlaybookFinalOutput: existing?.finalOutput,
  });
  // The run's agent must not be told of another place than the one that the owner has chosen, nor of any for none.
  const { kind = 'skipped' } = requirements?.outputDestination ?? {};
  const chosen = kind !== 'skipped' && { destination: FINAL_DESTINATIONS[kind] };
  return {
    existing,
    boundSettings,
    openQuestions,
    columns: {
      name:
        draft?.name ??
        intent.playbookDisplayTitle ??
        (session.semanticPlan?.title || inferShortPlaybookTitle(goal)),
      description: draft?.description || (existing?.description ?? goal),
      instructions: resolvePromotedInstructions(
        draft?.instructions,
        existing?.instructions,
        draft?.description,
        goal,
      ),
      inputs: params,
      trigger,
      finalOutput: finalOutput && { ...finalOutput, ...chosen },
      outputDestination: requirements?.outputDestination ?? existing?.outputDestination ?? null,
      sampleOutput: draft?.sampleOutput ?? existing?.sampleOutput ?? null,
      outputSchema: draft?.outputSchema ?? existing?.outputSchema ?? null,
      guardrails: guardrailsOf(compiledFrom, draft?.guardrails, existing),
      defaultAgentId: pickAgent(session.workspaceId, draft?.defaultAgentId ?? existing?.defaultAgentId).id,
      requirementsSnapshotJson: requirements
        ? { ...compiledFrom, surfaceToPulse: requirements.surfaceToPulse }
        : (existing?.requirementsSnapshotJson ?? null),
    } satisfies Partial<PlaybookRow>,
  };
}
