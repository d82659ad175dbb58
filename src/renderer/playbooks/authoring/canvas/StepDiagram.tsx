/*
 * Shows the steps of a workflow as a read-only graph, with a dialog for the step that is pressed.
 * The steps are reduced to a topology key, from which the layout gives connections and positions;
 * these are merged with each step's current label and status into nodes. Mouse and keyboard both
 * end in setOpenKey, and the dialog is derived from that key.
 */
import { Background, Handle, MiniMap, Position, ReactFlow, type Node, type NodeProps } from '@xyflow/react';
import { useMemo, useState, type KeyboardEvent, type ReactNode } from 'react';
import { getToolLabel } from '#renderer/chat/model/narration/toolWords.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import type { PlanStepStatus, PlanStepView } from '#shared/schemas/planView.ts';
import { knownStatus, STATUS_LOOK as STATUS_DIALOG, stepNumber } from '../steps/stepWords.ts';
import { inputRows, wholeValue, WorkflowValueRows } from '../steps/values.tsx';
import { WorkflowCanvasControls } from './controls.tsx';
import { layoutOfTopology, NODE_H, NODE_W, workflowTopologyKey } from './topology.ts';
import { toEdge } from './WorkflowCanvas.tsx';

const MAX_ARGUMENT = 180;
/**
 * Six steps show no minimap, seven do.
 */
const MINIMAP_FROM_STEPS = 7;

const STATUS_META = {
  ready: { label: 'Tested', fill: 'bg-done', ink: 'text-done-ink' },
  needs_fix: { label: 'Needs attention', fill: 'bg-needs-ink', ink: 'text-needs-ink' },
  testing: { label: 'Testing', fill: 'bg-running', ink: 'text-running-ink' },
  planned: { label: 'Untested', fill: 'bg-line-2', ink: 'text-ink-2' },
};

/**
 * The minimap is painted with colour values, not class names, hence a second table with the same
 * keys as STATUS_META.
 */
const STATUS_MINIMAP = {
  ready: 'var(--done)',
  needs_fix: 'var(--needs-ink)',
  testing: 'var(--running)',
  planned: 'var(--line-2)',
};

type DiagramNode = Node<{
  /**
   * Has already passed through knownStatus, so it can index the status tables directly.
   */
  status: PlanStepStatus;
  index: number;
  label: string;
  toolName: string | undefined;
}>;

/**
 * Fills the fixed box that the diagram gives the node, so a long label is clamped to two lines.
 * The handles cannot be used for connecting, but the edges attach to them; they are made invisible
 * instead of removed, as without them React Flow has nowhere to draw an edge.
 */
function StepFlowNode({ data: { status, index, label, toolName } }: NodeProps<DiagramNode>) {
  const { label: word, fill, ink } = STATUS_META[status];
  return (
    <div
      className={cn(
        'relative flex size-full cursor-pointer flex-col gap-1.5 overflow-hidden rounded-[12px] border py-3 pr-4 pl-5 text-[15px]/5',
        status === 'testing' ? 'border-running' : 'border-line-2',
        status === 'planned' ? 'bg-raised/60 text-ink-2' : 'bg-raised',
      )}
    >
      <span className={cn('absolute inset-y-0 left-0 w-1', fill)} />
      <Handle type="target" position={Position.Top} isConnectable={false} className="invisible" />
      <p className={cn('flex items-center gap-1.5 font-semibold', ink)}>
        <span className="flex-1">{stepNumber(index)}</span>
        {status === 'testing' ? <Spinner /> : <span className={cn('size-2 rounded-full', fill)} />}
        {word}
      </p>
      <p title={label} className="line-clamp-2 text-[18px]/6 font-semibold wrap-anywhere">
        {label}
      </p>
      {toolName && (
        <p className="mt-auto flex items-center gap-2 text-ink-2">
          <span className="size-2 shrink-0 bg-edge" />
          <span className="truncate">{getToolLabel(toolName)}</span>
        </p>
      )}
      <Handle type="source" position={Position.Bottom} isConnectable={false} className="invisible" />
    </div>
  );
}

/**
 * Kept outside the component, since React Flow expects the same object on each render and would
 * otherwise remount the nodes.
 */
const NODE_TYPES = { step: StepFlowNode };

/**
 * Cuts non-string values alone: an object whose text runs to 200 characters ends after 180 with an
 * ellipsis, while a string of that length is not shortened here.
 */
