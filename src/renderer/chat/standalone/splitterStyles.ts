/** The edge between two panels: a line shows while it can be dragged. */
export const splitterStyles =
  'relative -mx-1 w-2 shrink-0 outline-none before:absolute before:inset-y-0 before:left-0.75 before:w-0.5 before:rounded-full ' +
  'hover:before:bg-line-2 focus-visible:before:bg-focus data-[separator=active]:before:bg-edge';
