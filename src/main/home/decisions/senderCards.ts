/** The senders whose mail needs the owner, room by room. */
import { listInboxWork } from '#main/programs/inbox/index.ts';
import { listRoomRows, localProgramDefinition, programModule } from '#main/rooms/definitions/index.ts';
import { listRoomSenderCards } from '#main/rooms/reviews/index.ts';
import { RANK, type DecisionCard } from '#shared/feed/index.ts';
import { homeSenderLines, type ProgramDefinition, type SenderCardView } from '#shared/rooms/index.ts';

/** Enough for a sender's subjects with their summaries. */
const SENDER_WHAT_CHARS = 600;
/**
 * Rank offset for a sender none of whose lines needs the owner. A waiting sender at place 3 gets
 * normal + 3, a quiet one at place 0 gets normal + 500. The two groups stay apart as long as a
 * room has at most 500 senders.
 */
const NOTHING_WAITS = 500;
const UNPROVEN = 'Gmail could not prove who sent it';

/**
 * Places start at 0 in each room, so senders of different rooms can share a rank.
 */
export const senderCards = (workspaceId: string, now: number): DecisionCard[] =>
  listRoomRows(workspaceId).flatMap(({ programId }) => {
    const program = localProgramDefinition(workspaceId, programId);
    if (!program?.workContract?.sourceAdapter?.threadReadTool) return [];
    // A room with a module takes its senders from the inbox work of the whole workspace, and has
    // none while there is no such work.
    const view = programModule(workspaceId, programId)
      ? (listInboxWork(workspaceId)?.view ?? { cards: [] })
      : listRoomSenderCards(workspaceId, programId);
    return senderHomeDecisionCards(view, program, now);
  });

const mailSenderCardId = (programId: string, senderKey: string): string =>
  `mail_sender:${programId}:${senderKey}`;

/**
 * In the order of the room. The ranking takes the texts of a card at their word, so no text of ours here may name a
 * tier.
 */
export function senderHomeDecisionCards(
  { cards }: Pick<SenderCardView, 'cards'>,
  {
    id: programId,
    route = `/programs/${encodeURIComponent(programId)}`,
  }: Pick<ProgramDefinition, 'id'> & Partial<Pick<ProgramDefinition, 'route'>>,
  now = Date.now(),
): DecisionCard[] {
  return cards.flatMap((sender, place): DecisionCard[] => {
    const { senderKey, name, count, summary, lastAt } = sender;
    const lines = homeSenderLines(sender);
    if (lines.length === 0) return [];
    const waiting = lines.filter(({ needsYou }) => needsYou).length;
    // True only if no line is beyond doubt. The early return above matters here, since `every`
    // holds for an empty list.
    const isDoubtful = lines.every((line) => line.isDoubtful);
    // The sort compares text, so the last one is the latest only while the times share one
    // sortable format. Without any urgent line this is undefined.
    const urgentSince = lines
      .flatMap((line) => line.urgentSince ?? [])
      .toSorted()
      .at(-1);
    const cardId = lines.find((line) => line.cardId)?.cardId;
    const href = cardId ? `${route}?result=${encodeURIComponent(cardId)}` : `${route}?wall=queue`;
    // A line "Invoice" with the point "Due Friday" and an unproven sender reads "Invoice: Due
    // Friday: Gmail could not prove who sent it". The cut can split a surrogate pair, which
    // toWellFormed repairs.
    const what = [
      summary,
      ...lines.map(({ title, summary: point, isUnproven }) =>
        [title, point?.trim(), isUnproven && UNPROVEN].filter(Boolean).join(': '),
      ),
    ]
      .filter(Boolean)
      .join(' · ')
      .slice(0, SENDER_WHAT_CHARS)
      .toWellFormed();
    const id = mailSenderCardId(programId, senderKey);
    // A missing or unreadable `lastAt` counts as now, so the age is 0 and not NaN.
    return [
      {
        id,
        decisionKey: id,
        subjectKey: `mail_sender:${programId}:${senderKey}`,
        source: { type: 'program', id: programId },
        lifecycle: 'awaiting_review',
        kind: 'mail_sender',
        title: name,
        statusChip: null,
        meta: `${count} ${count === 1 ? 'email' : 'emails'}, ${waiting} waiting on a reply or decision`,
        what: what || null,
        agentName: null,
        agentAvatar: null,
        actions: [
          { id: 'open', label: 'Open in room', tone: 'primary', resolves: { via: 'navigate', href } },
        ],
        priority: null,
        href,
        rank: RANK.normal + (waiting > 0 ? 0 : NOTHING_WAITS) + place,
        ageMs: Math.max(now - (Date.parse(lastAt ?? '') || now), 0),
        programId,
        relatedFeedItemId: null,
        roomNeedsYou: waiting > 0,
        mailSender: { programId, senderKey },
        isDoubtful,
        urgentSince,
        teammate: null,
      },
    ];
  });
}
