import { isRecord } from '#shared/isRecord.ts';
import { retiredRfpSourceReplacement } from '#shared/rfpSources.ts';

/** Puts the source that took its place where a call names one that is gone, without the old one's keys. */
export function rewriteRetiredSources(args: Record<string, unknown>): void {
  const replacement = typeof args.sourceId === 'string' ? retiredRfpSourceReplacement(args.sourceId) : null;
  if (replacement) {
    args.sourceId = replacement;
    delete args.credentials;
  }
  if (!Array.isArray(args.sources)) return;

  const replacementFor = (entry: unknown) =>
    isRecord(entry) && typeof entry.id === 'string' ? retiredRfpSourceReplacement(entry.id) : null;
  const present = new Set<unknown>(
    args.sources.flatMap((entry: unknown) => (isRecord(entry) && !replacementFor(entry) ? [entry.id] : [])),
  );
  args.sources = args.sources.flatMap((entry: unknown) => {
    const id = replacementFor(entry);
    if (!id) return [entry];
    if (present.has(id)) return [];
    present.add(id);
    return [{ id, credentials: {} }];
  });
}
