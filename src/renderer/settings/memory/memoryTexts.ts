import { plainTextOf } from '#shared/documents/index.ts';

/** Newest first, in the owner's time zone. The week begins on Sunday. */
export function groupByDate<Item extends { createdAt: string }>(items: readonly Item[], now = new Date()) {
  const midnight = (day: number) => new Date(now.getFullYear(), now.getMonth(), day).getTime();
  const today = now.getDate();
  const periods = [
    ['Today', midnight(today)],
    ['Yesterday', midnight(today - 1)],
    ['This Week', midnight(today - now.getDay())],
    ['This Month', midnight(1)],
  ] as const;
  const month = new Intl.DateTimeFormat(undefined, { month: 'short', year: 'numeric' });
  const groups = new Map<string, Item[]>();
  for (const item of items.toSorted((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt))) {
    const time = Date.parse(item.createdAt) || 0;
    const label = periods.find(([, start]) => time >= start)?.[0] ?? month.format(time);
    const group = groups.get(label) ?? [];
    group.push(item);
    groups.set(label, group);
  }
  return [...groups].map(([label, grouped]) => ({ label, items: grouped }));
}

/** The first line of stored content that is neither a heading nor a comment. */
export function truncate2(text: string, max: number): string {
  const lines = plainTextOf(text, text.startsWith('{') ? 'blocknote' : null).split('\n');
  const prose = lines.find((line) => line.trim() && !/^(#|<!--|-->)/.test(line));
  const line = prose?.replace(/^[•·]\s*/, '').trim() ?? lines[0] ?? '';
  return line.length > max ? `${line.slice(0, max)}…` : line;
}

export function formatSource(source: string): string {
  if (source === 'manual') return 'Manual';
  if (source === 'topic') return 'Topic document';
  const day = /^date:(\d{4}-\d{2}-\d{2})$/.exec(source)?.[1];
  if (!day) return source;
  return new Date(`${day}T12:00:00`).toLocaleDateString(undefined, {
    month: 'short',
    day: 'numeric',
    year: 'numeric',
  });
}
