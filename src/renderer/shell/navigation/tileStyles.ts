/** An entry of the narrow rail: a name below its icon, which gives way in a window that is lower than most. */
export const tileStyles =
  'min-h-11 short:min-h-9.5 low:min-h-8 flex-col justify-center gap-0.5 text-[10px] leading-3 tracking-[-0.01em]';
