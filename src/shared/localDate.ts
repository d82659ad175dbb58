const twoDigits = (value: number): string => `${value}`.padStart(2, '0');

/** The day on the owner's calendar, as "YYYY-MM-DD". */
export const localDate = (date: Date): string =>
  `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
