import { useCallback, useEffect, useRef, type KeyboardEvent, type PointerEvent } from 'react';

/** Pointers nearer than this to the panel's left edge close it. */
const PANEL_SNAP_PX = 120;
const DRAG_START_PX = 3;

interface PanelEdgeProps {
  /** Names the panel that stands just before it. */
  label: string;
  collapsed: boolean;
  onCollapsedChange: (collapsed: boolean) => void;
}

/** The edge of a side panel: dragging it opens or closes the panel, it has no width of its own. */
export function PanelEdge({ label, collapsed, onCollapsedChange }: PanelEdgeProps) {
  const drag = useRef<{ startX: number; panelLeft: number; dragged: boolean } | null>(null);

  const onPointerDown = (event: PointerEvent<HTMLDivElement>) => {
    const panel = event.currentTarget.previousElementSibling;
    drag.current = {
      startX: event.clientX,
      panelLeft: panel?.getBoundingClientRect().left ?? 0,
      dragged: false,
    };
    event.currentTarget.setPointerCapture(event.pointerId);
    document.body.style.cursor = 'col-resize';
    document.body.style.userSelect = 'none';
  };

  const onPointerMove = (event: PointerEvent) => {
    const current = drag.current;
    if (!current) return;
    current.dragged ||= Math.abs(event.clientX - current.startX) >= DRAG_START_PX;
    if (!current.dragged) return;
    const shouldCollapse = event.clientX - current.panelLeft < PANEL_SNAP_PX;
    if (shouldCollapse !== collapsed) onCollapsedChange(shouldCollapse);
  };

  const endDrag = useCallback(() => {
    if (!drag.current) return;
    drag.current = null;
    document.body.style.cursor = '';
    document.body.style.userSelect = '';
  }, []);
  useEffect(() => endDrag, [endDrag]);

  const onKeyDown = (event: KeyboardEvent) => {
    const next = { Enter: !collapsed, ' ': !collapsed, ArrowLeft: true, ArrowRight: false }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    if (next !== collapsed) onCollapsedChange(next);
  };

  return (
    <div
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={collapsed ? 0 : 1}
      aria-valuemin={0}
      aria-valuemax={1}
      aria-valuetext={collapsed ? 'Closed' : 'Open'}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onLostPointerCapture={endDrag}
      onKeyDown={onKeyDown}
      className="relative z-10 -mr-2 w-2 shrink-0 cursor-col-resize touch-none before:absolute before:inset-y-0 before:left-0 before:w-0.5 hover:before:bg-line-2 active:before:bg-edge"
    />
  );
}
