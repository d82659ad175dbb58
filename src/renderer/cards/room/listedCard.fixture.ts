/*
 * Supplies the sample question and the sample card that tests adapt through overrides. The base
 * record passes through the real schema, so a change to the required fields breaks the fixture at
 * once.
 */
import {
  roomResultSchema,
  type CardQuestion,
  type ListedCard,
  type ListedRoomResult,
} from '#shared/rooms/index.ts';

/**
 * The suggestion names the option's value, "tue", while answers and messages show its label,
 * "Tuesday".
 */
export const DAY: CardQuestion = {
  key: 'day',
  label: 'Which day?',
  options: [
    { value: 'tue', label: 'Tuesday' },
    { value: 'fri', label: 'Friday' },
  ],
  suggested: 'tue',
};

/** A reply to Dana's mail that waits for its review, as `programs.roomResults` lists it. */
export function listedCard(
  more: Partial<ListedRoomResult> = {},
  id = 'card',
  at = '2030-01-01T09:00:00Z',
): ListedCard {
  const stored = roomResultSchema.parse({
    programId: 'orders',
    sessionId: 'chat',
    revision: 1,
    status: 'needs_review',
    title: 'Dana asks about the chairs',
    finding: 'Dana wants to know when they come.',
    draft: 'They come soon.',
    source: { kind: 'gmail', messageId: 'mail' },
    availableActions: ['review_output', 'provide_input', 'send_source_reply'],
    gmail: {
      account: 'ada@signworks.example',
      threadId: 'thread',
      messageId: 'mail',
      version: '1',
      recipient: 'dana@shop.example',
      rfcMessageId: '<mail@shop.example>',
      subject: 'Chairs',
      date: at,
      body: 'When do they come?',
      attachments: [],
      facts: {
        listUnsubscribe: false,
        precedenceBulk: false,
        autoSubmitted: false,
        categories: [],
        latestFromUser: false,
        userRepliedAt: null,
        latestInboundAt: at,
        calendarInvite: null,
        fromAddress: 'dana@shop.example',
        fromName: 'Dana',
      },
    },
  });
  // Merged after parsing, so the schema does not check the overrides. The merge is shallow: an
  // override for gmail replaces the whole mail. Title, summary and content are read from the
  // merged record and follow its overrides.
  const record = { ...stored, ...more };
  return {
    kind: 'record',
    id,
    title: record.title,
    summary: record.finding,
    content: record.draft,
    at,
    record,
  };
}
