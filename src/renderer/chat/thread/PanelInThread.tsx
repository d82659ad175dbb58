/*
 * Shows the panel that is pending in the chat session inside the thread, and draws nothing when
 * there is none or when it is to be presented as a modal.
 */
import { DynamicPanelHost } from '../panels/DynamicPanelHost.tsx';
import type { ChatSession } from '../session/useChatSession.ts';

/** What waits for the owner, where it was asked. */
export function PanelInThread({ chat }: { chat: ChatSession }) {
  const { pendingPanel, handlePanelSubmit, handlePanelCancel, handleApproveAll } = chat;
  if (!pendingPanel || pendingPanel.localPresentation === 'modal') return null;
  const { panelType, inputId, props } = pendingPanel;
  // The key remounts the host whenever inputId changes, so state held in one panel does not leak
  // into the next.
  return (
    <div className="mt-2">
      <DynamicPanelHost
        key={inputId}
        panelType={panelType}
        props={props}
        onSubmit={handlePanelSubmit}
        onCancel={handlePanelCancel}
        onApproveAll={handleApproveAll}
      />
    </div>
  );
}
