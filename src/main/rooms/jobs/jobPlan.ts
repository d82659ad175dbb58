/** What a job's agent is told, and the approved plan that holds it to that. */
import { BROWSER_INTEGRATION_ID } from '#main/connections/index.ts';
import { hashJson } from '#main/lib/index.ts';
import { bareBrowserToolName } from '#shared/browser/tools.ts';
import type { ProgramRoomOperationalPlan, ProgramRoomResponsibility } from '#shared/rooms/index.ts';
import { PhysicalPlanSchema, type PhysicalPlan } from '#shared/schemas/physicalPlan.ts';

const BOUNDARY =
  'Work only inside this room’s saved sources, tools, budget, and guardrails. Use saved work-session checkpoints and filter_unseen before staging repeated evidence.';
const WEB_ACCESS =
  'If this work needs public web information and this run has no web tools, do what the room’s material allows, then call propose_workflow_web_access so the owner can approve web access with one click. Do not record the missing access as a work-session item, close any open work session with limitReached, and never claim a search you did not run.';
const PUBLISHING =
  'Publish each meaningful finding as its own source-linked room result. Keep missing evidence explicit. One incomplete item must not stop other useful items from being staged.';
const EXPENSES =
  'Publish each supported expense as workType expense_candidate with typed expenseCandidate fields and exact source evidence. Resolve vendorRef with search_vendors, and sourceAccountRef (the bank or credit-card account) and categoryAccountRef (the expense-category account) with search_accounts, only on a confident match; otherwise leave the reference null. Check search_purchases for a plausible existing match on vendor, amount and date before marking status possible_duplicate. Stage for review only: never call a QuickBooks create, update, delete, payment or import tool in this responsibility.';
const BROWSING =
  'In the browser you can only open addresses and read pages, so use the address of the page that you need. If opening one needs the owner’s approval, say that you could not check, and what mends it: they ask in this room once to open that page, and choose “Let this room do this from now on without asking”.';
const QUIET =
  'If nothing meaningful changed, complete quietly after updating coverage; do not manufacture a room message.';
const STEWARDSHIP =
  'Inspect current room health and propose bounded improvements only. Do not add tools, sources, teammates, schedules, grants, or budget, and do not edit your own mandate.';
const HEALTH_CHECK_RULES = [
  'The allowed tools of the current run are the capability boundary. Empty tools, permissions or cost fields on an agent record are workspace defaults, not missing capabilities.',
  'A newly created room with no prior output, or a teammate without an assigned responsibility, is no health defect. Report only an accepted-plan mismatch, a required source that readiness marked unavailable, stalled or repeatedly failing work, repeated corrections, or avoidable cost supported by room evidence.',
  'Do not invent a schedule, recipient, delivery destination or prior promise. Report what the accepted setup does not state as unspecified.',
];

export const responsibilityPlanHash = (
  setupId: string,
  setupRevision: number,
  accepted: ProgramRoomResponsibility,
  tools: readonly string[],
): string => hashJson([setupId, setupRevision, accepted, tools]);

const listed = (labels: string[]): string => labels.join(', ') || 'none required';

function acceptedRoomPlanSummary({ team, responsibilities }: ProgramRoomOperationalPlan): string {
  const lines = responsibilities
    .filter(({ kind }) => kind === 'operational')
    .map(({ title, accountableAgentKey, cadence, firstTask, requiredCapabilities, sourceRequirements }) =>
      [
        `- ${title} — owner: ${team.find(({ key }) => key === accountableAgentKey)?.name ?? accountableAgentKey}`,
        `cadence: ${cadence.description}${cadence.schedule ? ` (${cadence.schedule})` : ''}`,
        `first work: ${firstTask}`,
        `capabilities: ${listed(requiredCapabilities.map(({ label }) => label))}`,
        `sources: ${listed(sourceRequirements.map(({ label, required }) => `${label} (${required ? 'required' : 'optional'})`))}`,
      ].join('; '),
    );
  return ['Accepted room setup (authoritative for this health check):', ...lines, ...HEALTH_CHECK_RULES].join(
    '\n',
  );
}

export function responsibilityPrompt(
  entry: ProgramRoomResponsibility,
  teammateGoal: string | undefined,
  roomPlan: ProgramRoomOperationalPlan,
): string {
  return [
    entry.firstTask,
    teammateGoal && `Accountable teammate's room goal: ${teammateGoal}`,
    `Standing responsibility: ${entry.purpose}`,
    `Success evidence: ${entry.successEvidence.join('; ')}`,
    BOUNDARY,
    WEB_ACCESS,
    [...entry.requiredCapabilities, ...entry.sourceRequirements].some(
      ({ integrationId }) => integrationId === BROWSER_INTEGRATION_ID,
    ) && BROWSING,
    PUBLISHING,
    entry.requiredCapabilities.some(({ integrationId }) => integrationId === 'quickbooks') ? EXPENSES : QUIET,
    ...(entry.kind === 'stewardship' ? [STEWARDSHIP, acceptedRoomPlanSummary(roomPlan)] : []),
  ]
    .filter(Boolean)
    .join('\n');
}

/** `goal` is the job's prompt. */
export function approvedPlan(
  { key, title, successEvidence }: ProgramRoomResponsibility,
  tools: readonly string[],
  planHash: string,
  approvedAt: string,
  goal: string,
): PhysicalPlan {
  // Opening a page counts as a write. It is the only one in a job's list of tools, and that list still binds.
  const opensPages = tools.some((tool) => bareBrowserToolName(tool) === 'browser_navigate');
  return PhysicalPlanSchema.parse({
    wesVersion: '0.1',
    id: `room-responsibility:${key}`,
    compiledFromHash: planHash,
    approvedAt,
    approvedBy: 'program_room_owner_activation',
    outdated: false,
    steps: [
      {
        id: `${key}-work`,
        title,
        goal,
        actionType: 'analyze',
        stepType: 'judgment',
        ...(tools.length === 1 && { toolName: tools[0] }),
        riskLevel: 'low',
        approvalRequired: false,
        optional: false,
        successCriteria: successEvidence,
        judgmentScope: goal,
        rationale:
          'Executes the exact owner-accepted responsibility using only room-scoped read and internal staging tools.',
        allowedTools: tools,
      },
    ],
    forbiddenActions: [
      ...(opensPages ? [] : ['external_write']),
      'external_send',
      'destructive',
      'financial',
    ],
    riskSummary: { overall: 'low', highRiskSteps: [] },
    estimatedDurationSeconds: 300,
    estimatedCostUsd: null,
    version: 1,
    executionPolicy: { maxRetries: 1, allowPartialRerun: true },
  });
}
