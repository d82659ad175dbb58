/** How long ago something was, in a few characters. Times to come count as now; no time gives nothing. */
export function formatTimeAgo(iso: string, now: number = Date.now()): string {
  const minutes = Math.floor((now - new Date(iso).getTime()) / 60_000);
  if (Number.isNaN(minutes)) return '';
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}

/** The same, to the second within the first minute. */
export function timeAgo(iso: string, now: number = Date.now()): string {
  const seconds = Math.max(0, Math.floor((now - new Date(iso).getTime()) / 1000));
  return seconds < 60 ? `${seconds}s ago` : formatTimeAgo(iso, now);
}

/** How long something took, or has been going on. */
export function formatElapsed(startTime: string, endTime?: string | null): string {
  const end = endTime ? new Date(endTime).getTime() : Date.now();
  const seconds = Math.max(0, Math.floor((end - new Date(startTime).getTime()) / 1000));
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

/** How soon something is due, in a few characters. */
export function timeUntil(iso: string, now: number = Date.now()): string {
  const left = new Date(iso).getTime() - now;
  if (Number.isNaN(left)) return '';
  if (left <= 60_000) return 'in under a minute';
  const minutes = Math.floor(left / 60_000);
  if (minutes < 60) return `in ${minutes}m`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `in ${hours}h` : `in ${Math.round(hours / 24)}d`;
}
