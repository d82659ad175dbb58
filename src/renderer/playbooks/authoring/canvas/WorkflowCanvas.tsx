/*
 * Draws the plan's steps and their connections with React Flow and turns clicks, drags, drops and
 * key presses into calls on the parent. The structure of the steps gives a key, the key gives an
 * automatic layout, and positions that the owner has changed are laid over it. Selection, moved
 * positions and viewport live in the state that is passed in. No plan change is made here: a
 * connection goes out through openEditor, a selection through onSelect. The flow is drawn only
 * after the wrapper has been measured, since the first viewport depends on its size.
 */
import {
  Background,
  MarkerType,
  ReactFlow,
  type Edge,
  type OnConnectEnd,
  type Viewport,
} from '@xyflow/react';
import { useEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import type { WorkflowGraph } from '#shared/schemas/workflowGraph.ts';
import { connectionIdOfTool } from '#shared/toolNames.ts';
import { useConnectionList } from '../steps/StepEvidencePanel.tsx';
import { workflowStepStatusLabel } from '../steps/stepWords.ts';
import './canvas.css';
import { WorkflowCanvasControls } from './controls.tsx';
import {
  layoutOfTopology,
  wireFrom,
  WORKFLOW_NODE_HEIGHT,
  WORKFLOW_NODE_WIDTH,
  workflowTopologyKey,
  type Point,
  type WorkflowConnection,
} from './topology.ts';
import type { WorkflowCanvasState } from './useWorkflowCanvasState.ts';
import { GRIP_CLASS, WorkflowStepNode, type CanvasNode } from './WorkflowStepNode.tsx';

/**
 * Kept outside the component because React Flow expects the same object on each render; a new one
 * would make it set its nodes up again.
 */
const NODE_TYPES = { step: WorkflowStepNode };
const NODE_SIZE = { width: WORKFLOW_NODE_WIDTH, height: WORKFLOW_NODE_HEIGHT };
// Wide enough for a connection that passes a step, such as an approval gate, to run clear of it.
const LAYOUT = { ...NODE_SIZE, edgesep: 360 };
const KEY_MOVE = 10;
const SHIFT_KEY_MOVE = 40;
const ARROWS: Partial<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};
/**
 * These zooms limit only the opening view. Afterwards the owner can zoom out to 0.1, the minZoom
 * given to React Flow.
 */
const OPENING = { minZoom: 0.55, maxZoom: 0.85, margin: 12, roomForControls: 44, besideControls: 184 };
const KIND_WORDS = { data: 'uses the output of', order: 'runs after', approval: 'needs the approval' };

interface WorkflowCanvasProps {
  steps: PlanStepView[];
  graph: WorkflowGraph | undefined;
  state: WorkflowCanvasState;
  onSelect: (key: string | null) => void;
  openEditor: (kind: 'connection', targetId: string, sourceId?: string, toField?: string) => void;
  announce: (message: string) => void;
}

export const toEdge = ({ id, source, target, kind }: WorkflowConnection): Edge => ({
  id,
  source,
  target,
  type: 'smoothstep',
  markerEnd: { type: MarkerType.Arrow, color: 'var(--edge)', width: 22, height: 22 },
  style: kind === 'data' ? undefined : { strokeDasharray: '5 5' },
});

/** All steps, if they can be read at that size; else the first ones, or those around `focus`. */
function openingViewport(corners: Point[], box: { width: number; height: number }, focus?: Point): Viewport {
  // Corners are top left positions, so one node size and 16 more are added to reach the far side.
  // The 0 keeps an empty list from giving -Infinity.
  const width = Math.max(0, ...corners.map(({ x }) => x)) + NODE_SIZE.width + 16;
  const height = Math.max(0, ...corners.map(({ y }) => y)) + NODE_SIZE.height + 16;
  // A box 600 high leaves 600 - 12 - 44 = 544 for the steps, so a drawing 680 high fits at 0.8 and
  // one 1088 high at 0.5, which the next step raises to 0.55.
  const fitting = Math.min(
    box.width / width,
    (box.height - OPENING.margin - OPENING.roomForControls) / height,
  );
  const zoom = Math.min(OPENING.maxZoom, Math.max(OPENING.minZoom, fitting));
  const around = (side: 'width' | 'height', corner: number) =>
    box[side] / 2 - (corner + NODE_SIZE[side] / 2) * zoom;
  const isTooWide = width * zoom > box.width;
  const centred = (box.width - width * zoom) / 2;
  // Steps that reach down to the controls stand beside them, if there is room.
  const isCovered = zoom > fitting && OPENING.besideControls + width * zoom <= box.width;
  // With a drawing 1000 wide at zoom 0.55 in a box 800 wide, centring gives 125; 184 + 550 = 734
  // still fits, so the steps start at 184.
  const middle = isCovered ? Math.max(centred, OPENING.besideControls) : centred;
  const x = focus && isTooWide ? around('width', focus.x) : middle;
  const isBelow = focus && (focus.y + NODE_SIZE.height) * zoom > box.height;
  return { x, y: isBelow ? around('height', focus.y) : OPENING.margin, zoom };
}

