/*
 * Turns a reference of kind and id into the text behind it: a card or an opportunity, an
 * assistant's answer, or a document. The stored room is read first, and its session and identity
 * bound the lookups of answers and documents, so an id from another room finds nothing. The
 * readers for opportunities, answers and documents share one shape without the reference, which is
 * put back at the end. One entry point gives undefined for a missing source, the other throws.
 */
import { and, eq } from 'drizzle-orm';
import { artifacts, chatMessages, getDb, rfpOpportunities } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { markdownOf } from '#shared/documents/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import {
  programOwnsRfpPipeline,
  type ProgramRoomIdentity,
  type RoomResult,
  type RoomSourceRef,
} from '#shared/rooms/index.ts';
import { cardSourceView, findRoomRecord, resultNotFound } from '../cards/store/records.ts';
import { isRoomDocument } from '../definitions/accessSet.ts';
import { readStoredRoom } from './readStoredRoom.ts';

const SUMMARY_CHARS = 240;
const TITLE_CHARS = 100;

export interface RoomSourceView extends RoomSourceRef {
  title: string;
  summary: string;
  content: string;
  at: string;
  revision?: string;
  record?: RoomResult;
  /** What of the room a document cites. */
  sources?: (RoomSourceRef & { title: string })[];
}

type SourceText = Omit<RoomSourceView, keyof RoomSourceRef>;

/**
 * A plain cut, so a summary can end within a word; content of 240 characters or fewer is its own
 * summary.
 */
const summarized = (content: string) => ({ content, summary: content.slice(0, SUMMARY_CHARS) });

/** A card, an answer or a document of this room, and of no other. Fails for a room that cannot be read just now. */
export function findProgramSource(
  workspaceId: string,
  programId: string,
  { kind, id }: RoomSourceRef,
): RoomSourceView | undefined {
  const { identity, session } = readStoredRoom(workspaceId, programId);
  // Only the reader for the given kind is called, so the other two cost no query.
  const read = {
    record() {
      // For a program with the RFP pipeline the id is first tried as a feed item id, and a miss
      // falls through to the cards.
      const opportunity = programOwnsRfpPipeline(programId) && readOpportunity(workspaceId, id);
      const card = opportunity ? undefined : findRoomRecord(workspaceId, programId, id);
      return opportunity || (card && cardSourceView(card));
    },
    response: (sessionId: string) => readResponse(sessionId, id),
    artifact: () => identity && readDocument(identity, id),
  }[kind];
  // Without a session nothing is found, not even a card, although cards are looked up by program.
  const text = session && read(session.id);
  return text && { kind, id, ...text };
}

export function readProgramSource(
  workspaceId: string,
  programId: string,
  ref: RoomSourceRef,
): RoomSourceView {
  const source = findProgramSource(workspaceId, programId, ref);
  if (source) return source;
  throw ref.kind === 'record' ? resultNotFound() : new ServiceError('NOT_FOUND', 'Room source not found');
}

function readOpportunity(workspaceId: string, feedItemId: string): SourceText | undefined {
  const row = getDb()
    .select()
    .from(rfpOpportunities)
    .where(and(eq(rfpOpportunities.workspaceId, workspaceId), eq(rfpOpportunities.feedItemId, feedItemId)))
    .get();
  if (!row) return undefined;
  // The text is composed from the row's columns, with the payload as JSON on the last line. The
  // labelled lines stand first, so the summary starts with them.
  const lines = [
    `Opportunity: ${row.title}`,
    `Agency: ${row.agency ?? 'Unknown'}`,
    `Solicitation: ${row.solicitationNumber ?? 'Unknown'}`,
    `Deadline: ${row.responseDeadline ?? 'Unknown'}`,
    `Stage: ${row.stage}; bid decision: ${row.bidDecision}`,
    `Source: ${row.url ?? 'Not saved'}`,
    JSON.stringify(row.payload ?? {}),
  ];
  return { title: row.title, ...summarized(lines.join('\n')), at: row.updatedAt, revision: row.updatedAt };
}

function readResponse(sessionId: string, id: string): SourceText | undefined {
  const message = getDb()
    .select({ content: chatMessages.content, at: chatMessages.createdAt })
    .from(chatMessages)
    .where(
      and(eq(chatMessages.id, id), eq(chatMessages.sessionId, sessionId), eq(chatMessages.role, 'assistant')),
    )
    .get();
  // The first line with visible text gives the title: '\n## Totals\n12' becomes 'Totals'. A line
  // of nothing but '#' is stripped to '' and gets the fallback title, and an answer of blank lines
  // only counts as not found.
  const firstLine = message?.content.split('\n').find((line) => line.trim());
  if (!message || !firstLine) return undefined;
  const title = firstLine.replace(/^[#\s]+/, '').slice(0, TITLE_CHARS) || 'Room response';
  return { title, ...summarized(message.content), at: message.at };
}

function readDocument(room: ProgramRoomIdentity, id: string): SourceText | undefined {
  // The id alone is not enough: the row must be in the room's workspace and also pass the room's
  // own access condition.
  const isIt = and(eq(artifacts.id, id), eq(artifacts.workspaceId, room.workspaceId));
  const row = getDb()
    .select()
    .from(artifacts)
    .where(and(isIt, isRoomDocument(room)))
    .get();
  if (!row) return undefined;
  const sources = (row.citations ?? []).flatMap(
    ({ tool, result, metric }): NonNullable<SourceText['sources']> => {
      // Citations are stored data, so their shape is checked here. Only those of the room_source
      // tool that name a document or a card are kept; a cited answer is left out.
      if (tool !== 'room_source' || !isRecord(result) || typeof result.id !== 'string') return [];
      if (result.kind !== 'artifact' && result.kind !== 'record') return [];
      return [
        { kind: result.kind, id: result.id, title: typeof metric === 'string' ? metric : 'Room source' },
      ];
    },
  );
  return {
    title: row.name,
    ...summarized(markdownOf(row.content, row.contentFormat)),
    at: row.lastModified,
    revision: row.contentModifiedAt ?? row.lastModified,
    sources,
  };
}
