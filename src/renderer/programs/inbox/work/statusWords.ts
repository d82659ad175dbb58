/*
 * Turns inbox values into short English text for display, with no state shared between the
 * functions.
 */
import type { InboxFirstRunState } from '#shared/inbox/index.ts';

export function inboxSinceText(time: string | null, now = new Date()): string | undefined {
  // A null time ends in undefined, as unreadable text does; passed on as null it would count as
  // 1970.
  const date = new Date(time ?? '');
  if (Number.isNaN(date.getTime())) return undefined;
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric';
  return `since ${date.toLocaleDateString('en-US', { month: 'short', day: 'numeric', year })}`;
}

export function olderLeftText({ olderLeft, olderEstimated }: InboxFirstRunState): string {
  if (olderLeft === 0) return 'no older unread left';
  return `${olderEstimated ? 'about ' : ''}${olderLeft.toLocaleString('en-US')} older left`;
}

/** At most `width` characters, with the domain whole where that leaves enough of the name. */
export function inboxShortAddress(address: string, width: number): string {
  if (address.length <= width) return address;
  const at = address.lastIndexOf('@');
  const domain = at > 0 ? address.slice(at) : '';
  const head = width - domain.length - 1;
  if (domain && head >= 3) return `${address.slice(0, head)}…${domain}`;
  const half = Math.max(1, Math.floor((width - 1) / 2));
  return `${address.slice(0, half)}…${address.slice(address.length - (width - 1 - half))}`;
}
