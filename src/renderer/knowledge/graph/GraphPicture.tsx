/*
 * Draws the graph as SVG nodes over a canvas of links, and turns pointer and keyboard input into
 * dragging and selection. A ForceLayout moves the nodes by changing their x and y in place, and
 * paint copies those numbers to the canvas, the shapes and the tooltip without a React render. The
 * nth child of the SVG stands for the nth of shown.nodes, and both painting and finding the node
 * under an event rely on that order. Frames run until the layout rests, and a press starts them
 * again.
 */
import {
  memo,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type PointerEvent,
} from 'react';
import { drawLinks } from './drawLinks.ts';
import { FILE_NODE_COLOR, percent, typeColor, typeLabel } from './entities.ts';
import { ForceLayout, type Point } from './ForceLayout.ts';
import { labelledNodes, neighbourhood, shortName, type Graph, type GraphNode } from './graphModel.ts';

interface GraphPictureProps {
  /** All of it is laid out, so that a filter leaves the rest where it is. */
  graph: Graph;
  /**
   * The part of graph that passes the filters. It must hold the same node objects, as the layout
   * moves those of graph and paint reads these.
   */
  shown: Graph;
  zoom: number;
  selected: GraphNode | undefined;
  onSelect: (id: string | null) => void;
}

const TOOLTIP_RISE = 36;
const ARROW_STEPS: Partial<Record<string, number>> = {
  ArrowRight: 1,
  ArrowDown: 1,
  ArrowLeft: -1,
  ArrowUp: -1,
};

/** React says what is drawn. Where it stands is written straight to the elements, once a frame. */
export function GraphPicture({ graph, shown, zoom, selected, onSelect }: GraphPictureProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const surface = useRef<SVGSVGElement>(null);
  const tooltip = useRef<HTMLDivElement>(null);
  const layout = useMemo(() => new ForceLayout(graph), [graph]);
  const [hoveredId, setHoveredId] = useState<string | null>(null);
  // A press warms the layout, and so starts its frames again.
  const [presses, setPresses] = useState(0);

  const hovered = shown.nodes.find(({ id }) => id === hoveredId);
  const focus = selected ?? hovered;
  const near = useMemo(() => neighbourhood(shown, focus), [shown, focus]);
  const labelled = useMemo(() => labelledNodes(shown, zoom), [shown, zoom]);

  // An effect event sees the latest props and hover, so the observers and the frame loop can call
  // it without being set up again on each render.
  const paint = useEffectEvent(() => {
    const { width, height, isMoving } = layout;
    if (!canvas.current || !surface.current || width === 0) return;
    drawLinks(canvas.current, { edges: shown.edges, width, height, zoom, selected, focus, isMoving });
    // A window on the middle of the layout: 800 by 600 at zoom 2 gives "200 150 400 300", which
    // the SVG stretches to its full size.
    const view = [(width - width / zoom) / 2, (height - height / zoom) / 2, width / zoom, height / zoom].join(
      ' ',
    );
    if (surface.current.getAttribute('viewBox') !== view) surface.current.setAttribute('viewBox', view);
    const { children } = surface.current;
    shown.nodes.forEach(({ x, y }, index) =>
      children[index]?.setAttribute('transform', `translate(${x} ${y})`),
    );
    if (tooltip.current && hovered) {
      // The tooltip is outside the SVG, so the zoom is applied by hand: at width 800 and zoom 2, x
      // 500 lands at 400 + 100 * 2 = 600px.
      const top = height / 2 + (hovered.y - hovered.radius - height / 2) * zoom - TOOLTIP_RISE;
      tooltip.current.style.left = `${width / 2 + (hovered.x - width / 2) * zoom}px`;
      tooltip.current.style.top = `${Math.max(top, 0)}px`;
    }
  });

  useLayoutEffect(() => {
    const element = canvas.current;
    if (!element) return undefined;
    const measure = () => {
      if (element.clientWidth && element.clientHeight)
        layout.resize(element.clientWidth, element.clientHeight);
      paint();
    };
    measure();
    const size = new ResizeObserver(measure);
    size.observe(element);
    // The canvas holds painted pixels, not CSS variables, so a change of class on the root element
    // needs a repaint.
    const theme = new MutationObserver(() => paint());
    theme.observe(document.documentElement, { attributeFilter: ['class'] });
    return () => [size, theme].forEach((observer) => observer.disconnect());
  }, [layout]);

  // Runs after every render, since newly mounted shapes have no transform yet and would sit at the
  // origin. It comes after the effect above, which gives the layout its size.
  useLayoutEffect(() => paint());

  useEffect(() => {
    const staysStill = matchMedia('(prefers-reduced-motion: reduce)').matches;
    const tick = () => {
      if (!layout.step()) return;
      // With reduced motion the layout runs to rest in one go and only the result is painted. A
      // drag still goes frame by frame, to follow the pointer.
      if (staysStill && !layout.drag) while (layout.step());
      paint();
      frame = requestAnimationFrame(tick);
    };
    let frame = requestAnimationFrame(tick);
    return () => cancelAnimationFrame(frame);
  }, [layout, presses]);

  // The target may be the circle, rect or text inside a group, hence contains. The bare background
  // gives -1, and so no node in nodeAt.
  const indexAt = (target: EventTarget) =>
    [...(surface.current?.children ?? [])].findIndex(
      (shape) => target instanceof Node && shape.contains(target),
    );
  const nodeAt = (target: EventTarget) => shown.nodes[indexAt(target)];
  const toggle = (node: GraphNode | undefined) => node && onSelect(node === selected ? null : node.id);

  // The inverse matrix takes in the viewBox, so the point is in layout units at any zoom.
  const pointOf = ({ clientX, clientY }: PointerEvent): Point =>
    new DOMPoint(clientX, clientY).matrixTransform(surface.current?.getScreenCTM()?.inverse());

  const press = (event: PointerEvent) => {
    const node = nodeAt(event.target);
    if (!node || event.button !== 0) return;
    event.stopPropagation();
    // Once captured, the pointer sends its moves and its release here even when it leaves the
    // node. Losing the capture, as on a cancelled touch, also releases the node.
    surface.current?.children[indexAt(event.target)]?.setPointerCapture(event.pointerId);
    layout.hold(node, pointOf(event));
    setPresses(presses + 1);
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const step = ARROW_STEPS[event.key];
    if (step) {
      // Wraps at both ends: of 5 nodes, 4 + 1 gives 0, and 0 - 1 gives -1, which at() reads as the
      // last.
      const next = [...event.currentTarget.children].at((indexAt(event.target) + step) % shown.nodes.length);
      if (next instanceof SVGElement) next.focus();
    } else if (event.key === 'Enter' || event.key === ' ') toggle(nodeAt(event.target));
    else return;
    event.preventDefault();
  };

  return (
    <div className="absolute inset-0 overflow-hidden text-ink-2">
      <canvas ref={canvas} aria-hidden className="absolute size-full" />
      <svg
        ref={surface}
        role="group"
        aria-label="Knowledge graph"
        className="absolute size-full touch-none will-change-transform select-none"
        onPointerDown={press}
        onPointerMove={(event) => layout.drag && layout.moveHeld(pointOf(event))}
        onPointerUp={(event) => toggle(layout.release(pointOf(event)))}
        onLostPointerCapture={() => layout.release()}
        onPointerOver={({ target }) => layout.drag || setHoveredId(nodeAt(target)?.id ?? null)}
        onPointerLeave={() => setHoveredId(null)}
        onKeyDown={onKeyDown}
      >
        {shown.nodes.map((node) => (
          <NodeShape
            key={node.id}
            node={node}
            isSelected={node === selected}
            isDimmed={selected !== undefined && !near.has(node)}
            isLabelled={labelled.has(node) || near.has(node)}
            isTabStop={node === (selected ?? shown.nodes[0])}
          />
        ))}
      </svg>
      {hovered && (
        <div
          ref={tooltip}
          role="tooltip"
          className="pointer-events-none absolute -translate-x-1/2 rounded-2 bg-raised px-2 py-1 text-small whitespace-nowrap shadow-2"
        >
          <span className="mr-1.5 font-semibold text-ink">{hovered.name}</span>
          {hovered.kind === 'file' ? 'file' : `${typeLabel(hovered.type)} · ${percent(hovered.confidence)}`}
        </div>
      )}
    </div>
  );
}

