/** The edge and ground of everything that can be typed in or chosen from. */
export const fieldStyles =
  'w-full min-w-0 rounded-2 border border-edge bg-sheet px-2.5 text-ui text-ink disabled:opacity-50 ' +
  'aria-invalid:border-failed aria-invalid:inset-ring aria-invalid:inset-ring-failed';