export function WorkflowCanvas({ steps, graph, state, onSelect, openEditor, announce }: WorkflowCanvasProps) {
  const { selectedKey, positions, setPositions } = state;
  const wrapper = useRef<HTMLDivElement>(null);
  const [box, setBox] = useState<DOMRectReadOnly>();
  useEffect(() => {
    // Behind another tab it has no size, and keeps the one that it had.
    const observer = new ResizeObserver(([entry]) => entry?.contentRect.width && setBox(entry.contentRect));
    if (wrapper.current) observer.observe(wrapper.current);
    return () => observer.disconnect();
  }, []);

  // Steps that differ only in label or status give an equal key, so the layout below is not
  // computed again when just those change.
  const topologyKey = useMemo(() => workflowTopologyKey(steps), [steps]);
  const { connections, automatic } = useMemo(() => layoutOfTopology(topologyKey, LAYOUT), [topologyKey]);
  // Counts only while state.viewport is not set; a viewport that the owner has moved to wins.
  const opening = useMemo(
    () => box && openingViewport([...automatic.values()], box, automatic.get(selectedKey ?? '')),
    [automatic, box, selectedKey],
  );

  const services = useConnectionList();
  const placed = useMemo(
    () =>
      steps.map((step, index): CanvasNode => {
        const connectionId = step.detail?.connectionId ?? connectionIdOfTool(step.toolName ?? '');
        const service = services?.find(({ id }) => id === connectionId);
        const integrationId =
          service && 'integrationId' in service.config ? service.config.integrationId : undefined;
        const canConnect = Boolean(graph?.editable) && isWorkStep(graph, step.key);
        // React Flow gets the size as already measured, because its own size reports would be
        // dropped: the change handler below takes in positions only.
        return {
          id: step.key,
          type: 'step',
          ...NODE_SIZE,
          measured: NODE_SIZE,
          position: automatic.get(step.key) ?? { x: 0, y: 0 },
          dragHandle: `.${GRIP_CLASS}`,
          selected: step.key === selectedKey,
          ariaLabel: `Step ${index + 1}: ${step.label}, ${workflowStepStatusLabel(step)}`,
          data: { step, index, integrationId, connectionName: service?.name, canConnect },
        };
      }),
    [steps, services, graph, automatic, selectedKey],
  );
  // Apart, so that a drag makes new objects only of the steps that were moved.
  const nodes = useMemo(
    () =>
      placed.map((node) => {
        const position = positions.get(node.id);
        return position ? { ...node, position } : node;
      }),
    [placed, positions],
  );
  const edges = useMemo(() => {
    const labels = new Map(steps.map(({ key, label }) => [key, label]));
    return connections.map((each) => ({
      ...toEdge(each),
      ariaLabel: `${labels.get(each.target)} ${KIND_WORDS[each.kind]} ${labels.get(each.source)}`,
    }));
  }, [connections, steps]);

  // Copies the map, since the nodes are recomputed only for a new one, and builds on the latest
  // state, so that several moves in one batch do not overwrite each other.
  const move = (key: string, to: Point) => setPositions((before) => new Map(before).set(key, to));

  function openConnection(id: string | undefined) {
    const connection = connections.find((each) => each.id === id);
    if (!connection) return;
    const { kind, source, target } = connection;
    // An approval is not edited as a connection: its source is the gate, which is selected
    // instead.
    if (kind === 'approval') return onSelect(source);
    openEditor(
      'connection',
      target,
      source,
      wireFrom(
        source,
        steps.find(({ key }) => key === target),
      )?.toField,
    );
  }

  /** The library knows only drops on a port; the whole step is a target. */
  const connectEnd: OnConnectEnd = (event, { isValid, toHandle, fromHandle, fromNode }) => {
    // Leaves alone what onConnect handles or a port refused, and drags that did not begin at a
    // source port.
    if (isValid || toHandle?.type === 'target' || fromHandle?.type !== 'source' || !fromNode) return;
    const point = 'changedTouches' in event ? event.changedTouches[0] : event;
    const node =
      point &&
      document.elementFromPoint(point.clientX, point.clientY)?.closest<HTMLElement>('.react-flow__node');
    const key = node && wrapper.current?.contains(node) ? node.dataset.id : undefined;
    // A drop on the step itself or on an approval gate does nothing.
    if (key && key !== fromNode.id && isWorkStep(graph, key)) openEditor('connection', key, fromNode.id);
  };

  /** What the key does where it was pressed, if it is one of ours. */
  function actionOf({ key, shiftKey, target }: KeyboardEvent): (() => void) | undefined {
    if (!(target instanceof Element)) return undefined;
    const isPress = key === 'Enter' || key === ' ';
    const edge = target.closest<SVGElement>('.react-flow__edge');
    if (edge) return isPress ? () => openConnection(edge.dataset.id) : undefined;
    // Uses matches, not closest, so a key pressed on a port or grip inside a step is not taken for
    // the step.
    const id = target.matches('.react-flow__node') && target.getAttribute('data-id');
    if (!id) return undefined;
    if (isPress) return () => onSelect(id);
    if (key === 'Escape') return () => onSelect(null);
    const arrow = ARROWS[key];
    // A step not moved yet starts from its automatic place: from y 16, Down and then Shift+Down
    // give 26 and 66.
    const from = positions.get(id) ?? automatic.get(id);
    if (!arrow || !from) return undefined;
    return () => {
      const distance = shiftKey ? SHIFT_KEY_MOVE : KEY_MOVE;
      const to = { x: from.x + arrow.x * distance, y: from.y + arrow.y * distance };
      move(id, to);
      const place = steps.findIndex((step) => step.key === id) + 1;
      announce(`Step ${place} moved. Position ${Math.round(to.x)}, ${Math.round(to.y)}.`);
    };
  }

  // Runs in the capture phase, so for a key with an action stopPropagation keeps React Flow's own
  // handlers from acting too; other keys pass on untouched.
  function onKey(event: KeyboardEvent) {
    const action = actionOf(event);
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    action();
  }

  // Deletion, box selection and panning by key are switched off with null. Viewport and nodes are
  // controlled: what the library reports takes effect only by way of setViewport and move.
  return (
    <div ref={wrapper} onKeyDownCapture={onKey} className="relative min-h-0 flex-1">
      {opening && (
        <ReactFlow
          aria-label="Workflow canvas"
          nodes={nodes}
          edges={edges}
          nodeTypes={NODE_TYPES}
          viewport={state.viewport ?? opening}
          onViewportChange={state.setViewport}
          minZoom={0.1}
          panOnScroll
          deleteKeyCode={null}
          selectionKeyCode={null}
          panActivationKeyCode={null}
          elevateNodesOnSelect={false}
          connectOnClick={false}
          selectNodesOnDrag={false}
          onNodesChange={(changes) => {
            for (const { id, position } of changes.getByType('position')) if (position) move(id, position);
          }}
          onNodeClick={(_, { id }) => onSelect(id)}
          onEdgeClick={(_, { id }) => openConnection(id)}
          isValidConnection={({ source, target }) => source !== target}
          onConnect={({ source, target }) => openEditor('connection', target, source)}
          onConnectEnd={connectEnd}
        >
          <Background gap={20} size={1.5} />
          <WorkflowCanvasControls selectedKey={selectedKey} onReset={() => setPositions(new Map())} />
        </ReactFlow>
      )}
    </div>
  );
}

/** An operation of the plan other than an approval gate: only these have connections to edit. */
export const isWorkStep = (graph: WorkflowGraph | undefined, key: string): boolean =>
  graph?.operations.some(({ id, type }) => id === key && type !== 'ask_approval') ?? false;
