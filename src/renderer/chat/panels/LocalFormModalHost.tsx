import { textOf } from '#shared/isRecord.ts';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import type { ChatSession } from '../session/useChatSession.ts';
import { DynamicPanelHost } from './DynamicPanelHost.tsx';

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
