import { and, eq, like } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { CADENCE_PREFILL, planAuthoring } from '#main/contracts/planAuthoring.ts';
import { authoringSessions, chatMessages, getDb } from '#main/db/index.ts';
import { getAuthoringFlag } from '#main/lib/index.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { ContextBudget } from '../ContextBudget.ts';
import { buildPlannerHints } from './buildPlannerHints.ts';
import {
  PLANNER_AUTHORING_ADDENDUM_CAP,
  PLANNER_STRICT_BINDING_ADDENDUM_CAP,
  PLANNER_SYSTEM_INSTRUCTIONS_CAP,
} from './limits.ts';
import {
  PLANNER_AUTHORING_ADDENDUM,
  PLANNER_STRICT_BINDING_ADDENDUM,
  PLANNER_SYSTEM_INSTRUCTIONS,
} from './plannerInstructions.ts';

const capped = (text: string, cap: number): string => new ContextBudget(cap).fit(text, cap);

export const isPlannerTurn = ({ agentId }: AgentTask): boolean => agentId.startsWith(PLANNER_ID_PREFIX);

/** How the planner works: the same in every turn. */
export function plannerInstructions({ workspaceId, authoringSessionId }: AgentTask): string {
  const example = `## A complete example\n\`\`\`json\n${planAuthoring.workedExample}\n\`\`\``;
  return [
    capped(PLANNER_SYSTEM_INSTRUCTIONS, PLANNER_SYSTEM_INSTRUCTIONS_CAP),
    authoringSessionId &&
      capped(`${PLANNER_AUTHORING_ADDENDUM}\n\n${example}`, PLANNER_AUTHORING_ADDENDUM_CAP),
    getAuthoringFlag(workspaceId, 'authoring.compiler_strict') &&
      capped(PLANNER_STRICT_BINDING_ADDENDUM, PLANNER_STRICT_BINDING_ADDENDUM_CAP),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** What the planner is told of this session and of plans like the one it writes. */
export function plannerSession({ workspaceId, authoringSessionId }: AgentTask, message: string): string {
  const { hintsSection, templateSection } = buildPlannerHints(
    workspaceId,
    (authoringSessionId && storedIntent(authoringSessionId)) || message,
  );
  return [hintsSection, templateSection, authoringSessionId && sessionState(authoringSessionId)]
    .filter(Boolean)
    .join('\n\n');
}

/** The owner's first words: later messages are about details. */
function storedIntent(authoringSessionId: string): string {
  const intent = getDb()
    .select({ intent: authoringSessions.intentJson })
    .from(authoringSessions)
    .where(eq(authoringSessions.id, authoringSessionId))
    .get()?.intent;
  return typeof intent?.raw === 'string' ? intent.raw : '';
}

function sessionState(authoringSessionId: string): string {
  const agenda = planAuthoring.computeAuthoringAgenda(authoringSessionId);
  return [
    planAuthoring.formatRequiredToolPromptSection(authoringSessionId),
    planAuthoring.formatSemanticIrSessionSnapshot(authoringSessionId) ?? chosenSchedule(authoringSessionId),
    agenda && `# Where the session stands\n${JSON.stringify(agenda)}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** Holds until there is a plan, which has a schedule of its own. The history that a model reads leaves such notes out. */
const chosenSchedule = (authoringSessionId: string): string | undefined =>
  getDb()
    .select({ note: chatMessages.content })
    .from(chatMessages)
    .innerJoin(authoringSessions, eq(authoringSessions.chatSessionId, chatMessages.sessionId))
    .where(
      and(
        eq(authoringSessions.id, authoringSessionId),
        eq(chatMessages.role, 'system'),
        like(chatMessages.content, `${CADENCE_PREFILL}%`),
      ),
    )
    .get()?.note;
