/** Such as "Next run Mon, Jan 4, 8:00 AM". */
export const nextRunInWords = (iso: string): string =>
  `Next run ${new Date(iso).toLocaleString('en-US', {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  })}`;
