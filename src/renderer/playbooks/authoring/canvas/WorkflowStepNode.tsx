import { Handle, Position, type Node, type NodeProps } from '@xyflow/react';
import { GripVertical, ShieldCheck, Sparkles, Wrench } from 'lucide-react';
import { memo } from 'react';
import { getToolLabel } from '#renderer/chat/model/narration/toolWords.ts';
import { IntegrationIconBox } from '#renderer/connections/IntegrationIconBox.tsx';
import { cn } from '#renderer/ui/cn.ts';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import { knownStatus, STATUS_LOOK, stepNumber, workflowStepStatusLabel } from '../steps/stepWords.ts';

export type CanvasNode = Node<{
  step: PlanStepView;
  index: number;
  integrationId?: string | undefined;
  connectionName?: string | undefined;
  canConnect: boolean;
}>;

export const GRIP_CLASS = 'workflow-grip';

const NOT_EDITABLE = 'Connections are not editable for this step';
// The dot is small; what takes the pointer around it is not.
const portStyles = 'size-3 rounded-full border-[1.5px] border-edge bg-raised after:absolute after:-inset-3';

const OWN_JUDGMENT = 'llm_judgment';

function meansOf({ toolName, detail }: PlanStepView): string {
  if (toolName && toolName !== OWN_JUDGMENT) return getToolLabel(toolName);
  if (detail?.approvalTarget) return 'Review by a person';
  return toolName || detail?.stepType === 'judgment' ? 'Tavrin judgment' : 'Setup being prepared';
}

/** Its type is larger than elsewhere, since the canvas is mostly seen from some distance. */
export const WorkflowStepNode = memo(function WorkflowStepNode({ data, selected }: NodeProps<CanvasNode>) {
  const { step, index, integrationId, connectionName, canConnect } = data;
  const { label, detail } = step;
  const { icon: StatusIcon, ink, motion } = STATUS_LOOK[knownStatus(step.status)];
  const WorkIcon = step.toolName && step.toolName !== OWN_JUDGMENT ? Wrench : Sparkles;
  const port = {
    role: 'img',
    isConnectable: canConnect,
    'aria-disabled': !canConnect,
    className: portStyles,
  };
  return (
    <div
      className={cn(
        'flex size-full flex-col rounded-[12px] border bg-raised px-4.5 pt-3 text-[17px]/5.5 [&_.lucide]:size-4.5',
        selected ? 'border-accent-ink ring-[1.5px] ring-accent-ink' : 'border-line-2 shadow-1',
      )}
    >
      <Handle
        {...port}
        type="target"
        position={Position.Top}
        isConnectableStart={false}
        aria-label={`Connect to ${label}`}
        title={canConnect ? 'Drop a connection here or anywhere on this step' : NOT_EDITABLE}
      />
      <div className={cn(GRIP_CLASS, 'flex cursor-grab items-center gap-2.5 font-medium text-ink-3')}>
        {integrationId ? (
          <IntegrationIconBox
            integrationId={integrationId}
            fallbackLetter={connectionName?.[0]}
            iconSize={18}
            className="size-7"
          />
        ) : (
          <span className="grid size-7 place-items-center rounded-2 bg-accent-tint text-accent-ink">
            {detail?.approvalTarget ? <ShieldCheck /> : <WorkIcon />}
          </span>
        )}
        <span className="flex-1">Step {stepNumber(index)}</span>
        {detail?.approvalRequired && (
          <ShieldCheck role="img" aria-label="Approval required" className="text-needs-ink" />
        )}
        <span
          role="img"
          aria-label={`Drag to move ${label}`}
          title="Drag to move · arrow keys also move this step"
        >
          <GripVertical />
        </span>
      </div>
      {/* All cards are as high as one with a title of two lines. */}
      <div className="my-auto">
        <p title={label} className="mb-0.5 line-clamp-2 text-[19px]/6 font-semibold wrap-anywhere">
          {label}
        </p>
        <p className="truncate text-ink-2">{connectionName ?? meansOf(step)}</p>
      </div>
      <p
        className={cn(
          '-mx-4.5 flex h-11 shrink-0 items-center gap-2 border-t border-line px-4.5 font-semibold',
          ink,
        )}
      >
        <StatusIcon className={motion} />
        {workflowStepStatusLabel(step)}
      </p>
      <Handle
        {...port}
        type="source"
        position={Position.Bottom}
        isConnectableStart={canConnect}
        isConnectableEnd={false}
        aria-label={`Connect from ${label}`}
        title={canConnect ? 'Drag to another step to add a connection' : NOT_EDITABLE}
      />
    </div>
  );
});
