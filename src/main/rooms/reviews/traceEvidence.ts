/*
 * Turns the trace of a run into the evidence that a review is stored with: what was read, how far
 * the scan got, the facts of each item and the cards that were published. evidenceFromTrace is the
 * way in, and its helpers each walk the trace afresh and share no state. Tool output is treated as
 * unknown data, so malformed entries are dropped and do not throw. An undefined result means that
 * the trace offers no evidence, which is not the same as an empty one.
 */
import type { ToolExecutionContext } from '#main/tools/index.ts';
import { gmailFactsSchema, type GmailFacts } from '#shared/email/gmailSnapshot.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { MAX_CURSOR, type SourceScan } from '#shared/rooms/index.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import type { ReviewEvidence } from './commitBatch.ts';

/** What a run really did, read from its trace: the store trusts this, and nothing that the model says of it. */

const SCAN_TOOL = 'scan_source';
const PUBLISH_TOOL = 'publish_room_result';

type Traced = Pick<ToolExecutionContext, 'workspaceId' | 'trace'>;

/**
 * Anything but a record becomes an empty one, so callers can destructure without checking first.
 */
const fieldsOf = (value: unknown) => (isRecord(value) ? value : {});
const recordsIn = (list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : []);
const textsAmong = (...values: unknown[]) => values.flatMap((value) => textOf(value) ?? []);
/**
 * A value that is not a string gives an empty one, which callers turn into their own fallback with
 * ||.
 */
const cut = (value: unknown, max: number) => (typeof value === 'string' ? value.slice(0, max) : '');

/**
 * One record for each successful scan, in the order of the trace. Failed scans are left out here
 * and noticed only in evidenceFromTrace.
 */
const scanPages = ({ trace }: Traced) =>
  trace.flatMap((event) =>
    event.type === 'tool_result' && event.tool === SCAN_TOOL && event.outcome === 'ok'
      ? [fieldsOf(event.output)]
      : [],
  );

const scanCandidates = (context: Traced) =>
  scanPages(context).flatMap(({ candidates }) => recordsIn(candidates));

/**
 * Traced names carry a prefix, so the match is on the ending: gmail_read fits x_gmail_read but not
 * x_gmail_read_thread.
 */
const callsOf = ({ trace }: Traced, ownNames: readonly string[]) =>
  trace.flatMap((event) =>
    event.type === 'tool_call' && ownNames.some((name) => event.tool.endsWith(`_${name}`)) ? event : [],
  );

function readItemIdsFromTrace(context: Traced, programId: string): string[] | undefined {
  const adapter = localProgramDefinition(context.workspaceId, programId)?.workContract?.sourceAdapter;
  if (!adapter?.readTools?.length) return undefined;
  // Without a scan or a search, the trace cannot show what was read. After one of them, an empty
  // list is a real answer: nothing was opened.
  if (scanPages(context).length === 0 && callsOf(context, [adapter.searchTool]).length === 0)
    return undefined;
  const opened = callsOf(context, adapter.readTools)
    .map(({ input }) => fieldsOf(input))
    .flatMap(({ messageId, threadId, id }) => textsAmong(messageId, threadId, id));
  // A scanned candidate counts as read without being opened, under its item, message and thread
  // ids alike.
  const scanned = scanCandidates(context).flatMap(({ sourceItemId, sourceMessageId, threadId }) =>
    textsAmong(sourceItemId, sourceMessageId, threadId),
  );
  return [...new Set([...opened, ...scanned])];
}

function sourceFactsFromTrace(context: Traced): Map<string, GmailFacts> {
  const byItem = new Map<string, GmailFacts>();
  for (const candidate of scanCandidates(context)) {
    const id = textOf(candidate.sourceItemId);
    // Facts that fail the schema give undefined, and the item is skipped. When an item is on
    // several pages, the last valid facts win.
    const facts = gmailFactsSchema.safeParse(candidate.facts).data;
    if (id && facts) byItem.set(id, facts);
  }
  return byItem;
}

function sourceScanFromTrace(context: Traced): SourceScan | undefined {
  const pages = scanPages(context);
  // This also guards the check of every page at the end, which would be true for an empty list.
  if (pages.length === 0) return undefined;
  // The last page that states whether the source is exhausted decides, so a later page without the
  // flag does not hide it.
  const last = pages.findLast(({ sourceExhausted }) => typeof sourceExhausted === 'boolean');
  return {
    candidates: scanCandidates(context).flatMap(({ sourceItemId, threadId }) => {
      const id = textOf(sourceItemId);
      return id ? { id, threadId: textOf(threadId) ?? id } : [];
    }),
    unreadable: pages
      .flatMap(({ unreadable }) => recordsIn(unreadable))
      .flatMap((entry) => {
        const sourceItemId = textOf(entry.sourceItemId);
        if (!sourceItemId) return [];
        return {
          sourceItemId,
          threadId: cut(entry.threadId, 300) || sourceItemId,
          actor: cut(entry.actor, 320),
          title: cut(entry.title, 300),
          occurredAt: cut(entry.occurredAt, 100),
          reason: cut(entry.reason, 300),
        };
      }),
    lastPage: last
      ? {
          nextCursor: cut(last.nextCursor, MAX_CURSOR) || null,
          sourceExhausted: last.sourceExhausted === true,
        }
      : null,
    advancesLastReview: pages.every(({ scope }) => fieldsOf(scope).advancesLastReview === true),
  };
}

function publishedCardsFromTrace({ trace }: Traced): Map<string, string[]> {
  const inputs = new Map<string, unknown>();
  const byCard = new Map<string, string[]>();
  for (const event of trace) {
    // The result does not repeat the input, so the input is kept under the event id that call and
    // result share. The call has to come first in the trace.
    if (event.type === 'tool_call' && event.tool === PUBLISH_TOOL) inputs.set(event.id, event.input);
    if (event.type !== 'tool_result' || event.tool !== PUBLISH_TOOL || event.outcome !== 'ok') continue;
    const [input, output] = [fieldsOf(inputs.get(event.id)), fieldsOf(event.output)];
    const cardId = textOf(output.id);
    const ids = textsAmong(output.sourceItemId, input.sourceItemId, fieldsOf(input.source).messageId);
    // A card may be published more than once: results for a and then b under one card id give a
    // and b, without duplicates.
    if (cardId) byCard.set(cardId, [...new Set([...(byCard.get(cardId) ?? []), ...ids])]);
  }
  return byCard;
}

export function evidenceFromTrace(
  context: Traced,
  programId: string,
): ReviewEvidence & { sourceFailed: boolean } {
  const readItemIds = readItemIdsFromTrace(context, programId);
  const sourceScan = sourceScanFromTrace(context);
  // Failed scans count here, unlike in scanPages. The source has failed only if a scan was tried,
  // none succeeded and nothing else shows what was read.
  const triedScan = context.trace.some((event) => event.type === 'tool_result' && event.tool === SCAN_TOOL);
  return {
    readItemIds,
    sourceScan,
    sourceFacts: sourceFactsFromTrace(context),
    publishedCards: publishedCardsFromTrace(context),
    sourceFailed: triedScan && !sourceScan && !readItemIds,
  };
}
