/*
 * Builds the inbox query for a scan, sends it through the connection's search tool and turns the
 * text that comes back into hits with a cursor for the next page. searchQueryFor and scanScope
 * read the same mode and start time and must agree on when the time counts. A failed call throws a
 * plain Error, while text that cannot be parsed throws UnusablePageError, so a caller can tell the
 * two apart.
 */
import { mcpBridge, resultText } from '#main/connections/index.ts';
import type { ProgramWorkContract, SourceHit } from '#shared/rooms/index.ts';
import { oneLine } from '../../reviews/rules/texts.ts';

/** Searching a room's mailbox, and reading the page that comes back. */

const MAX_FAILURE_CHARS = 300;

export type ScanMode = 'bounded' | 'incremental' | 'full';
export type SourceAdapter = NonNullable<ProgramWorkContract['sourceAdapter']>;

export interface SearchPage {
  hits: SourceHit[];
  nextCursor: string | null;
  sourceExhausted: boolean;
  sourceTotalEstimate: number | null;
}

/** The source answers in a form that the room cannot read; asking again will not help. */
export class UnusablePageError extends Error {}

/**
 * A missing time and an unreadable one both give NaN, which makes every comparison below false.
 */
const timeOf = (since: string | null | undefined): number => Date.parse(since ?? '');

export function searchQueryFor(scanMode: ScanMode | undefined, since?: string | null): string {
  if (!scanMode) return 'in:inbox is:unread';
  if (scanMode === 'full') return 'in:inbox';
  // The query takes whole seconds. Rounding down keeps the bound from falling after since: 90,900
  // ms becomes after:90.
  const bound = Number.isNaN(timeOf(since)) ? '' : ` after:${Math.floor(timeOf(since) / 1000)}`;
  return `in:inbox${scanMode === 'bounded' ? ' is:unread' : ''}${bound}`;
}

/** A sweep may move the time of the last review only when it leaves no gap behind it. */
export function scanScope(scanMode: ScanMode = 'bounded', since?: string | null, lastReview?: string | null) {
  const bound = scanMode === 'full' || Number.isNaN(timeOf(since)) ? null : (since ?? null);
  // A bounded sweep sees unread mail only, so it never counts. With a last review at 10:00, a
  // start at 09:00 overlaps and advances it, but 11:00 would leave an hour unread. With no last
  // review, only a sweep without a bound advances.
  const advancesLastReview =
    scanMode !== 'bounded' && (bound === null || timeOf(bound) <= timeOf(lastReview));
  return { scanMode, since: bound, advancesLastReview };
}

function hitOf(block: string): SourceHit | [] {
  const fields = new Map(
    block.split('\n').flatMap((line): [string, string][] => {
      // The name cannot contain a colon, so "Subject: Re: lunch" gives the value "Re: lunch".
      const [, name, value = ''] = /^([A-Za-z ]+): (.*)$/.exec(line) ?? [];
      return name ? [[name, value.trim()]] : [];
    }),
  );
  const messageId = fields.get('Message ID');
  if (!messageId) return [];
  // A message without a thread id becomes its own thread, which keeps onePerThread from merging it
  // with others.
  return {
    messageId,
    threadId: fields.get('Thread ID') || messageId,
    actor: fields.get('From') ?? '',
    title: fields.get('Subject') ?? '',
    occurredAt: fields.get('Date') ?? '',
    snippet: fields.get('Snippet') ?? '',
  };
}

export function parseGmailSearchResult(text: string): SearchPage {
  const page = text.trim();
  if (page === 'No messages found.')
    return { hits: [], nextCursor: null, sourceExhausted: true, sourceTotalEstimate: 0 };
  if (!page) throw new UnusablePageError('The inbox search returned no usable response.');
  const blocks = page.split('\n\n---\n\n');
  // The closing block holds the cursor and the estimate. Without one, the page counts as the last.
  const trailer = (blocks.at(-1)?.startsWith('[') && blocks.pop()) || '';
  const hits = blocks.flatMap(hitOf);
  // No hits is a valid answer only if the trailer says so; otherwise a changed format would pass
  // for an empty inbox.
  if (hits.length === 0 && !trailer.startsWith('[0 shown.')) {
    throw new UnusablePageError('The inbox search returned an unrecognized response.');
  }
  const nextCursor = /pageToken: "([^"]+)"/.exec(trailer)?.[1] ?? null;
  const estimate = /Gmail estimates about (\d+) messages/.exec(trailer)?.[1];
  return {
    hits,
    nextCursor,
    sourceExhausted: !nextCursor,
    sourceTotalEstimate: estimate ? Number(estimate) : null,
  };
}

/** The newest message of each thread answers for the whole of it. */
export const onePerThread = (hits: readonly SourceHit[]): SourceHit[] =>
  hits.filter((hit, place) => hits.findIndex(({ threadId }) => threadId === hit.threadId) === place);

export const failureLine = (error: unknown): string =>
  oneLine(error instanceof Error ? error.message : String(error)).slice(0, MAX_FAILURE_CHARS);

export async function searchSource(
  connectionId: string,
  adapter: SourceAdapter,
  { query, size, cursor }: { query: string; size: number; cursor?: string | undefined },
): Promise<SearchPage> {
  // The limit is capped by the adapter: 100 asked with a maximum of 50 sends 50. An empty cursor
  // is left out, which asks for the first page.
  const { content, isError } = await mcpBridge.callToolDetailed(connectionId, adapter.searchTool, {
    query,
    [adapter.limitInputKey]: Math.min(size, adapter.pageSizeMax ?? size),
    ...(cursor && { pageToken: cursor }),
  });
  const text = resultText(content);
  if (isError) throw new Error(`The inbox search failed: ${failureLine(text)}`);
  return parseGmailSearchResult(text);
}
