/*
 * Computes node positions for a graph drawing by simulating forces step by step. resize must come
 * first, as it places the nodes, and the caller then repeats step until it answers false. hold,
 * moveHeld and release let a pointer drag one node while the others react. The heat in #alpha
 * scales all forces and fades with each step unless a node is held.
 */
import { PLAIN_WEIGHT, type Graph, type GraphNode } from './graphModel.ts';

const REPULSION = 9000;
const SPRING_LEN = 120;
const SPRING_K = 0.025;
const CENTER_K = 0.011;
const DAMPING = 0.8;
const MAX_SPEED = 14;
const ALPHA_INITIAL = 1;
const ALPHA_MIN = 0.02;
const ALPHA_DECAY = 0.018;
const ALPHA_RESTART = 0.3;
const MARGIN = 20;
/** A press that moves less than this is a click. */
const CLICK_DISTANCE = 4;

export interface Point {
  x: number;
  y: number;
}

const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high));

/** Moves the nodes of a graph in place: all push each other away, links pull, and the whole cools down. */
export class ForceLayout {
  width = 0;
  height = 0;
  drag: { node: GraphNode; pointer: Point; start: Point } | null = null;
  #alpha = 0;
  readonly #graph: Graph;

  constructor(graph: Graph) {
    this.#graph = graph;
  }

  /** The first size puts the nodes on a circle. A later one stretches the picture, which keeps its shape. */
  resize(width: number, height: number): void {
    const { nodes } = this.#graph;
    // A width of 0 marks a layout without a size yet, so later calls have an old width to divide
    // by.
    const isFirst = this.width === 0;
    const radius = 0.42 * Math.min(width, height);
    nodes.forEach((node, index) => {
      const angle = (index / nodes.length) * 2 * Math.PI;
      node.x = isFirst ? width / 2 + radius * Math.cos(angle) : (node.x * width) / this.width;
      node.y = isFirst ? height / 2 + radius * Math.sin(angle) : (node.y * height) / this.height;
    });
    this.width = width;
    this.height = height;
    if (isFirst) this.#alpha = ALPHA_INITIAL;
  }

  get isMoving(): boolean {
    return this.#alpha >= ALPHA_MIN || this.drag !== null;
  }

  /** False when the layout is cold and nothing has moved. */
  step(): boolean {
    if (!this.isMoving) return false;
    this.#repel();
    this.#pull();
    for (const node of this.#graph.nodes) if (node !== this.drag?.node) this.#advance(node);
    // Cooling from 1 to below 0.02 takes about 216 steps. It pauses during a drag, so the others
    // keep reacting.
    if (!this.drag) this.#alpha *= 1 - ALPHA_DECAY;
    return true;
  }

  hold(node: GraphNode, pointer: Point): void {
    this.drag = { node, pointer, start: { x: node.x, y: node.y } };
    this.#reheat();
  }

  moveHeld(to: Point): void {
    if (!this.drag) return;
    const { node, pointer, start } = this.drag;
    // Moves by the pointer's travel, so the node doesn't jump to the pointer: a node at 100,
    // pressed at 104 and dragged to 134, lands at 130.
    this.#place(node, start.x + to.x - pointer.x, start.y + to.y - pointer.y);
    node.vx = node.vy = 0;
  }

  /** Answers the node when the press was a click. */
  release(at?: Point): GraphNode | undefined {
    if (!this.drag) return undefined;
    const { node, pointer } = this.drag;
    this.drag = null;
    node.vx = node.vy = 0;
    this.#reheat();
    // Travel of 3 and 4 makes a distance of 5, so that is a drag. Without a point it is never a
    // click.
    return at && Math.hypot(at.x - pointer.x, at.y - pointer.y) < CLICK_DISTANCE ? node : undefined;
  }

  #reheat(): void {
    this.#alpha = Math.max(this.#alpha, ALPHA_RESTART);
  }

  #repel(): void {
    const { nodes } = this.#graph;
    // Full strength up to 30 nodes, half at 60, and never below 0.45. Dividing by the squared
    // plain weight makes two plain nodes push with exactly that strength.
    const strength = (REPULSION * clamp(30 / nodes.length, 0.45, 1) * this.#alpha) / PLAIN_WEIGHT ** 2;
    nodes.forEach((a, index) => {
      for (let other = index + 1; other < nodes.length; other++) {
        const b = nodes[other];
        if (!b) break;
        const dx = b.x - a.x;
        const dy = b.y - a.y;
        // Two nodes on one spot would otherwise divide by zero.
        const squared = dx * dx + dy * dy || 1;
        // The third power holds one factor that turns dx and dy into a direction, so the force
        // itself falls with the square of the distance.
        const push = (strength * a.weight * b.weight) / (squared * Math.sqrt(squared));
        a.vx -= dx * push;
        a.vy -= dy * push;
        b.vx += dx * push;
        b.vy += dy * push;
      }
    });
  }

  #pull(): void {
    for (const { source, target } of this.#graph.edges) {
      const dx = target.x - source.x;
      const dy = target.y - source.y;
      const distance = Math.sqrt(dx * dx + dy * dy) || 1;
      // A link of 160 is 40 too long and adds a speed of 1 at full heat. One shorter than 120
      // gives a negative pull and pushes its ends apart.
      const pull = ((distance - SPRING_LEN) * SPRING_K * this.#alpha) / distance;
      source.vx += dx * pull;
      source.vy += dy * pull;
      target.vx -= dx * pull;
      target.vy -= dy * pull;
    }
  }

  #advance(node: GraphNode): void {
    const vx = (node.vx + (this.width / 2 - node.x) * CENTER_K * this.#alpha) * DAMPING;
    const vy = (node.vy + (this.height / 2 - node.y) * CENTER_K * this.#alpha) * DAMPING;
    // Caps the speed and keeps the direction: 28 is halved to 14. At rest the division gives
    // Infinity, and min turns it into 1.
    const brake = Math.min(1, MAX_SPEED / Math.hypot(vx, vy));
    node.vx = vx * brake;
    node.vy = vy * brake;
    this.#place(node, node.x + node.vx, node.y + node.vy);
  }

  #place(node: GraphNode, x: number, y: number): void {
    node.x = clamp(x, MARGIN, this.width - MARGIN);
    node.y = clamp(y, MARGIN, this.height - MARGIN);
  }
}
