import { Panel, useReactFlow, useViewport } from '@xyflow/react';
import { Crosshair, Info, Maximize2, Minimize2, Minus, Plus, RotateCcw, Scan } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Popover } from '#renderer/ui/Popover.tsx';
import type { WorkflowFlowProps } from '../stepTrack.ts';

interface ToolbarProps extends Pick<WorkflowFlowProps, 'focus' | 'onFocus' | 'schedule'> {
  onAdd?: () => void;
  addDisabled?: boolean;
  addReason?: string | undefined;
}

export function WorkflowCanvasToolbar(props: ToolbarProps) {
  const { focus, onFocus, onAdd, addDisabled, addReason, schedule } = props;
  return (
    <div className="flex h-11 shrink-0 items-center gap-1 border-b border-line px-2">
      {schedule}
      <Popover
        label="Canvas interaction guide"
        className="grid gap-2"
        trigger={<IconButton icon={Info} label="Canvas interaction guide" />}
      >
        <h3 className="font-semibold">Arrange and connect steps</h3>
        <p>
          Drag a grip to move a step. Drag its bottom port onto another step to add a connection, then review
          and save it.
        </p>
        <p>
          Use Edit connections in the step inspector for keyboard editing. Arrow keys move a focused step.
        </p>
        <ul className="text-ink-2">
          <li>━ Uses output</li>
          <li>┄ Runs after</li>
          <li>┄ Approval required</li>
        </ul>
      </Popover>
      <span className="flex-1" />
      {onAdd && (
        <Button
          size="sm"
          variant="quiet"
          disabled={addDisabled}
          title={addDisabled ? addReason : undefined}
          onClick={onAdd}
        >
          <Plus />
          Add step
        </Button>
      )}
      {onFocus && (
        <IconButton
          icon={focus ? Minimize2 : Maximize2}
          label={focus ? 'Return to conversation' : 'Focus workflow'}
          onClick={() => onFocus()}
        />
      )}
    </div>
  );
}

export function WorkflowCanvasControls({
  selectedKey,
  onReset,
}: {
  selectedKey: string | null;
  onReset?: () => void;
}) {
  const flow = useReactFlow();
  const { zoom } = useViewport();
  const fit = (id: string) => void flow.fitView({ nodes: [{ id }], padding: 0.3, maxZoom: 1 });
  return (
    <Panel
      position="bottom-left"
      role="toolbar"
      aria-label="Canvas view controls"
      className="m-3 flex items-center rounded-2 border border-line-2 bg-raised p-0.5"
    >
      <IconButton icon={Minus} label="Zoom out" onClick={() => void flow.zoomOut()} />
      <output aria-label="Canvas zoom" aria-live="off" className="w-9 text-center text-small">
        {Math.round(zoom * 100)}%
      </output>
      <IconButton icon={Plus} label="Zoom in" onClick={() => void flow.zoomIn()} />
      <span className="mx-1 h-4 border-l border-line-2" />
      <IconButton icon={Scan} label="Fit workflow" onClick={() => void flow.fitView({ padding: 0.2 })} />
      {selectedKey && (
        <Button
          size="sm"
          variant="quiet"
          className="w-7 px-0"
          aria-label="Fit selected"
          title="Fit selected step"
          onClick={() => fit(selectedKey)}
        >
          <Crosshair className="size-4!" />
        </Button>
      )}
      {onReset && (
        <Button
          size="sm"
          variant="quiet"
          className="w-7 px-0"
          aria-label="Reset node layout"
          title="Restore automatic layout"
          onClick={onReset}
        >
          <RotateCcw className="size-4!" />
        </Button>
      )}
    </Panel>
  );
}
