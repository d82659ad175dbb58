/*
 * Joins the cached reads of an authoring session, its live event stream and the planner's chat
 * into one object for the screen. Events arrive through followSession, which updates the stream
 * state and invalidates the reads, so the server stays the source of the plan and the steps. Some
 * effects react to the newest event of certain types to reread messages or end a reply. Others
 * mark the compile agent as working while a build runs and waits for nobody.
 */
import type { inferRouterOutputs } from '@trpc/server';
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import type { AppRouter } from '#main/router/index.ts';
import { useChatSessionContext } from '#renderer/chat/session/chatSessionContext.ts';
import { initialLiveTurn } from '#renderer/chat/session/liveTurn.ts';
import { rereadMessages } from '#renderer/chat/session/rereadMessages.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { plannerAgentId } from '#shared/agentTemplates.ts';
import type { AuthoringEvent } from '#shared/schemas/authoringEvent.ts';
import { BUILD_ENDINGS, deriveCurrentStepReview, derivePendingArbiter, newestOf } from './derivations.ts';
import { EMPTY_STREAM, followSession } from './followSession.ts';

export type OpenSession = inferRouterOutputs<AppRouter>['authoring']['get'];
export type Authoring = ReturnType<typeof useAuthoringSession>;

/** The verdict on a rehearsal follows its end without an event of its own. */
const VERDICT_WAIT = { everyMs: 3000, forMs: 60_000 };

/** The planner is in no list of agents, and what Tavrin itself tells it is not shown as the owner's words. */
function usePlannerChat(workspaceId: string) {
  const chat = useChatSessionContext();
  const activeAgent = useMemo(
    () => ({ id: plannerAgentId(workspaceId), name: 'Planner', avatar: '' }),
    [workspaceId],
  );
  // Only user messages that start with one of the two system marks are hidden. The memo keeps the
  // same array until the messages change.
  const messages = useMemo(
    () =>
      chat.messages.filter(({ role, content }) => role !== 'user' || !/^\[System( notice)?\] /.test(content)),
    [chat.messages],
  );
  return { ...chat, activeAgent, messages };
}

