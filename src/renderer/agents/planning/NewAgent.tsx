/*
 * Leads the owner from a sentence about an agent to a finished one, in three steps drawn by the
 * same component: the question, the planning conversation and the form. Which step shows follows
 * from two pieces of state: a planning with a session id comes first, then a prefilled form, and
 * otherwise the question. The planning is also kept in session storage, so a reload returns to the
 * conversation. Both the conversation and the form end in the same function, which clears what was
 * kept, adds the agent to a room if one was named, and opens its settings.
 */
import { useState } from 'react';
import { Link, useNavigate, useSearchParams } from 'react-router';
import { toast } from 'sonner';
import { ChatSessionProvider } from '#renderer/chat/session/ChatSessionProvider.tsx';
import { useModelAccess } from '#renderer/chat/session/useModelAccess.ts';
import { BackLink } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { fromHere, type LeadOn } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { forgetUnsentFields, useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { Page, PageHeading } from '#renderer/ui/Page.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { agentBuilderAgentId } from '#shared/agentTemplates.ts';
import { AgentEditor } from '../editor/AgentEditor.tsx';
import type { AgentForm } from '../editor/agentForm.ts';
import { agentPath, TextLink } from '../parts.tsx';
import {
  applyAgentPrefill,
  readStoredAgentPlanning,
  storeAgentPlanning,
  type AgentDraft,
  type Planning,
} from './agentDraft.ts';
import { PlanningPane } from './PlanningPane.tsx';

/**
 * The text area holds typed and pasted input to this many characters.
 */
const MAX_INTENT_LENGTH = 10_000;
const CREATED = 'Agent created';
const JOINED = 'Agent created and added to the room';

/** From a description, through a conversation that drafts the agent, to its form. `?addToProgram=` names a room for it. */
export function NewAgent({ workspaceId }: { workspaceId: string }) {
  const navigate = useNavigate();
  const { canUseLLM, lacksModel } = useModelAccess();
  // Passed as a function, so storage is read on mount and not on each render.
  const [planning, setPlanning] = useState(() => readStoredAgentPlanning(workspaceId));
  const [text, setText] = useUnsentText('agent wish', planning?.intent);
  // Stays undefined until the owner goes on to the form; setting it is what brings the form up.
  const [prefill, setPrefill] = useState<AgentForm>();
  // Storage and state change together, so what a reload brings back is the step that was on
  // screen. Undefined ends the planning in both.
  const plan = (next: Planning | undefined) => {
    storeAgentPlanning(workspaceId, next);
    setPlanning(next);
  };
  const start = api.agents.startBuilderSession.useMutation({
    // The intent is taken from the variables of the mutation, since the text on screen may have
    // been edited while the request was under way.
    onSuccess: ({ sessionId }, { intent }) => plan({ intent, sessionId }),
    onError: toastError,
  });
  // Serves both ways to the form: an empty draft from the question, and the derived one from the
  // conversation.
  const takeDraft = (draft: AgentDraft) => {
    // The session has to go first: the conversation is checked before the form when drawing, so
    // with a session id left the prefill would not show.
    plan(undefined);
    // What was changed in a form without a draft does not belong into this one.
    if (Object.keys(draft).length > 0) forgetUnsentFields(workspaceId, 'agent:new');
    // The typed text serves as the description unless the draft brings its own, which wins because
    // it is spread later.
    setPrefill(applyAgentPrefill({ description: text.trim(), ...draft }));
  };
  const programId = useSearchParams()[0].get('addToProgram');
  const { client, programs } = api.useUtils();
  /** `isNews`: the owner has not been told of the agent yet. */
  const openCreated = async (agentId: string, leadOn: LeadOn, isNews: boolean) => {
    // The agent exists by now, so the kept conversation and the typed wish are dropped before
    // anything that can fail.
    storeAgentPlanning(workspaceId, undefined);
    setText('');
    // Hands the message and the navigation to `leadOn` and returns its answer, which decides below
    // whether a toast is raised. `query` is added behind "?tab=settings", so it has to begin with
    // "&".
    const show = (said: string, query = '') =>
      leadOn(said, (isThere) => {
        void navigate(`${agentPath(agentId)}?tab=settings${query}`, { replace: isThere });
      });
    if (!programId) {
      const isThere = show(CREATED);
      // An agent opened from the conversation passes false for `isNews`, so its creation is not
      // announced here.
      if (isThere && isNews) toast.success(CREATED);
      return;
    }
    try {
      // Awaited before leaving, because the message and the address both depend on whether the
      // agent got into the room.
      await client.programs.addCrewMember.mutate({ workspaceId, programId, agentId });
      void programs.invalidate();
      if (show(JOINED, `&addedToProgram=${encodeURIComponent(programId)}`)) toast.success(JOINED);
    } catch (error) {
      // Something thrown that is not an Error gives false, and an Error may have no message; both
      // end as "unknown error" below.
      const reason = error instanceof Error && error.message;
      toast.error(`Agent created, but it couldn't join the room: ${reason || 'unknown error'}`);
      // A failed join does not undo the agent, so it is opened all the same, without the room in
      // the address.
      show(CREATED);
    }
  };

  // A planning that was stored without a session id falls through to the later steps, as there is
  // no conversation to resume.
  if (planning?.sessionId) {
    return (
      <ChatSessionProvider
        pinnedSessionId={planning.sessionId}
        selectedAgent={{ id: agentBuilderAgentId(workspaceId) }}
      >
        <PlanningPane
          intent={planning.intent}
          onStartOver={() => plan(undefined)}
          onTakeDraft={takeDraft}
          onOpenCreated={(id) => void openCreated(id, fromHere(), false)}
        />
      </ChatSessionProvider>
    );
  }
  const strip = <BackLink to="/agents">Agents</BackLink>;
  if (prefill) {
    return (
      <Page measure="details" strip={strip}>
        <PageHeading title="New agent" />
        <AgentEditor prefill={prefill} onCreatedReady={(id, leadOn) => void openCreated(id, leadOn, true)} />
      </Page>
    );
  }

  const intent = text.trim();
  const begin = () => {
    // The same conditions as on the button are checked here, because the Enter key gets here
    // without passing the button. They also keep a second press from starting a second session.
    if (intent && canUseLLM && !start.isPending) start.mutate({ workspaceId, intent });
  };
  return (
    <Page measure="question" strip={strip}>
      <PageHeading
        title="Describe your new agent"
        subtitle="Say what you want this agent to do. We'll draft its role, tools, and guardrails with you — you can edit everything before saving."
      />
      <Sheet className="grid gap-3 p-4">
        <TextArea
          autoFocus
          rows={4}
          aria-label="What the agent should do"
          maxLength={MAX_INTENT_LENGTH}
          placeholder="e.g. A financial analyst that monitors revenue dashboards and writes a weekly summary…"
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => {
            // Shift and Enter makes a new line, and an Enter that confirms an input method's
            // suggestion must not send the text half written.
            if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
            // Keeps the line break out of the text even when `begin` then decides to do nothing.
            event.preventDefault();
            begin();
          }}
        />
        {lacksModel && (
          <p className="text-ui text-ink-2">
            Planning needs a model. <TextLink to="/settings?section=credentials">Add an API key</TextLink>, or
            fill in the form yourself.
          </p>
        )}
        <div className="flex gap-2">
          <Link to="/agents" className={buttonStyles({ variant: 'quiet' })}>
            Cancel
          </Link>
          <Button className="ml-auto" onClick={() => takeDraft({})}>
            Fill in the form
          </Button>
          <Button variant="accent" disabled={!intent || !canUseLLM} pending={start.isPending} onClick={begin}>
            Start planning
          </Button>
        </div>
      </Sheet>
      <p className="mt-4 text-ui text-ink-2">
        Looking for a ready-made agent? <TextLink to="/programs/new?fresh=1">Browse solution packs</TextLink>
      </p>
    </Page>
  );
}
