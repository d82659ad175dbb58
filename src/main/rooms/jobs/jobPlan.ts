/** What a job's agent is told, and the approved plan that holds it to that. */
import { BROWSER_INTEGRATION_ID } from '#main/connections/index.ts';
import { hashJson } from '#main/lib/index.ts';
import { bareBrowserToolName } from '#shared/browser/tools.ts';
import {
  ROOM_BACKGROUND_QUIET,
  type ProgramRoomOperationalPlan,
  type ProgramRoomResponsibility,
} from '#shared/rooms/index.ts';
import { PhysicalPlanSchema, type PhysicalPlan } from '#shared/schemas/physicalPlan.ts';

const WORK =
  'Put what the owner has to decide or do on a card, one for each matter, with its source (publish_room_result). Say plainly what you could not find out; one gap must not hold up the rest.';
const KEEPING =
  'What later runs compare with, such as a list of prices, belongs in one document of this job (publish_room_artifact). The owner reads it too.';
const EXPENSES =
  'A receipt that is to be booked is a card of the work type expense_candidate. Give it only references that are certain, and look among the purchases whether it is booked already. You book nothing yourself.';
const BROWSING =
  'In the browser you can only open addresses and read pages, so use the address of the page that you need. If opening one needs the owner’s approval, say that you could not check, and what mends it: they ask in this room once to open that page, and choose “Let this room do this from now on without asking”.';
const CLOSING = `Your final answer appears in the room, for the owner: what you found and what it means, in a few plain sentences, with any question that you have. When nothing has changed for them, answer only: ${ROOM_BACKGROUND_QUIET}`;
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
  roomPlan: ProgramRoomOperationalPlan,
): string {
  const { firstTask, purpose, kind, accountableAgentKey, requiredCapabilities, sourceRequirements } = entry;
  const teammate = roomPlan.team.find(({ key }) => key === accountableAgentKey);
  const integrationIds = [...requiredCapabilities, ...sourceRequirements].map((need) => need.integrationId);
  return [
    firstTask,
    `What this job is for: ${purpose}`,
    // A teammate who was made for the room has it in their profile.
    teammate?.kind === 'existing' && `What you are in this room for: ${teammate.goal}`,
    WORK,
    integrationIds.includes(BROWSER_INTEGRATION_ID) && BROWSING,
    requiredCapabilities.some(({ integrationId }) => integrationId === 'quickbooks') && EXPENSES,
    ...(kind === 'stewardship' ? [STEWARDSHIP, acceptedRoomPlanSummary(roomPlan)] : [KEEPING]),
    CLOSING,
  ]
    .filter(Boolean)
    .join('\n');
}

/** `prompt` is the job's. Its run is told that before the plan, whose one step only names the work. */
export function approvedPlan(
  { key, title }: ProgramRoomResponsibility,
  tools: readonly string[],
  planHash: string,
  approvedAt: string,
  prompt: string,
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
        goal: title,
        actionType: 'analyze',
        stepType: 'judgment',
        ...(tools.length === 1 && { toolName: tools[0] }),
        riskLevel: 'low',
        approvalRequired: false,
        optional: false,
        judgmentScope: prompt,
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
