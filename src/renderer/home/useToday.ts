import { useMinute } from '#renderer/ui/useMinute.ts';

const format = new Intl.DateTimeFormat('en-US', { weekday: 'long', month: 'long', day: 'numeric' });

/** Today's date in words, also after midnight. */
export const useToday = () => format.format(useMinute());
