/** The hidden playbook of one approved import: it says in the run's record what was allowed, and by whom. */
import { getDb, playbooks, timestamp } from '#main/db/index.ts';
import { hashJson } from '#main/lib/index.ts';
import { projectPhysicalPlanToPlaybookSteps } from '#main/plans/index.ts';
import { generateId } from '#shared/ids.ts';
import { PhysicalPlanSchema } from '#shared/schemas/physicalPlan.ts';
import type { CardAddress } from './expenseCard.ts';

/**
 * The same name is the step's tool, the one tool the step allows, the one the playbook requires
 * and the one listed in the run's inputs. They have to agree, so change it only here.
 */
const TOOL = 'submit_expense_action';
const GOAL =
  'Call submit_expense_action. It reads the exact approved payload from the room record — do not attempt to construct or alter the QuickBooks arguments yourself.';

/**
 * `id`, from CardAddress, is the card, while `actionId` is one import of that card. `toolName` is
 * not the tool that the step calls: it enters only the plan's hash, together with the action and
 * the connection.
 */
interface ApprovedImport extends CardAddress {
  roomId: string;
  actionId: string;
  agentId: string;
  toolName: string;
  connectionId: string;
}

/**
 * Parsing checks the plan against its schema before createExpenseActionPlaybook stores anything,
 * so a plan that does not fit throws and leaves no row. With `maxRetries: 0` and no partial rerun,
 * the plan asks for one attempt, since a repeated one could book the purchase twice.
 */
function approvedPlan({ actionId, toolName, connectionId }: ApprovedImport, approvedAt: string) {
  // The risk summary names the step by this id, so both places must use the same value.
  const stepId = `${actionId}-submit`;
  return PhysicalPlanSchema.parse({
    wesVersion: '0.1',
    id: `room-expense-action:${actionId}`,
    compiledFromHash: hashJson({ actionId, toolName, connectionId }),
    approvedAt,
    approvedBy: 'program_room_owner_approval',
    outdated: false,
    steps: [
      {
        id: stepId,
        title: 'Submit the approved QuickBooks import',
        goal: GOAL,
        actionType: 'create',
        stepType: 'tool_call',
        toolName: TOOL,
        riskLevel: 'high',
        // Every step of high risk carries it. What holds the purchase is the owner's one-time approval.
        approvalRequired: true,
        optional: false,
        successCriteria: [],
        rationale:
          'Executes exactly one owner-approved QuickBooks purchase, prepared and pinned at preparation.',
        allowedTools: [TOOL],
      },
    ],
    forbiddenActions: ['destructive'],
    riskSummary: { overall: 'high', highRiskSteps: [stepId] },
    estimatedDurationSeconds: 60,
    estimatedCostUsd: null,
    version: 1,
    executionPolicy: { maxRetries: 0, allowPartialRerun: false },
  });
}

/**
 * Each call inserts a new row and returns it as stored. Nothing here looks for an earlier playbook
 * of the same action.
 */
export function createExpenseActionPlaybook(input: ApprovedImport): typeof playbooks.$inferSelect {
  const { workspaceId, programId, roomId, id, actionId, agentId } = input;
  // One moment serves as the time of approval, creation and last change.
  const now = timestamp();
  const physicalPlan = approvedPlan(input, now);
  // The ids under `taskConfig.inputs` lead a run back to its room, card and action. A run whose
  // program, card or action id differs from what was approved posts nothing, so keep these keys in
  // step with the code that reads them. The agent given is the default one, without collaborators.
  return getDb()
    .insert(playbooks)
    .values({
      id: generateId(),
      workspaceId,
      programId,
      name: 'Submit approved QuickBooks import',
      description: 'One-off owner-approved expense submission.',
      category: 'program-room-expense-action',
      status: 'active',
      listed: false,
      instructions: GOAL,
      steps: projectPhysicalPlanToPlaybookSteps({ physicalPlan, existingSteps: [] }).steps,
      planData: physicalPlan,
      requiredTools: [TOOL],
      forbiddenTools: [],
      requireApprovals: [],
      approvalPolicy: 'unattended',
      defaultAgentId: agentId,
      collaboratorAgentIds: [],
      guardrails: ['Submit only the exact approved payload. Never construct or alter QuickBooks arguments.'],
      successCriteria: [],
      trigger: { type: 'manual', enabled: false },
      taskConfig: {
        kind: 'playbook',
        silenceWhenUnchanged: false,
        notifyOnBrief: false,
        outputDestination: null,
        readOnly: false,
        retryPolicy: 'none',
        failurePauseThreshold: 1,
        inputs: {
          roomProgramId: programId,
          roomId,
          expenseResultId: id,
          expenseActionId: actionId,
          roomResponsibilityAllowedTools: [TOOL],
          autoApprovedToolNames: [],
          readOnlyToolsOnly: false,
        },
      },
      createdAt: now,
      lastModified: now,
    })
    .returning()
    .get();
}