interface NodeShapeProps {
  node: GraphNode;
  isSelected: boolean;
  isDimmed: boolean;
  isLabelled: boolean;
  /**
   * True for one node, the selected or else the first, so Tab enters the graph once and the arrows
   * move within it.
   */
  isTabStop: boolean;
}

/**
 * memo can skip moving nodes because they stay the same objects. Their place is a transform that
 * paint sets on the group, so the shapes are drawn around 0,0.
 */
const NodeShape = memo(function NodeShape({
  node,
  isSelected,
  isDimmed,
  isLabelled,
  isTabStop,
}: NodeShapeProps) {
  const { radius } = node;
  const outline = {
    stroke: isSelected ? 'var(--accent-ink)' : 'var(--sheet)',
    strokeWidth: isSelected ? 3 : 2,
  };
  return (
    <g
      role="button"
      aria-label={node.name}
      aria-pressed={isSelected}
      tabIndex={isTabStop ? 0 : -1}
      className="cursor-grab not-focus-visible:outline-none active:cursor-grabbing"
    >
      {node.kind === 'file' ? (
        <rect
          x={-radius}
          y={-radius}
          width={2 * radius}
          height={2 * radius}
          rx={4}
          fill={FILE_NODE_COLOR}
          fillOpacity={isDimmed ? 0.2 : 0.7}
          {...outline}
        />
      ) : (
        <circle r={radius} fill={typeColor(node.type)} fillOpacity={isDimmed ? 0.25 : 0.85} {...outline} />
      )}
      {isLabelled && (
        <text
          y={radius + 12}
          textAnchor="middle"
          fontSize={10}
          fillOpacity={isDimmed ? 0.3 : 1}
          strokeOpacity={isDimmed ? 0 : 1}
          className="pointer-events-none fill-ink stroke-sheet stroke-3 font-medium [paint-order:stroke] [stroke-linejoin:round]"
        >
          {shortName(node.name)}
        </text>
      )}
    </g>
  );
});
