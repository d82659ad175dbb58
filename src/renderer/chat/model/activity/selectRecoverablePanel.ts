import { isRecord } from '#shared/isRecord.ts';

interface RecoverablePanel {
  panelType: string;
  inputId: string;
  props: Record<string, unknown>;
}

interface Known {
  /** Live or replayed events: that a panel was resolved is never stored. */
  events: readonly { type: string }[];
  pendingPanel?: { inputId: string } | null;
  /** What the owner answered in this window. */
  providedInputIds: ReadonlySet<string>;
}

/** The panel to show again after a reload. Only the last one can still be waiting. */
export function selectRecoverablePanel({
  events,
  pendingPanel,
  providedInputIds,
}: Known): RecoverablePanel | undefined {
  if (pendingPanel && !providedInputIds.has(pendingPanel.inputId)) return undefined;
  const resolved = new Set(
    events.flatMap((event) =>
      event.type === 'ui_panel_resolved' && 'inputId' in event ? event.inputId : [],
    ),
  );
  const last = events.findLast(isPanel);
  if (!last || resolved.has(last.inputId) || providedInputIds.has(last.inputId)) return undefined;
  if (last.inputId === pendingPanel?.inputId) return undefined;
  const { panelType, inputId, props } = last;
  return { panelType, inputId, props: isRecord(props) ? props : {} };
}

const isPanel = (event: {
  type: string;
}): event is { type: 'ui_panel'; panelType: string; inputId: string; props?: unknown } => {
  const { type, panelType, inputId } = event as Record<string, unknown>;
  return type === 'ui_panel' && Boolean(panelType) && Boolean(inputId);
};
