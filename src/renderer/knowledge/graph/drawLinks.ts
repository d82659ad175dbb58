import { relationLabel, touches, type GraphEdge, type GraphNode } from './graphModel.ts';

/** Of more links than this, moving ones are plain lines of one pixel, which are several times quicker to paint. */
const MAX_MOVING_IN_FULL = 400;

interface Scene {
  isMoving: boolean;
  edges: readonly GraphEdge[];
  width: number;
  height: number;
  zoom: number;
  selected: GraphNode | undefined;
  /** The selected node, else the one that is pointed at. */
  focus: GraphNode | undefined;
}

/** Links are painted on a canvas: thousands of them as elements would cost several frames each time they move. */
export function drawLinks(canvas: HTMLCanvasElement, scene: Scene) {
  const { edges, width, height, zoom, selected, focus } = scene;
  const isSketch = scene.isMoving && edges.length > MAX_MOVING_IN_FULL;
  const pen = canvas.getContext('2d');
  if (!pen) return;
  const style = getComputedStyle(canvas);
  const [primary = '', muted = '', paper = ''] = ['--accent-ink', '--edge', '--sheet'].map((token) =>
    style.getPropertyValue(token),
  );
  const density = devicePixelRatio;
  const [pixelsAcross, pixelsDown] = [Math.round(width * density), Math.round(height * density)];
  if (canvas.width !== pixelsAcross) canvas.width = pixelsAcross;
  if (canvas.height !== pixelsDown) canvas.height = pixelsDown;
  pen.reset();
  pen.scale(density, density);
  pen.translate((width * (1 - zoom)) / 2, (height * (1 - zoom)) / 2);
  pen.scale(zoom, zoom);

  const alike = Map.groupBy(edges, (edge) => `${edge.kind} ${touches(edge, selected)}`);
  for (const group of alike.values()) {
    const [first] = group;
    if (!first) continue;
    const isChosen = touches(first, selected);
    pen.strokeStyle = isChosen ? primary : muted;
    pen.lineWidth = isChosen ? 2 : isSketch ? 1 / (zoom * density) : 1.25;
    pen.globalAlpha = selected && !isChosen ? 0.12 : first.kind === 'relation' ? 0.55 : 0.3;
    pen.setLineDash(first.kind === 'mention' && !isSketch ? [4, 3] : []);
    // A stroke for each: one path that crosses itself a thousand times is much slower to fill.
    for (const { source, target } of group) {
      pen.beginPath();
      pen.moveTo(source.x, source.y);
      pen.lineTo(target.x, target.y);
      pen.stroke();
    }
  }

  pen.setLineDash([]);
  pen.globalAlpha = 1;
  pen.font = `9px ${style.fontFamily}`;
  pen.textAlign = 'center';
  pen.lineWidth = 3;
  pen.lineJoin = 'round';
  pen.strokeStyle = paper;
  pen.fillStyle = selected ? primary : style.color;
  for (const edge of edges) {
    if (edge.kind !== 'relation' || !touches(edge, focus)) continue;
    const { source, target, relation } = edge;
    const label = [
      relationLabel(relation),
      (source.x + target.x) / 2,
      (source.y + target.y) / 2 - 3,
    ] as const;
    pen.strokeText(...label);
    pen.fillText(...label);
  }
}
