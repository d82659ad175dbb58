import { useRef, useState } from 'react';
import { toast } from 'sonner';
import type { StoreApi } from 'zustand';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { forgetPanelDraft } from '../panels/usePanelDraft.ts';
import { describeFormSubmission } from '../model/forms/describeFormSubmission.ts';
import { findFormTemplate, type FormTemplate } from './formTemplates.ts';
import { beginTurn, initialLiveTurn, type GatePanel, type LiveTurn } from './liveTurn.ts';

/** What waits for the owner: a panel of the running turn, or a form that the window opened itself. */
interface PendingPanel extends GatePanel {
  local?: true;
  localLabel?: string;
  localSummarize?: (values: Record<string, unknown>) => string;
  submitAction?: 'create_todo';
  localPresentation?: 'inline' | 'modal';
}

interface PanelOptions {
  live: StoreApi<LiveTurn>;
  gatePanel: GatePanel | null;
  activeSessionId: string | null;
  isShown: (sessionId: string | null) => boolean;
  /** A form that was filled in, as a message. */
  onFormMessage: (text: string) => void;
  /** A form was closed without a message. */
  onFormClosed: () => void;
}

const isForced = ({ props }: GatePanel): boolean => props.forceConfirm === true;

const mayDestroy = ({ props: { known } }: GatePanel): boolean =>
  isRecord(known) && known.effect === 'destructive';

/**
 * Whether the owner who has allowed everything on one card has also allowed another that comes up later. Who did so
 * where a mail was to be archived did not think of files that are replaced: that he is asked once more.
 */
export const isAllowedWith = (allowed: GatePanel, next: GatePanel): boolean =>
  next.panelType === 'tool_approval' && !isForced(next) && (mayDestroy(allowed) || !mayDestroy(next));

/** A question that a sentence answers. What the owner writes in the message box is that sentence. */
export const takesSentence = (panel: PendingPanel | null): panel is PendingPanel =>
  panel !== null && !panel.local && (panel.panelType === 'ask_user' || panel.panelType === 'request_review');

/** The panel that waits, and the owner's answers to it. */
export function usePanels({
  live,
  gatePanel,
  activeSessionId,
  isShown,
  onFormMessage,
  onFormClosed,
}: PanelOptions) {
  const workspaceId = useActiveProjectId();
  const { client, todos } = api.useUtils();
  const [opened, setForm] = useState<(PendingPanel & { sessionId: string | null }) | null>(null);
  const form = opened?.sessionId === activeSessionId ? opened : null;
  const formCount = useRef(0);
  // It ends when the owner leaves the chat: nobody remembers on coming back what was allowed there.
  const [allowedAll, setAllowedAll] = useState<{ sessionId: string | null; on: GatePanel }>();
  if (allowedAll && allowedAll.sessionId !== activeSessionId) setAllowedAll(undefined);
  const approveAllTools = allowedAll?.sessionId === activeSessionId ? allowedAll.on : undefined;
  const setApproveAllTools = (on: GatePanel | undefined) =>
    setAllowedAll(on && { sessionId: activeSessionId, on });

  // A form waits until the turn's question is answered.
  const pendingPanel: PendingPanel | null = gatePanel ?? form;

  /** Whether the answer was used. */
  async function answerGate(panel: GatePanel, answer: Record<string, unknown>): Promise<boolean> {
    const isAsked = live.getState().gatePanel?.inputId === panel.inputId;
    if (isAsked) live.setState({ gatePanel: null, isStreaming: true });
    try {
      const { success } = await client.chat.answerPanel.mutate({
        inputId: panel.inputId,
        answer: JSON.stringify(answer),
        ...(activeSessionId && { sessionId: activeSessionId }),
      });
      forgetPanelDraft(panel.inputId);
      if (success) return true;
      toast.error('This question is no longer open. Your answer was not used.');
      const isRunning = activeSessionId
        ? await client.chat.getStreamReplay.query({ sessionId: activeSessionId })
        : null;
      if (!isRunning && isShown(activeSessionId)) live.setState(initialLiveTurn);
      return false;
    } catch (error) {
      // The turn still waits for it, and says so itself where its chat is opened again.
      if (isShown(activeSessionId)) {
        live.setState((turn) => ({ ...(turn.isStreaming ? turn : beginTurn(turn)), gatePanel: panel }));
      }
      toast.error(error instanceof Error ? error.message : String(error));
      return false;
    }
  }

  async function createTodoFromForm(panel: PendingPanel, values: Record<string, unknown>): Promise<void> {
    const title = textOf(values.title);
    if (!title) return;
    const { priority, dueDate, description } = values;
    try {
      await client.todos.create.mutate({
        workspaceId,
        title,
        priority: priority === 'low' || priority === 'high' ? priority : 'medium',
        dueDate: typeof dueDate === 'string' && dueDate !== '' ? dueDate : null,
        description: typeof description === 'string' ? description : '',
        source: 'manual',
      });
      toast.success('To-do added');
      await Promise.all([todos.list.invalidate(), todos.queueItems.invalidate()]);
    } catch (error) {
      const filledIn = { ...panel, props: { ...panel.props, values }, sessionId: activeSessionId };
      setForm((other) => other ?? filledIn);
      toast.error(error instanceof Error ? error.message : String(error));
    }
  }

  function submitForm(panel: PendingPanel, result: Record<string, unknown>): void {
    setForm(null);
    if (result.skipped === true || result._cancelled === true) return onFormClosed();
    if (panel.submitAction === 'create_todo') {
      void createTodoFromForm(panel, result);
      return onFormClosed();
    }
    const label = panel.localLabel ?? 'form';
    onFormMessage(
      panel.localSummarize?.(result) ??
        `I filled out the ${label}. Here are the details:\n\n\`\`\`json\n${JSON.stringify(result, null, 2)}\n\`\`\``,
    );
  }

  return {
    pendingPanel,
    /** The card on which the owner has allowed everything. */
    approveAllTools,
    setApproveAllTools,
    answerGate,

    handlePanelSubmit(result: Record<string, unknown>): void {
      if (!pendingPanel) return;
      if (pendingPanel.local) submitForm(pendingPanel, result);
      else void answerGate(pendingPanel, result);
    },

    handlePanelCancel(): void {
      if (!pendingPanel) return;
      if (!pendingPanel.local) return void answerGate(pendingPanel, { _cancelled: true });
      setForm(null);
      onFormClosed();
    },

    handleApproveAll(): void {
      if (!pendingPanel || isForced(pendingPanel)) return;
      setApproveAllTools(pendingPanel);
      if (pendingPanel.panelType === 'tool_approval' && !pendingPanel.local) {
        void answerGate(pendingPanel, { action: 'approve' });
      }
    },

    openFormTemplate(
      templateId: string,
      presentation: 'inline' | 'modal' = 'inline',
      given?: FormTemplate,
    ): void {
      const template = given ?? findFormTemplate(templateId);
      if (!template || gatePanel) return;
      const { form: definition, label, values = {}, summarize, submitAction } = template;
      setForm({
        sessionId: activeSessionId,
        panelType: 'rich_form',
        inputId: `local-form-${templateId}-${++formCount.current}`,
        props: { ...definition, values },
        local: true,
        localLabel: label,
        localSummarize: summarize ?? ((result) => describeFormSubmission(label, definition, result)),
        ...(submitAction && { submitAction }),
        localPresentation: presentation,
      });
    },
  };
}
