import { dayAndTime } from '#renderer/ui/dateAndTime.ts';

/** Such as "Next run Mon, Jan 4, 8:00 AM". */
export const nextRunInWords = (iso: string): string => `Next run ${dayAndTime(iso)}`;