/** What the window knows of a session, kept current by its events. It stands inside the planner's chat. */
export function useAuthoringSession(session: OpenSession) {
  const { id: authoringSessionId, workspaceId, activeCompileSessionId, chatSessionId } = session;
  // A new object on each render, good enough as query input but unfit as an effect dependency.
  const ids = { workspaceId, authoringSessionId };
  const utils = api.useUtils();
  const { client } = utils;
  const chat = usePlannerChat(workspaceId);
  const [stream, setStream] = useState(EMPTY_STREAM);

  const { data: steps = [] } = api.authoring.listSteps.useQuery(ids, { staleTime: 0 });
  const { data: planView, error } = api.authoring.planView.useQuery(ids, { staleTime: 0 });
  const { data: outputPreview } = api.authoring.getOutputPreview.useQuery(ids, { staleTime: 0 });
  const { data: readiness } = api.authoring.promoteReadiness.useQuery(ids, {
    staleTime: 0,
    // Asks again every three seconds while a passed rehearsal has no verdict, for at most a minute
    // after its end: at 59 seconds it still does, at 61 no longer. False stops the polling.
    refetchInterval({ state: { data } }) {
      const endedAt = Date.parse(session.chainRehearsalCompletedAt ?? '');
      const isAwaited = session.chainRehearsalStatus === 'passed' && !data?.outputJudgeVerdict;
      return isAwaited && Date.now() - endedAt < VERDICT_WAIT.forMs && VERDICT_WAIT.everyMs;
    },
  });

  // Names the session in each call, so the cached reads of other sessions are left alone.
  async function invalidateReadModel(): Promise<void> {
    const { authoring } = utils;
    await Promise.all([
      authoring.get.invalidate(ids),
      authoring.listSteps.invalidate(ids),
      authoring.planView.invalidate(ids),
      authoring.promoteReadiness.invalidate(ids),
      authoring.getOutputPreview.invalidate(ids),
      authoring.getWorkflowGraph.invalidate(ids),
    ]);
  }
  // Lets the effects below call the latest version without listing it as a dependency, which would
  // subscribe anew on each render.
  const reread = useEffectEvent(() => void invalidateReadModel());

  useEffect(() => {
    // Built inside the effect so that the subscription depends on the two ids alone. The function
    // that followSession returns is the cleanup, so another session ends the old stream first.
    const followed = { workspaceId, authoringSessionId };
    return followSession({
      // Asks the server directly and not the cache, since an old sequence number would make stored
      // events look live.
      readLastSequence: async () => (await client.authoring.get.query(followed)).lastEventSequence,
      subscribe(sinceSequence, onData, onError) {
        const subscription = client.authoring.onUpdate.subscribe(
          { ...followed, sinceSequence },
          // What the events carry can be anything, which the client's types do not allow for.
          { onData: (event) => onData(event as AuthoringEvent), onError },
        );
        return () => subscription.unsubscribe();
      },
      onChange: setStream,
      invalidateReadModel: () => reread(),
    });
  }, [client, workspaceId, authoringSessionId]);

  // What the planner asks and drafts in its turn is no event of the session.
  const asked = chat.pendingPanel?.inputId;
  // Runs when a turn starts as well as when it ends, and whenever another panel is waiting.
  useEffect(() => reread(), [asked, chat.isStreaming]);

  // The event id is the trigger, so redraws of the stream without a new message cause no reread.
  const said = newestOf(stream.events, 'chat_message', 'state_milestone_reached')?.eventId;
  const rereadChat = useEffectEvent(() => void rereadMessages(utils, chatSessionId));
  useEffect(() => {
    if (said) rereadChat();
  }, [said]);

  const pendingArbiter = derivePendingArbiter(planView?.pendingInput);
  // The review comes from the events while the active build comes from the session, so the two can
  // disagree for a time. Comparing the build ids drops a review that belongs to another build.
  const review = deriveCurrentStepReview(stream.events);
  // A restart ends a build without an event.
  const currentStepReview = review?.compileSessionId === activeCompileSessionId ? review : undefined;

  // False while a step awaits review or a convergence decision is pending, and true again once
  // that is settled and the build is still active.
  const isAgentAtWork = activeCompileSessionId !== null && !currentStepReview && !pendingArbiter.convergence;
  const markAgent = useEffectEvent((isOn: boolean) =>
    isOn ? chat.markCompileAgentStarted() : chat.markCompileAgentEnded(),
  );
  // Start and end are paired through the cleanup, so leaving the screen during a build also ends
  // the mark.
  useEffect(() => {
    if (!isAgentAtWork) return undefined;
    markAgent(true);
    return () => markAgent(false);
  }, [isAgentAtWork]);

  // The compile agent's work shows as a reply, but is no turn: nothing else ends it.
  const rested = newestOf(
    stream.events,
    'compile_step_awaiting_review',
    'compile_convergence_exceeded',
    ...BUILD_ENDINGS,
  )?.eventId;
  // Asks the server whether a turn is running in this chat. If one is, its reply is left alone;
  // otherwise the live turn is reset.
  const endAgentReply = useEffectEvent(async () => {
    const turn = await client.chat.getStreamReplay.query({ sessionId: chatSessionId });
    if (!turn) chat.live.setState(initialLiveTurn);
  });
  useEffect(() => {
    // A failed request is ignored and leaves the reply as it is until the next such event.
    if (rested) endAgentReply().catch(() => {});
  }, [rested]);

  // The stream is spread in, so events, syncPending and graphRecomputing stand beside the reads.
  return {
    ...stream,
    ids,
    session,
    revision: session.revision,
    requirements: session.requirements,
    activeCompileSessionId,
    singleBus: session.singleBusEnabled,
    steps,
    planView,
    planError: error?.message,
    readiness,
    outputPreview,
    pendingArbiter,
    currentStepReview,
    chat,
    invalidateReadModel,
  };
}
