export interface PanelProps {
  /** What the panel is about, as the agent or the window gave it. */
  props: Record<string, unknown>;
  /** The layout: "workbench" where the panel has a window of its own, "row" where it is one of a sheet's rows. */
  variant?: string;
  onSubmit: (result: Record<string, unknown>) => void;
  onCancel: () => void;
  onApproveAll?: () => void;
  /** What approving all holds for; the chat when absent. */
  scope?: 'chat' | 'run';
}
