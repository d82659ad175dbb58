/** Whether the owner's region writes 3/4 for the fourth of March. */
export const isMonthFirst = (locale?: string): boolean => {
  const parts = new Intl.DateTimeFormat(locale, { dateStyle: 'short' }).formatToParts();
  return parts.findIndex(({ type }) => type === 'month') < parts.findIndex(({ type }) => type === 'day');
};
