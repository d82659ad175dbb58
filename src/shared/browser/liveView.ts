import { z } from 'zod';
import type { HAND_OFF_REASONS } from './tools.ts';

/** The size of every page, in CSS pixels. */
export const BROWSER_VIEWPORT = { width: 1280, height: 800 } as const;

export interface BrowserHandOff {
  reason: (typeof HAND_OFF_REASONS)[number];
  /** What the agent asks the person to do. A model wrote it. */
  message: string;
}

/** `closed`: it ended before the person answered. */
export type HandOffOutcome = 'continued' | 'skipped' | 'closed';

export interface BrowserLiveState {
  connectionId: string;
  /** The connection's host is up; its browser starts with the first call. */
  running: boolean;
  open: boolean;
  /** Large, and not docked. */
  expanded: boolean;
  /** The person controls the page. */
  control: boolean;
  handOff: BrowserHandOff | null;
  pageUrl: string | null;
  pageTitle: string | null;
  /** What goes on without the agent, such as a replay. */
  activity: string | null;
  /** This computer would not start the browser in its sandbox. */
  withoutSandbox: boolean;
}

export const blankState = (connectionId: string): BrowserLiveState => ({
  connectionId,
  running: false,
  open: false,
  expanded: false,
  control: false,
  handOff: null,
  pageUrl: null,
  pageTitle: null,
  activity: null,
  withoutSandbox: false,
});

export const WITHOUT_SANDBOX_NOTICE =
  'This computer would not start the browser in its sandbox, so a harmful website could do more damage. Allow only websites that you trust.';

export interface BrowserFrame {
  seq: number;
  /** One JPEG in base64. */
  data: string;
  /** Of the page that it shows. */
  width: number;
  height: number;
}

export interface PagePoint {
  x: number;
  y: number;
}

export interface BrowserPointer extends PagePoint {
  seq: number;
  /** How long the cursor glides here. */
  moveMs: number;
  /** The latest press, also after the pointer has moved on. */
  press: (PagePoint & { seq: number }) | null;
}

/** The window's cursor glides for this long, and the host waits as long before the agent acts. */
export function browserCursorGlideMs(from: PagePoint | null | undefined, to: PagePoint): number {
  const distance = from ? Math.hypot(to.x - from.x, to.y - from.y) : 0;
  return distance < 2 ? 0 : Math.round(Math.min(600, 120 + 14 * Math.sqrt(distance)));
}

const point = { x: z.number(), y: z.number() };

/** What the person does in the live view, in the page's coordinates. */
export const inputEventSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('mouse'),
    type: z.enum(['move', 'down', 'up', 'click', 'doubleClick']),
    ...point,
    button: z.enum(['left', 'right', 'middle']).optional(),
  }),
  z.object({ kind: z.literal('wheel'), ...point, deltaX: z.number(), deltaY: z.number() }),
  z.object({
    kind: z.literal('key'),
    type: z.enum(['down', 'up']),
    key: z.string().min(1).max(32),
    code: z.string().max(32).optional(),
    /** Bits: 1 Alt, 2 Control, 4 Meta, 8 Shift. */
    modifiers: z.int().min(0).max(15).optional(),
  }),
  z.object({ kind: z.literal('text'), text: z.string().min(1).max(2000) }),
]);
export type BrowserInputEvent = z.infer<typeof inputEventSchema>;
