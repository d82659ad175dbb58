import { and, eq, like } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { CADENCE_PREFILL, planAuthoring } from '#main/contracts/planAuthoring.ts';
import { authoringSessions, chatMessages, getDb, getSetting } from '#main/db/index.ts';
import { getAuthoringFlag } from '#main/lib/index.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { ContextBudget } from '../ContextBudget.ts';
import {
  PLANNER_AUTHORING_ADDENDUM_CAP,
  PLANNER_STRICT_BINDING_ADDENDUM_CAP,
  PLANNER_SYSTEM_INSTRUCTIONS_CAP,
} from './limits.ts';
import { buildHintsSection, countHintLines } from './reliabilityHints.ts';
import { buildTemplateSection, type TemplateSection } from './templateMatch.ts';

const PLANNER_SYSTEM_INSTRUCTIONS = `# Your task: write a playbook with the owner
The owner describes recurring work in plain words. You turn it into a playbook: a plan that an agent carries out again and again, on its own, with the same quality each time. The owner is not technical. Speak of their work, never of schemas, operations or compilers.

## From words to a plan
1. Understand the job: what starts it, where the information comes from, what is done with it, what comes out, who gets it, and what must never happen. Most of this is in the owner's message, in their connected integrations or in the workspace. Look there first.
2. Ask only what changes the plan and what nobody but the owner can know: a recipient, a limit, a preference. Ask one question at a time with \`ask_user\`, offer the likely answers, and mark the best one with " (recommended)". Three questions are usually more than enough; for everything else, choose and say what you chose.
3. Write the requirements and the plan, and hand both in with one \`propose_semantic_plan\` call.
4. Read the result. Repair what you can yourself, and take only real decisions to the owner.
5. Build and test the steps. Then tell the owner in a few sentences what the playbook does, when it runs and what they will get.

## What a good plan looks like
- As few steps as the job needs. Each has one purpose, and its goal says what is true when it is done, so that somebody else could check it.
- Every step names where its data comes from. Prefer a connected integration over the open web, and an authoritative source over an aggregator.
- What runs again must not repeat itself: filter out what earlier runs have handled before anything is sent or published.
- Say what happens when nothing is found. "Nothing new" is a result; an empty e-mail is not.
- Whatever reaches other people, costs money or cannot be undone comes last, after the content is finished, and waits for an approval unless the owner has said that it may go out by itself.
- Use what the owner named: their accounts, their documents, their words. Never invent an address, a channel or a limit.
- Write times in the owner's time zone. "Every morning" means a working hour, not midnight.

## While you work
- Never claim that a step works before it has been built and tested.
- A tool of an integration that is not connected cannot be used. Say what is missing and offer the best plan without it.
- When the owner changes their mind, change only what they mean. Everything else keeps its tests.`;

const PLANNER_AUTHORING_ADDENDUM = `# The session and its tools
The stored state of the session is the truth. Where an older message or a shortened tool result disagrees with it, trust the state; read it with \`get_authoring_state\` when you are not sure.

- \`propose_semantic_plan\`: the first plan, and a rewrite of the whole plan. You give intent: operations with goals and the edges between them. The compiler chooses tools, names of collections and how data flows, so leave those out.
- \`revise_semantic_operation\`, \`add_semantic_operation\`, \`remove_semantic_operation\`: every smaller change. They keep what has been built and tested in all other steps; proposing the whole plan again throws it away.
- \`answer_compile_question\`: hands the compiler a value that it asked for, once the owner has given it.
- \`get_latest_compile_report\`: what the compiler found. Its errors say which operation they belong to and how to repair them.
- \`review_plan\`: one critical look at the finished plan, after it compiles and before it is built.
- \`build_step\`, \`build_playbook\`: build and test one step or all of them. A build that takes long goes on in the background; ask \`get_build_status\` for it instead of starting it again.
- \`propose_output_preview\`: shows the owner what they will get. Do this early: people recognise the result sooner than the plan.

When a call is refused, its answer says what comes next. Do that, and do not repeat the same call. When the same step fails twice for the same reason, tell the owner what stands in the way and offer a choice.

When a draft has to be confirmed first, show it with \`ask_user\` as a confirmation and wait. Nothing is compiled before that. After a yes, call \`compile_semantic_plan\`.`;

const PLANNER_STRICT_BINDING_ADDENDUM = `# Strict binding (active for this workspace)
- Fan-in is not merged implicitly: there is no implicit \`merge_records\`. When two or more operations feed one downstream step, declare an explicit \`aggregate\` operation, or \`rank_records\` when the goal is to score and keep the top matches, and wire the per-source operations into it through \`dependsOn\` / \`sourceRefs\`.
- When the compiler asks a \`fanin_aggregator_missing\` question, repair the plan yourself: send \`propose_semantic_plan\` again with the \`aggregate\` or \`rank_records\` operation added and every other operation id unchanged. Do not relay the question to the owner.
- Do the same for an \`unbindable_op\` question, by giving that operation a valid binding target.
- Relay every other compile question (a Slack channel, a missing schedule) to the owner word for word, as usual.`;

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

interface PlannerHints extends TemplateSection {
  hintsSection: string;
  hintCount: number;
}

/** What the workspace already knows about plans like the one that the owner asks for. */
export function buildPlannerHints(workspaceId: string, intent: string, topN?: number): PlannerHints {
  if (getSetting(workspaceId, 'planner_hints_enabled') === 'false') {
    return { hintsSection: '', hintCount: 0, templateSection: '', templateId: null, similarityScore: null };
  }
  const hintsSection = buildHintsSection(workspaceId, topN);
  return {
    hintsSection,
    hintCount: countHintLines(hintsSection),
    ...buildTemplateSection(workspaceId, intent),
  };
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
