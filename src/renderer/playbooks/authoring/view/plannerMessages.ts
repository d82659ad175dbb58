/*
 * Sends messages to the planner agent on the owner's behalf, or drafts them in the chat input for
 * the owner to finish. Once per mount it looks on the server whether an untouched session has a
 * user message yet, and sends the session's goal if there is none. Retry and step failure go out
 * at once as instructions marked [System]. Drafts and questions about a step only fill the input,
 * so the owner decides when they are sent.
 */
import { useEffect, useEffectEvent, useRef, type RefObject } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { plannerAgentId } from '#shared/agentTemplates.ts';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import type { Authoring } from '../session/useAuthoringSession.ts';

const REDRAFT = {
  semantic_ir:
    "[System] Your previous attempt did not produce a compiled semantic plan. Reframe the user's request as a record_pipeline plan and call propose_semantic_plan with a complete Requirements + SemanticPlan envelope.",
  legacy:
    "[System] Your previous attempt produced no playbook steps. Reframe the user's request as a playbook design task and propose steps via propose_step before calling output_playbook.",
};

export type PlannerMessages = ReturnType<typeof usePlannerMessages>;

/** What the screen says to the planner, or puts into the owner's mouth. */
export function usePlannerMessages({ session, chat }: Authoring, chatPane: RefObject<HTMLElement | null>) {
  const { client } = api.useUtils();
  const { chatSessionId: sessionId } = session;
  const send = (content: string) =>
    void chat.sendDirectMessage({
      sessionId,
      agentId: plannerAgentId(session.workspaceId),
      content,
      mode: 'action',
    });

  // The goal is the first message. What the window remembers of the chat may be from before it was sent.
  const isUntouched =
    session.state === 'drafting' && !session.semanticPlan && !session.promotedPlaybookId && chat.canUseLLM;
  const hasLooked = useRef(false);
  // As an effect event this reads the latest session and chat when it runs, without making them
  // dependencies of the effect below.
  const sendGoal = useEffectEvent(async () => {
    const messages = await client.chat.getMessages.query({ sessionId });
    if (!messages.some(({ role }) => role === 'user')) send(session.intent.raw);
  });
  useEffect(() => {
    if (!isUntouched || hasLooked.current) return;
    // Set before the query is sent, so that a rerun of the effect while the answer is on its way
    // cannot send the goal twice.
    hasLooked.current = true;
    sendGoal().catch(toastError);
  }, [isUntouched]);

  // The prefix that askAboutStep wrote last, kept so that the next question can replace it.
  const stepPrefix = useRef('');
  function write(text: string): void {
    chat.setInput(text);
    // The field has to be rendered with the new text first; a caret set earlier would be placed by
    // the old value.
    requestAnimationFrame(() => {
      const field = chatPane.current?.querySelector<HTMLTextAreaElement>('form[aria-label=Message] textarea');
      field?.focus();
      field?.setSelectionRange(text.length, text.length);
    });
  }

  return {
    // An empty draft is filtered out, so the text then starts without blank lines; otherwise it
    // follows the draft as a new paragraph.
    draftIntoChat: (text: string) => write([chat.input.trim(), text].filter(Boolean).join('\n\n')),
    askAboutStep({ key, label }: PlanStepView): void {
      const { input } = chat;
      // Asking about step B after step A turns 'About the step "A" (a): why?' into 'About the step
      // "B" (b): why?'. If the owner has altered the old prefix it no longer matches, and the
      // whole input is kept behind the new one.
      const own = input.startsWith(stepPrefix.current) ? input.slice(stepPrefix.current.length) : input;
      stepPrefix.current = `About the step "${label}" (${key}): `;
      write(stepPrefix.current + own);
    },
    handleRetryDraft: () => send(REDRAFT[session.authoringMode]),
    handleFixStepFailure: ({ stepId, toolName }: { stepId: string; toolName?: string }) =>
      send(
        `[System] Step ${stepId}${toolName ? ` (tool: ${toolName})` : ''} failed its most recent rehearsal. The test_activity row above this message has the input, output preview, and error. Inspect it and call revise_step to address the failure (adjust arguments, swap tool, or refine wiring). Do NOT call the tool directly; only edit the step.`,
      ),
  };
}