function fmtArg(value: unknown, key: string): string {
  const text = wholeValue(value, key);
  return typeof value !== 'string' && text.length > MAX_ARGUMENT ? `${text.slice(0, MAX_ARGUMENT)}…` : text;
}

function DetailBlock({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="mt-3 text-ui wrap-anywhere">
      <h3 className="kind mb-1">{title}</h3>
      {children}
    </section>
  );
}

/** The steps of a workflow that is only looked at. */
export function StepDiagram({ steps }: { steps: PlanStepView[] }) {
  const [openKey, setOpenKey] = useState<string | null>(null);
  const topologyKey = workflowTopologyKey(steps);
  // The memo depends on the key and not on steps, so a new steps array with an unchanged key keeps
  // the layout it had.
  const { connections, automatic } = useMemo(() => layoutOfTopology(topologyKey), [topologyKey]);
  const size = { width: NODE_W, height: NODE_H };
  // React Flow normally measures nodes and reports the size through onNodesChange, which is not
  // wired here; passing measured supplies the size up front. A step the layout does not place
  // falls back to the origin.
  const nodes = steps.map(({ key, label, toolName, status }, index): DiagramNode => ({
    id: key,
    type: 'step',
    ...size,
    measured: size,
    position: automatic.get(key) ?? { x: 0, y: 0 },
    ariaLabel: `Step ${index + 1}: ${label}`,
    data: { status: knownStatus(status), index, label, toolName },
  }));
  // Looked up anew on each render, so an open dialog follows changes to its step and goes away if
  // the step does.
  const open = steps.find(({ key }) => key === openKey);

  function onKey(event: KeyboardEvent) {
    const { key, target } = event;
    // Key presses from the dialog pass through here as well, as it is rendered inside this div;
    // the check on the target leaves them, and those of the canvas controls, alone.
    if (
      (key !== 'Enter' && key !== ' ') ||
      !(target instanceof Element && target.matches('.react-flow__node'))
    )
      return;
    // Keeps Space from scrolling the page. Setting panActivationKeyCode to null below frees the
    // same key, which React Flow uses for panning by default.
    event.preventDefault();
    setOpenKey(target.getAttribute('data-id'));
  }

  return (
    <div onKeyDownCapture={onKey} className="min-h-0 flex-1">
      <ReactFlow
        aria-label="Step diagram"
        nodes={nodes}
        edges={connections.map(toEdge)}
        nodeTypes={NODE_TYPES}
        fitView
        fitViewOptions={{ padding: 0.2, maxZoom: 1 }}
        minZoom={0.1}
        panOnScroll
        nodesDraggable={false}
        edgesFocusable={false}
        deleteKeyCode={null}
        panActivationKeyCode={null}
        onNodeClick={(_, { id }) => setOpenKey(id)}
      >
        <Background gap={20} size={1.5} />
        <WorkflowCanvasControls selectedKey={null} />
        {steps.length >= MINIMAP_FROM_STEPS && (
          <MiniMap<DiagramNode> nodeColor={({ data }) => STATUS_MINIMAP[data.status]} />
        )}
      </ReactFlow>
      {open && <StepDialog step={open} steps={steps} onClose={() => setOpenKey(null)} />}
    </div>
  );
}

function StepDialog({
  step,
  steps,
  onClose,
}: {
  step: PlanStepView;
  steps: PlanStepView[];
  onClose: () => void;
}) {
  const { label, toolName, detail = {} } = step;
  const status = knownStatus(step.status);
  const { icon: Icon, tone, motion } = STATUS_DIALOG[status];
  const inputs = inputRows(detail, steps, fmtArg);
  // Mounted just while a step is open, so open is constant and any change the dialog reports means
  // closing.
  return (
    <Dialog open onOpenChange={onClose} title={label}>
      <Pill tone={tone}>
        <Icon className={motion} />
        {STATUS_META[status].label}
      </Pill>
      {detail.rationale && <DetailBlock title="Why this step">{detail.rationale}</DetailBlock>}
      {detail.instructions && <DetailBlock title="Instructions">{detail.instructions}</DetailBlock>}
      {toolName && <DetailBlock title="Tool">{getToolLabel(toolName)}</DetailBlock>}
      {inputs.length > 0 && (
        <DetailBlock title="Inputs">
          <WorkflowValueRows rows={inputs} />
        </DetailBlock>
      )}
    </Dialog>
  );
}
