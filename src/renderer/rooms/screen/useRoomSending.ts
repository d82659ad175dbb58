/*
 * Carries the owner's words to the room by the way that fits its state: as the answer to an open
 * question, as the continuation of a stopped request, or as a new request. Composer text passes
 * through `sendRoomRequest` and `sendDraft`, while ready-made answers skip the draft and go
 * straight to `submit`. What is busy is worked out from the conversation, the mutations held here
 * and those still running in the shared cache. The draft is cleared only after its words have been
 * taken, so a failed send can be repeated.
 */
import { useIsMutating } from '@tanstack/react-query';
import { getMutationKey } from '@trpc/react-query';
import { useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { cardSendRefusal, useClientRequestId, useRoomRequestSend } from '#renderer/cards/room/roomSends.ts';
import type { Mention } from '#renderer/chat/composer/mentions.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import type { RoomKey } from '#renderer/shell/unsentWork.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ProgramRoomRequest, RoomRequiredReview, SubmitRoomRequestInput } from '#shared/rooms/index.ts';
import type { RoomDraft } from '../composer/roomDraft.ts';
import type { RoomConversation } from '../conversation/useRoomConversation.ts';
import type { Room } from './roomContext.ts';
import { useOpenQuestion } from './useOpenQuestion.ts';
import type { RoomFocus } from './useRoomFocus.ts';

interface Sending extends Pick<Room, 'key' | 'session' | 'canUseLLM'> {
  /** The owner may choose who answers, and with which model. */
  offersChoice: boolean;
  talk: RoomConversation;
  draft: RoomDraft;
  focus: RoomFocus;
  isSavingSetup: boolean;
  setError: (message: string | undefined) => void;
  /** Brings the conversation back where the wall covers it. */
  showTalk: () => void;
}

/**
 * An Error with an empty message gives the fallback too, as does anything thrown that is not an
 * Error.
 */
export const messageOf = (error: unknown, fallback: string): string =>
  (error instanceof Error && error.message) || fallback;

const contextRefsOf = (mentions: readonly Mention[]) =>
  mentions.flatMap(({ type, id }) => (type === 'todo' || type === 'skill' ? [] : [{ type, id }]));

/** The owner's words carry on only what the owner has asked for. */
const takesWords = ({ stop, background, requester }: ProgramRoomRequest): boolean =>
  stop?.resumable === true && !background && requester.kind === 'local_user';

/**
 * Mutation keys are arrays, which a Set would compare by identity. As JSON text, equal keys match.
 */
const sendingKeys = new Set(
  [api.programs.submitRoomRequest, api.programs.resumeStoppedRoomRequest].map((procedure) =>
    JSON.stringify(getMutationKey(procedure)),
  ),
);

/**
 * The variables of a mutation in the cache are of unknown shape, hence the check. Both ids must
 * agree, so a send in one room does not block another.
 */
const isOfRoom = ({ workspaceId, programId }: RoomKey, input: unknown): boolean =>
  isRecord(input) && input.workspaceId === workspaceId && input.programId === programId;

/** Sending to a room, carrying on what has stopped, and stopping. A failure leaves the composer as it is. */
export function useRoomSending(room: Sending) {
  const { key, session, canUseLLM, talk, draft, focus, isSavingSetup, setError } = room;
  const sender = useRoomRequestSend();
  const [chosenAgentId, setAgentId] = useState<string>();
  // Null stands for no override and is turned into undefined when the request is built.
  const [model, setModel] = useState<string | null>(null);
  // Until the owner chooses, this follows the agent of the session, even when the session arrives
  // late.
  const agentId = chosenAgentId ?? session?.agentId ?? '';
  const stop = api.programs.stopRoomRequest.useMutation({
    onSuccess: talk.refresh,
    onError: ({ message }) => setError(message),
  });
  // It has no error handler, because `sendDraft` awaits it and the catch in `sendRoomRequest`
  // reports the failure.
  const resume = api.programs.resumeStoppedRoomRequest.useMutation({ onSuccess: talk.refresh });
  /** The room stores the words before it goes on, which may fail: sent again, they must not count twice. */
  const resumption = useClientRequestId();

  const isGone = useRef(false);
  useEffect(() => {
    // The ref outlives the extra cleanup and rerun of effects in React's Strict Mode, so it has to
    // be set back here. Otherwise a mounted screen would count as gone and its errors would go to
    // a toast.
    isGone.current = false;
    return () => void (isGone.current = true);
  }, []);

  const { controlled, stopped } = talk;
  const requestBusy = Boolean(controlled ?? stopped);
  // Whoever comes back while a message is on its way finds it in the composer, and must not send it twice.
  const isUnderWay = useIsMutating({
    predicate: ({ options: { mutationKey }, state }) =>
      sendingKeys.has(JSON.stringify(mutationKey)) && isOfRoom(key, state.variables),
  });
  const isSending = sender.pending || resume.isPending || isUnderWay > 0;
  const waitsForOwner = controlled?.state.startsWith('needs_') === true;
  const answerQuestion = useOpenQuestion(key, waitsForOwner);
  // A request in progress holds the next message back, unless it waits for the owner with a
  // question that a sentence can answer.
  const isFree = !controlled || answerQuestion !== undefined;
  const canSend = talk.ready && canUseLLM && isFree && !isSending && !stop.isPending && !isSavingSetup;
  // With a card or a document in focus the words are about that, and become a new request instead
  // of waking the stopped one.
  const resumes = stopped && takesWords(stopped) && !focus.card && !focus.document ? stopped : undefined;

  // Gives false when the send yields nothing, and lets a rejection through, so callers have to
  // handle both.
  async function submit(
    input: Omit<SubmitRoomRequestInput, 'clientRequestId' | 'workspaceId' | 'programId'>,
  ) {
    const accepted = await sender.send({ ...key, kind: 'conversation', ...input });
    if (!accepted) return false;
    talk.rememberAcceptedRequest(accepted.request);
    void talk.refresh();
    return true;
  }

  async function sendDraft(
    choice: Pick<SubmitRoomRequestInput, 'agentId' | 'modelOverride' | 'requiredReview'>,
  ) {
    // The composer may change while the calls below are awaited, so each route sends and clears by
    // this snapshot.
    const sent = draft.store.getState();
    const objective = sent.content.trim();
    // An open question comes before a stopped request, and both before a new one. The first two
    // routes send neither mentions nor the choice of agent and model, which is why they pass only
    // `content` and `about` to `clearSent`.
    if (answerQuestion) {
      await answerQuestion(objective);
      draft.clearSent({ content: sent.content, about: sent.about });
      void talk.refresh();
      return;
    }
    if (resumes) {
      // The id belongs to this request and these words. A failed call throws before `forget`, so
      // the same words can go out again under the same id.
      const clientRequestId = resumption.idFor([resumes.id, objective]);
      await resume.mutateAsync({ ...key, requestId: resumes.id, message: objective, clientRequestId });
      resumption.forget();
      draft.clearSent({ content: sent.content, about: sent.about });
      return;
    }
    // A card wins over a document, so at most one of the two targets is set. Each names the
    // revision that the owner had on the screen.
    const { card } = focus;
    const document = card ? undefined : focus.document;
    const isAccepted = await submit({
      objective,
      contextRefs: contextRefsOf(sent.mentions),
      target: card && { kind: 'record', id: card.id, revision: card.record.revision },
      artifactTarget: document && { id: document.id, revision: document.revision },
      ...choice,
    });
    if (!isAccepted) return;
    // A document is the target of one message only, while a card stays in focus for the next.
    if (document) focus.setDocumentTarget(undefined);
    draft.clearSent(sent);
  }

  // Given an answer, this leaves the composer's text alone and always makes a new request. Blank
  // text ends here without an error.
  const sendRoomRequest = (answer?: string, requiredReview?: RoomRequiredReview) => {
    const objective = (answer ?? draft.store.getState().content).trim();
    if (!canSend || objective === '') return;
    setError(undefined);
    // The answer to a message about a card arrives on that card.
    if (!focus.card) room.showTalk();
    const choice = {
      ...(room.offersChoice && { agentId, modelOverride: model ?? undefined }),
      ...(requiredReview && { requiredReview }),
    };
    (answer === undefined ? sendDraft(choice) : submit({ objective, ...choice })).catch((error: unknown) => {
      const reason = messageOf(error, 'Could not send. Please retry.');
      if (isGone.current) toast.error(`Your message was not sent: ${reason}`);
      else setError(reason);
      // It may have arrived all the same, or a card may have changed.
      void talk.refresh();
    });
  };

  // Resolves to whether the room took the answers and does not reject when the send fails: that
  // becomes a message for the room and for `onRefused`.
  const sendResultAnswers: Room['sendResultAnswers'] = async (objective, target, options = {}) => {
    const { answers, cardAction = false, onRefused } = options;
    const refuse = (reason: string) => {
      setError(reason);
      onRefused?.(reason);
      return false;
    };
    const refusal = cardSendRefusal({
      hasSession: session !== undefined,
      canUseLLM,
      sending: isSending || isSavingSetup,
      roomBusy: requestBusy,
      cardAction,
    });
    // 'wait' gives false without a message, since a send is only held up for now. Other refusals
    // are shown.
    if (refusal) return refusal !== 'wait' && refuse(refusal);
    setError(undefined);
    try {
      // The last line of a card's answers is an instruction to the agent, not the owner's words.
      const asAnswers = answers && { cardAnswers: true, displayText: objective.replace(/\n.*$/, '') };
      // For the answers 'Yes', 'No' and a closing instruction, each on its own line, `displayText`
      // keeps the first two lines while the objective carries all three. Text of a single line is
      // shown whole.
      const isAccepted = await submit({ objective, target, ...asAnswers });
      if (!isAccepted) onRefused?.('The room did not take this request. Try again.');
      return isAccepted;
    } catch (error) {
      return refuse(messageOf(error, 'Could not send answers. Please retry.'));
    }
  };

  return {
    requestBusy,
    canSend,
    isSending,
    /** The next message carries the stopped request on. */
    resumes: resumes !== undefined,
    sendRoomRequest,
    sendResultAnswers,
    execution: controlled && {
      stopping: stop.isPending,
      waitsForOwner,
      takesAnswer: answerQuestion !== undefined,
      onStop: () => {
        // A second press while the stop is on its way sends nothing.
        if (!stop.isPending) stop.mutate({ ...key, requestId: controlled.id });
      },
    },
    choice: room.offersChoice ? { agentId, setAgentId, model, setModel } : undefined,
  };
}

export type RoomSending = ReturnType<typeof useRoomSending>;
