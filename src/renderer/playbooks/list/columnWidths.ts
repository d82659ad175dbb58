/*
 * Keeps the widths of the table's resizable columns in state and in localStorage. A drag updates
 * state on each move and stores once at its end; a nudge does both at once. Stored and new widths
 * alike pass through the clamp.
 */
import { useState, type PointerEvent } from 'react';
import { isRecord } from '#shared/isRecord.ts';

export const COL_WIDTHS_KEY = 'tavrin.workflowColumns';
export const COL_ORDER = ['name', 'agent', 'trigger', 'lastRun'] as const;
export type ColKey = (typeof COL_ORDER)[number];
type ColWidths = Record<ColKey, number>;

/** In pixels. Together they fit the smallest window. */
const COL_DEFAULT_WIDTH: ColWidths = { name: 200, agent: 165, trigger: 165, lastRun: 150 };
const COL_LIMITS: Record<ColKey, [least: number, most: number]> = {
  name: [160, 640],
  agent: [96, 280],
  trigger: [96, 420],
  lastRun: [130, 280],
};

const clampColWidth = (key: ColKey, width: number): number =>
  Math.min(Math.max(width, COL_LIMITS[key][0]), COL_LIMITS[key][1]);

export function readStoredColWidths(): ColWidths {
  const widths = { ...COL_DEFAULT_WIDTH };
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(COL_WIDTHS_KEY) ?? '{}');
    for (const key of COL_ORDER) {
      // Each column is judged alone: a missing or non-numeric width keeps its default while the
      // others still load.
      const width = isRecord(stored) && stored[key];
      if (typeof width === 'number' && Number.isFinite(width)) widths[key] = clampColWidth(key, width);
    }
  } catch {
    // The defaults serve as well.
  }
  return widths;
}

const persistColWidths = (widths: ColWidths) => localStorage.setItem(COL_WIDTHS_KEY, JSON.stringify(widths));

export function useColumnWidths() {
  const [widths, setWidths] = useState(readStoredColWidths);

  // Returns the new widths because the state variable keeps its old value until the next render,
  // and callers must store the new ones.
  function resize(key: ColKey, by: number): ColWidths {
    const next = { ...widths, [key]: clampColWidth(key, widths[key] + by) };
    setWidths(next);
    return next;
  }

  function startColResize(key: ColKey, press: PointerEvent): void {
    press.preventDefault();
    press.stopPropagation();
    const { style } = document.body;
    const { cursor, userSelect } = style;
    Object.assign(style, { cursor: 'col-resize', userSelect: 'none' });
    const drag = new AbortController();
    // A press released without a move stores the widths as they were.
    let current = widths;
    const release = () => {
      // Removes all three listeners at once through the shared signal.
      drag.abort();
      Object.assign(style, { cursor, userSelect });
      persistColWidths(current);
    };
    // The distance runs from the press, and resize still sees the widths of that moment, so moves
    // don't add up. Agent at 165 dragged 100 left gives 65, clamped to 96. The controller serves
    // as the options object because it has a signal property.
    addEventListener(
      'pointermove',
      ({ clientX }) => void (current = resize(key, clientX - press.clientX)),
      drag,
    );
    addEventListener('pointerup', release, drag);
    addEventListener('pointercancel', release, drag);
  }

  return { widths, startColResize, nudge: (key: ColKey, by: number) => persistColWidths(resize(key, by)) };
}
