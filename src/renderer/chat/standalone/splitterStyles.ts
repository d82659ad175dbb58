/**
 * The edge between two panels: a line shows while it can be dragged.
 * It has no width of its own: the panels are told apart from it by where they begin, also while one is still empty.
 */
export const splitterStyles =
  'relative w-0 shrink-0 outline-none after:absolute after:-inset-x-1 after:inset-y-0 ' +
  'before:absolute before:inset-y-0 before:-left-px before:w-0.5 before:rounded-full ' +
  'hover:before:bg-line-2 focus-visible:before:bg-focus data-[separator=active]:before:bg-edge';
