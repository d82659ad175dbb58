/*
 * Shows the planning conversation next to a preview of the agent it has produced so far. The pane
 * sends the owner's intent as the first message of an empty session; from then on the preview
 * works the draft out again from the tool calls in the messages and in the live reply. Both halves
 * read the same chat session from context, so the pane has to stand inside its provider. The draft
 * is not stored here: it is derived on render and handed to the caller when the owner goes on to
 * the form.
 */
import { useEffect, useEffectEvent, useRef } from 'react';
import { extractCreatedEntities } from '#renderer/chat/model/activity/createdEntities.ts';
import { collectToolCalls } from '#renderer/chat/model/activity/toolCalls.ts';
import { useChatSessionContext, useLiveTurn } from '#renderer/chat/session/chatSessionContext.ts';
import { traceStateOf } from '#renderer/chat/session/sessionMessages.ts';
import { BackLink } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { TopStrip } from '#renderer/shell/TopStrip.tsx';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { readableName } from '#shared/readableName.ts';
import { agentBuilderAgentId } from '#shared/agentTemplates.ts';
import { Conversation } from '../Conversation.tsx';
import { deriveAgentDraft, storeAgentPlanning, type AgentDraft } from './agentDraft.ts';

/**
 * The intent is used by the pane itself; the three callbacks are passed on to the preview, whose
 * footer calls them.
 */
interface PlanningPaneProps {
  intent: string;
  onStartOver: () => void;
  /**
   * Gets the draft as it stands at the click, which may lack any of its fields.
   */
  onTakeDraft: (draft: AgentDraft) => void;
  /**
   * Called with the id of an agent that the conversation has already stored, so the receiver opens
   * it and creates nothing.
   */
  onOpenCreated: (agentId: string) => void;
}

/** The conversation that designs an agent, with the agent as it stands beside it. */
export function PlanningPane({ intent, ...ways }: PlanningPaneProps) {
  const chat = useChatSessionContext();
  const agentId = agentBuilderAgentId(useActiveProjectId());
  // Loading has to be over first: a resumed session may have no messages yet while they are being
  // fetched, and would otherwise get the intent a second time.
  const isEmpty = !chat.messagesLoading && chat.messages.length === 0;
  // A ref and not state, as it changes nothing on screen and has to hold its value at once when
  // the effect runs again.
  const hasBegun = useRef(false);
  // Reads the newest chat, agent id and intent without making them dependencies, so the effect
  // below runs for a change of `isEmpty` and not for each change of the chat.
  const begin = useEffectEvent(
    () => void chat.sendDirectMessage({ agentId, content: intent, mode: 'action' }),
  );
  useEffect(() => {
    if (!isEmpty || hasBegun.current) return;
    // Set before sending, so that a second run of the effect, as in React's strict mode, finds it
    // and stops.
    hasBegun.current = true;
    begin();
  }, [isEmpty]);
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <TopStrip>
        <BackLink to="/agents">Agents</BackLink>
        <h1 className="text-head">New agent</h1>
      </TopStrip>
      <div className="flex min-h-0 flex-1">
        <Conversation greeting="What should this agent do?" />
        <DraftPreview {...ways} />
      </div>
    </div>
  );
}

/** Follows the reply that is coming by itself, so that the conversation is not drawn again with it. */
function DraftPreview({ onStartOver, onTakeDraft, onOpenCreated }: Omit<PlanningPaneProps, 'intent'>) {
  const chat = useChatSessionContext();
  const live = useLiveTurn(chat, (turn) => turn.traceState);
  // The order matters: messages first and the live reply last, because both the draft and the
  // created agent are settled by the latest entry. A message without a trace state adds nothing.
  const traces = [...chat.messages.flatMap((message) => traceStateOf(message) ?? []), live];
  // Calls that ended in an error are left out, so a failed attempt cannot override what an earlier
  // call had settled. Once the configuration is complete, the button to the form stays pending
  // while the reply streams, as the call that stores the agent may still follow.
  const { draft, isComplete } = deriveAgentDraft(
    traces.flatMap(collectToolCalls).filter(({ status }) => status !== 'error'),
  );
  // The conversation's last call stores the agent itself: saving its draft as well would make a second one.
  const createdId = traces
    .flatMap(extractCreatedEntities)
    .findLast(({ entityType }) => entityType === 'agent')?.id;
  const workspaceId = useActiveProjectId();
  const { agents } = api.useUtils();
  // Does nothing until an agent has been created. The stored planning is cleared on cleanup and
  // not at once, so a reload before leaving still comes back to this conversation.
  useEffect(() => {
    if (!createdId) return;
    void agents.list.invalidate();
    // However the owner leaves, the next new agent starts afresh.
    return () => storeAgentPlanning(workspaceId, undefined);
  }, [createdId, agents, workspaceId]);
  // Wraps a way out so that a reply still streaming is cancelled first; leaving does not wait for
  // the cancellation. "Review agent" is not wrapped and lets the reply run on.
  const leaving = (leave: () => void) => () => {
    if (chat.isStreaming) void chat.handleCancel();
    leave();
  };
  // The keys are the headings, shown in this order. A missing or empty list gets no section, and
  // repeated lines are drawn once, since each line is also its React key.
  const lists = {
    Plan: draft.planOutline,
    Tools: draft.tools?.map(readableName),
    Permissions: draft.permissions?.map(readableName),
    'Standing instructions': draft.memory,
    Restrictions: draft.restrictions,
  };
  return (
    <aside aria-label="Draft of the agent" className="flex w-72 shrink-0 flex-col pr-4 pb-4 text-ui">
      <Sheet className="flex min-h-0 flex-1 flex-col">
        <div tabIndex={0} className="grid flex-1 content-start gap-3 overflow-y-auto rounded-3 p-4">
          <div className="flex items-center gap-2">
            <AgentAvatar name={draft.name ?? ''} decorative />
            <h2 className="mr-auto min-w-0 truncate text-title">{draft.name ?? 'Your agent'}</h2>
            <Pill tone={createdId ? 'done' : 'neutral'}>{createdId ? 'Created' : 'Draft'}</Pill>
          </div>
          {draft.role && <p className="font-medium">{draft.role}</p>}
          <p className="text-ink-2">
            {draft.description ??
              (!draft.role && 'Its role, tools and guardrails appear here as you settle them.')}
          </p>
          {Object.entries(lists).map(([title, lines = []]) =>
            lines.length === 0 ? null : (
              <section key={title}>
                <h3 className="kind">{title}</h3>
                <ul className="mt-1 list-disc pl-4">
                  {[...new Set(lines)].map((line) => (
                    <li key={line}>{line}</li>
                  ))}
                </ul>
              </section>
            ),
          )}
        </div>
        <footer className="flex justify-between gap-2 border-t border-line p-3">
          <Button variant="quiet" onClick={leaving(onStartOver)}>
            Start over
          </Button>
          {createdId ? (
            <Button variant="accent" onClick={() => onOpenCreated(createdId)}>
              Review agent
            </Button>
          ) : (
            <Button pending={isComplete && chat.isStreaming} onClick={leaving(() => onTakeDraft(draft))}>
              Edit in the form
            </Button>
          )}
        </footer>
      </Sheet>
    </aside>
  );
}
