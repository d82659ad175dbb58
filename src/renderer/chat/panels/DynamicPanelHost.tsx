import { CircleAlert } from 'lucide-react';
import { createElement, useMemo, type ComponentType } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { textOf } from '#shared/isRecord.ts';
import { useMarkdownLoaded } from '../markdown/MarkdownContent.tsx';
import { RawValue } from '../results/RawValue.tsx';
import type { ChatSession } from '../session/useChatSession.ts';
import { ConfirmationPanel } from './approval/ConfirmationPanel.tsx';
import { CredentialEgressPanel } from './approval/CredentialEgressPanel.tsx';
import { ToolApprovalPanel } from './approval/ToolApprovalPanel.tsx';
import { ChatCard } from './ChatCard.tsx';
import { RichFormPanel } from './form/RichFormPanel.tsx';
import type { PanelProps } from './panelProps.ts';
import { AskUserPanel } from './questions/AskUserPanel.tsx';
import { FormPanel } from './questions/FormPanel.tsx';
import { MultiSelectPanel } from './questions/MultiSelectPanel.tsx';
import { PreviewDiffPanel } from './questions/PreviewDiffPanel.tsx';
import { asFirstShown } from './usePanelDraft.ts';

interface DynamicPanelHostProps extends PanelProps {
  panelType: string;
  /** With it, what the owner has entered is still there when the question is shown again, also elsewhere. */
  inputId?: string | undefined;
  /** Nothing of it may be stored, not even until the window closes. */
  isOffRecord?: boolean;
}

/** Draws what waits for the owner, whatever kind it is. */
export function DynamicPanelHost({
  panelType,
  inputId,
  isOffRecord = false,
  props,
  ...handlers
}: DynamicPanelHostProps) {
  const Panel = getPanel(panelType);
  const shown = useMemo(
    () => (inputId ? asFirstShown(inputId, props, !isOffRecord) : props),
    [inputId, props, isOffRecord],
  );
  const panel = { ...handlers, props: shown };
  // Its text would take another height as it comes, and move the answers away from the pointer.
  if (useMarkdownLoaded() === undefined) return null;
  return Panel ? (
    <>
      {/* The next question of the same run takes the place of this one, and not its answer. */}
      {createElement(Panel, { key: inputId, ...panel })}
      {props.mayMislead === true && (
        <p className="mt-1.5 px-1 text-small text-ink-2">
          Never type a password or a code here. Tavrin asks for them only under Settings › Connections.
        </p>
      )}
    </>
  ) : (
    <GenericFallbackPanel panelType={panelType} props={panel.props} onCancel={panel.onCancel} />
  );
}

/** How each kind of question to the owner is drawn. */
export const CHAT_PANELS: Record<string, ComponentType<PanelProps>> = {
  ask_user: AskUserPanel,
  request_review: AskUserPanel,
  form: FormPanel,
  rich_form: RichFormPanel,
  multi_select: MultiSelectPanel,
  preview_diff: PreviewDiffPanel,
  confirmation: ConfirmationPanel,
  tool_approval: ToolApprovalPanel,
  credential_egress_approval: CredentialEgressPanel,
};

const panels = new Map<string, ComponentType<PanelProps>>(Object.entries(CHAT_PANELS));

/** Draws every panel of a kind from now on. */
export const registerPanel = (panelType: string, panel: ComponentType<PanelProps>): void =>
  void panels.set(panelType, panel);

const getPanel = (panelType: string): ComponentType<PanelProps> | undefined => panels.get(panelType);

interface GenericFallbackPanelProps extends Pick<PanelProps, 'props' | 'onCancel'> {
  panelType: string;
}

/** A panel that this window can't draw. The owner can still get past it. */
const GenericFallbackPanel = ({ panelType, props, onCancel }: GenericFallbackPanelProps) => (
  <ChatCard
    icon={<CircleAlert />}
    title={`Unknown panel: ${panelType}`}
    actions={
      <Button size="sm" onClick={onCancel}>
        Dismiss
      </Button>
    }
  >
    <RawValue value={props} className="max-h-[200px]" />
  </ChatCard>
);

/** What waits for the owner, where it was asked. */
export function PanelInThread({ chat }: { chat: ChatSession }) {
  const { pendingPanel, handlePanelSubmit, handlePanelCancel, handleApproveAll, activeSession } = chat;
  if (!pendingPanel || pendingPanel.localPresentation === 'modal') return null;
  const { panelType, inputId, props, local } = pendingPanel;
  return (
    <div className="mt-2">
      <DynamicPanelHost
        key={inputId}
        inputId={local ? undefined : inputId}
        isOffRecord={activeSession?.incognito ?? !chat.isPinned}
        panelType={panelType}
        props={props}
        onSubmit={handlePanelSubmit}
        onCancel={handlePanelCancel}
        onApproveAll={handleApproveAll}
      />
    </div>
  );
}

type FormHost = Pick<ChatSession, 'pendingPanel' | 'handlePanelSubmit' | 'handlePanelCancel'>;

/** Forms that the window opens by itself in a dialog. */
export function LocalFormModalHost({ chat }: { chat: FormHost }) {
  const { pendingPanel, handlePanelSubmit, handlePanelCancel } = chat;
  if (!pendingPanel?.local || pendingPanel.localPresentation !== 'modal') return null;
  const { panelType, inputId, props, localLabel } = pendingPanel;
  const title = textOf(props.title) ?? localLabel ?? 'Form';
  return (
    <Dialog
      open
      onOpenChange={(isOpen) => !isOpen && handlePanelCancel()}
      title={title}
      // Only read out: the form shows its own.
      className="max-w-160 [&>h2]:sr-only [&>h2+div]:pt-4.5"
    >
      <DynamicPanelHost
        key={inputId}
        panelType={panelType}
        props={props}
        variant="workbench"
        onSubmit={handlePanelSubmit}
        onCancel={handlePanelCancel}
      />
    </Dialog>
  );
}
