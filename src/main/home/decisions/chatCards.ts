/** The cards of chats in which an agent has stopped for the owner. */
import { and, eq } from 'drizzle-orm';
import { agents, authoringSessions, chatInputGates, chatSessions, getDb } from '#main/db/index.ts';
import { programForRoomSession } from '#main/rooms/definitions/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import { rankFor, type DecisionAction, type DecisionCard } from '#shared/feed/index.ts';
import {
  AGENT_BUILDER_SESSION_TITLE_PREFIX,
  DIRECT_SESSION_TITLE_PREFIX,
} from '#shared/schemas/chatSessionTitles.ts';
import { panelGate } from './panelGate.ts';

/** `shownInputs`: the questions that runs ask in their chats. They have cards already. */
export function chatCards(
  workspaceId: string,
  now: number,
  shownInputs: ReadonlySet<string>,
): DecisionCard[] {
  // Read once and used twice. A gate left out because of `shownInputs` still puts its chat into
  // `known`, so that chat gets no private card in its place.
  const gates = pendingGates(workspaceId);
  return [
    ...gates.filter(({ inputId }) => !shownInputs.has(inputId)).map((gate) => gateCard(gate, now)),
    ...privateCards(workspaceId, now, new Set(gates.map(({ sessionId }) => sessionId))),
  ];
}

/**
 * The inner join ties each gate to its chat and so to the workspace. Agents come by a left join: a
 * gate stays in the list when its chat has no agent, with `agentName` and `agentAvatar` null.
 */
const pendingGates = (workspaceId: string) =>
  getDb()
    .select({
      inputId: chatInputGates.inputId,
      panelType: chatInputGates.panelType,
      props: chatInputGates.props,
      createdAt: chatInputGates.createdAt,
      workspaceId: chatSessions.workspaceId,
      sessionId: chatSessions.id,
      title: chatSessions.title,
      agentId: chatSessions.agentId,
      agentName: agents.name,
      agentAvatar: agents.avatar,
    })
    .from(chatInputGates)
    .innerJoin(chatSessions, eq(chatSessions.id, chatInputGates.sessionId))
    .leftJoin(agents, eq(agents.id, chatSessions.agentId))
    .where(and(eq(chatInputGates.status, 'pending'), eq(chatSessions.workspaceId, workspaceId)))
    .all();
type Gate = ReturnType<typeof pendingGates>[number];

/** Some chats have a screen of their own, and the chat's own list does not hold them. */
function screenOf({ workspaceId, sessionId, title, agentId }: Gate): { href?: string; programId?: string } {
  // The first match wins: a room's chat opens at the room's route whatever its title says, and
  // only this case gives a `programId`.
  const program = programForRoomSession(workspaceId, sessionId);
  if (program) return { href: program.route, programId: program.id };
  if (title.startsWith(DIRECT_SESSION_TITLE_PREFIX) && agentId)
    return { href: `/programs/direct/${encodeURIComponent(agentId)}` };
  if (title.startsWith(AGENT_BUILDER_SESSION_TITLE_PREFIX)) return { href: '/agents/new' };
  // Comes last, so that this table is read only for chats that neither the room nor the title has
  // placed.
  const authoring = getDb()
    .select({ id: authoringSessions.id })
    .from(authoringSessions)
    .where(eq(authoringSessions.chatSessionId, sessionId))
    .get();
  // The empty object makes `gateCard` open the chat through `chats.open` instead of a link.
  return authoring ? { href: `/playbooks/new?authoringSessionId=${encodeURIComponent(authoring.id)}` } : {};
}

const chatCard = (sessionId: string, since: string, now: number) => {
  // A start later than `now` counts as age 0: with `since` 5 seconds ahead, -5000 becomes 0, so
  // neither the rank nor the sorting sees a negative age.
  const ageMs = Math.max(now - Date.parse(since), 0);
  return {
    source: { type: 'chat', id: sessionId },
    kind: 'question',
    lifecycle: 'awaiting_input',
    statusChip: null,
    priority: null,
    rank: rankFor({ blocking: true, priority: 'high', ageMs }, now),
    ageMs,
    teammate: null,
  } as const;
};

function gateCard(gate: Gate, now: number): DecisionCard {
  const { inputId, panelType, props, sessionId, title, createdAt } = gate;
  const { href, programId } = screenOf(gate);
  // The callback only describes the answer and sends nothing. It names both the chat and the
  // input, so that the action reaches the right gate later.
  const panel = panelGate({ inputId, panelType, props }, (answer) => ({
    via: 'chats.answer',
    sessionId,
    inputId,
    answer,
  }));
  const open: DecisionAction = {
    id: 'open',
    label: 'Open chat',
    tone: 'ghost',
    resolves: href ? { via: 'navigate', href } : { via: 'chats.open', sessionId },
  };
  // Later entries win: `panel` overrides the shared fields of `chatCard`, and the ids override
  // both. Two panel actions become three with 'Open chat', while three stay as they are. The title
  // loses one leading tag, so '[x] Quote the sign' becomes 'Quote the sign', and an empty rest
  // becomes null.
  return {
    ...chatCard(sessionId, createdAt, now),
    ...panel,
    id: `chat:${sessionId}:${inputId}`,
    decisionKey: `chat:${sessionId}:${inputId}`,
    actions: panel.actions.length < 3 ? [...panel.actions, open] : panel.actions,
    meta: title.replace(/^\[\w+\] /, '') || null,
    // An ordinary chat is with the assistant, who also carries runs under this name.
    agentName: gate.agentName ?? (gate.agentId || href ? null : DEFAULT_ASSISTANT_AGENT_NAME),
    agentAvatar: gate.agentAvatar || null,
    href: href ?? null,
    ...(programId && { programId }),
  };
}

/** Of a chat that must leave no trace nothing is stored, and its card says nothing of it. */
function privateCards(workspaceId: string, now: number, known: ReadonlySet<string>): DecisionCard[] {
  return agentRuntime.waitingChats().flatMap(({ sessionId, kind }): DecisionCard[] => {
    if (known.has(sessionId)) return [];
    // The runtime is asked without a workspace, so this row decides: a chat that is not incognito,
    // or belongs to another workspace, yields no card.
    const session = getDb()
      .select({ updatedAt: chatSessions.updatedAt })
      .from(chatSessions)
      .where(
        and(
          eq(chatSessions.id, sessionId),
          eq(chatSessions.workspaceId, workspaceId),
          eq(chatSessions.incognito, true),
        ),
      )
      .get();
    if (!session) return [];
    // The spread comes first, so that `lifecycle` can turn from 'awaiting_input' to
    // 'awaiting_review'. The key holds no input id: a second wait in the same chat has the same
    // key.
    return [
      {
        ...chatCard(sessionId, session.updatedAt, now),
        lifecycle: 'awaiting_review',
        id: `chat:${sessionId}`,
        decisionKey: `chat:${sessionId}`,
        title: `An incognito chat has ${kind === 'approval' ? 'an approval' : 'a question'} for you`,
        what: null,
        meta: null,
        agentName: null,
        agentAvatar: null,
        href: null,
        actions: [
          {
            id: 'open',
            label: 'Open chat',
            tone: 'primary',
            resolves: { via: 'chats.open', sessionId },
          },
        ],
      },
    ];
  });
}
