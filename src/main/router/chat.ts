/*
 * Connects a page with the chat runtime: sessions are created, changed and listed, messages are
 * sent, and answers are followed as they grow. `sendMessage` starts the work, while the text
 * arrives through `onEvent`; a page that joins midway also asks for `getStreamReplay` and combines
 * the two by sequence. The subscriptions need an abort signal, so where the caller brings none
 * they get a fresh one that never fires. No chat state is held here.
 */
import { z } from 'zod';
import {
  createChatFromRun,
  createChatSession,
  deleteChatSession,
  followChat,
  followWaitingChats,
  getChatMessages,
  getChatMessageTrace,
  hasArrived,
  listChatSessions,
  routeAgent,
  sendChatMessage,
  updateChatSession,
  agentRuntime,
} from '#main/runtime/index.ts';
import { procedure, router } from './procedure.ts';

/**
 * Base for the calls that concern the live turn of one chat: cancelling it, replaying it and
 * following it.
 */
const inSession = procedure.input(z.object({ sessionId: z.string() }));

/**
 * Each part is optional, so an empty object is valid and a handler can't count on any of them.
 */
const pageContext = z.object({
  page: z.string().optional(),
  entityType: z.string().optional(),
  entityId: z.string().optional(),
  editorPhase: z.string().optional(),
});

/**
 * `sessionId`, `workspaceId` and `content` are the only mandatory fields. An empty `content`
 * passes this schema, and `requiredReview` is let through with no check of its shape, so code that
 * reads it has to narrow it first. `routeAgent` borrows `modelOverride` from here, so a change to
 * that field alters both calls.
 */
const message = z.object({
  sessionId: z.string(),
  workspaceId: z.string(),
  /** "__assistant__" for the built-in assistant; left out for the chat's own agent. */
  agentId: z.string().nullish(),
  content: z.string(),
  modelOverride: z.string().nullish(),
  mode: z.enum(['chat', 'action']).optional(),
  researchMode: z.boolean().optional(),
  pageContext: pageContext.optional(),
  contextRefs: z.array(z.object({ type: z.string(), id: z.string() })).optional(),
  excludeContextIds: z.array(z.string()).optional(),
  requiredReview: z.unknown().optional(),
  isComposed: z.boolean().optional(),
  typed: z.string().optional(),
});

/** Chats and the turns that answer in them. */
export const chatRouter = router({
  listSessions: procedure
    .input(z.object({ workspaceId: z.string() }))
    .query(({ input }) => listChatSessions(input.workspaceId)),

  createSession: procedure
    .input(
      z.object({
        workspaceId: z.string(),
        agentId: z.string().nullish(),
        incognito: z.boolean().optional(),
      }),
    )
    .mutation(({ input }) => createChatSession(input)),

  createSessionFromRun: procedure
    .input(
      z.object({ workspaceId: z.string(), agentId: z.string(), title: z.string(), sourceRunId: z.string() }),
    )
    .mutation(({ input }) => createChatFromRun(input)),

  updateSession: procedure
    .input(z.object({ id: z.string(), agentId: z.string().nullish(), title: z.string().optional() }))
    .mutation(({ input: { id, ...changes } }) => {
      // The id is split off so that `changes` holds nothing but what may be altered. With { id:
      // 'a', title: 'Plan' } the call gets 'a' and { title: 'Plan' }. An `agentId` of null also
      // passes and is handed on as null, not as left out.
      updateChatSession(id, changes);
      return { success: true };
    }),

  deleteSession: procedure.input(z.object({ id: z.string() })).mutation(async ({ input }) => {
    // Awaited so that success is reported only once the deletion has finished; if it fails, the
    // caller gets the error instead.
    await deleteChatSession(input.id);
    return { success: true };
  }),

  hasArrived: procedure
    .input(
      z.object({
        workspaceId: z.string(),
        sessionId: z.string().nullable(),
        content: z.string(),
        sentAt: z.string(),
      }),
    )
    .query(({ input }) => hasArrived(input)),

  getMessages: procedure
    .input(z.object({ sessionId: z.string(), from: z.string().optional() }))
    .query(({ input }) => getChatMessages(input.sessionId, input.from)),

  /** For a message whose trace was too large to come along. */
  getMessageTrace: procedure
    .input(z.object({ messageId: z.string() }))
    .query(({ input }) => getChatMessageTrace(input.messageId)),

  routeAgent: procedure
    .input(
      z.object({ workspaceId: z.string(), query: z.string(), modelOverride: message.shape.modelOverride }),
    )
    .mutation(({ input }) => routeAgent(input.workspaceId, input.query, input.modelOverride)),

  sendMessage: procedure.input(message).mutation(({ input }) => sendChatMessage(input)),

  /** `success` is false when no turn was running. */
  cancelMessage: inSession.mutation(async ({ input }) => ({
    success: await agentRuntime.abortChat(input.sessionId),
  })),

  answerPanel: procedure
    .input(z.object({ inputId: z.string(), answer: z.string(), sessionId: z.string().optional() }))
    .mutation(({ input }) => ({
      success: agentRuntime.provideInput(input.inputId, input.answer, input.sessionId),
    })),

  getStreamReplay: inSession.query(({ input }) => agentRuntime.liveChat(input.sessionId)),

  onWaiting: procedure
    .input(z.object({ workspaceId: z.string() }))
    .subscription(({ input, signal }) =>
      followWaitingChats(input.workspaceId, signal ?? new AbortController().signal),
    ),

  onEvent: inSession.subscription(({ input, signal }) =>
    followChat(input.sessionId, signal ?? new AbortController().signal),
  ),
});
