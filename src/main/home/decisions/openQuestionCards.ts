/** Questions that the owner answers on a screen of their own: a room's interview, a build, the pilot's mail. */
import { and, asc, count, eq, inArray, sql } from 'drizzle-orm';
import {
  authoringCompileSessions as builds,
  authoringSessions,
  chatSessions,
  feedItems,
  getDb,
  programRoomSetupItems as setupItems,
  rfpEmailConversations as conversations,
  rfpEmailMessages as mails,
  rfpEmailPilots as pilots,
  rfpEmailSchemaHealth,
  rfpEmailTasks as drafts,
} from '#main/db/index.ts';
import { localProgramDefinition } from '#main/rooms/definitions/index.ts';
import { rankFor, type DecisionCard } from '#shared/feed/index.ts';
import { RFP_PROGRAM_ID, roomSetupItemSchema, type RoomSetupItem } from '#shared/rooms/index.ts';

/** As many cards of the feed as Home reads at first. */
const FEED_IN_SIGHT = 50;

/**
 * The cards are joined source by source and not sorted here; each carries a `rank` for that. The
 * pilot's tables are queried only when their schema reports itself ready.
 */
export const openQuestionCards = (workspaceId: string, now: number): DecisionCard[] => [
  ...roomSetupCards(workspaceId, now),
  ...buriedRoomCards(workspaceId, now),
  ...buildCards(workspaceId, now),
  ...(rfpEmailSchemaHealth().ready ? pilotCards(workspaceId, now) : []),
];

/**
 * What the sources below have to fill in; `cardOf` adds the rest, which is the same for all of
 * them.
 */
interface Question {
  /** Of the question, so that the next one of the same source has a card of its own. */
  key: string;
  source: DecisionCard['source'];
  title: string;
  meta?: string | null;
  what?: string | null;
  label: string;
  href: string;
  /**
   * An ISO time from which the age of the card is counted, and with it a part of its rank.
   */
  since: string;
  programId?: string;
  /**
   * Goes into the rank alone: the card's own `priority` stays null. Left out, it counts as high.
   */
  priority?: 'high' | 'low';
}

/**
 * The remaining fields of the question are spread first, so the fixed ones after them win. `label`
 * and `href` become the single button, which leads to the screen where the question is answered
 * and settles nothing by itself.
 */
function cardOf(
  { key, since, label, href, meta, what, priority = 'high', ...card }: Question,
  now: number,
): DecisionCard {
  // A time ahead of the clock counts as an age of zero, not as a negative one.
  const ageMs = Math.max(now - Date.parse(since), 0);
  return {
    ...card,
    id: key,
    decisionKey: key,
    kind: 'question',
    lifecycle: 'awaiting_review',
    statusChip: null,
    meta: meta ?? null,
    what: what ?? null,
    agentName: null,
    agentAvatar: null,
    actions: [{ id: 'open', label, tone: 'primary', resolves: { via: 'navigate', href } }],
    priority: null,
    href,
    rank: rankFor({ blocking: true, priority, ageMs }, now),
    ageMs,
    teammate: null,
  };
}

/**
 * There is no default case: a new kind of setup item needs its own wording here, or the function
 * would end without a string.
 */
function setupQuestion(item: RoomSetupItem, roomName: string): string {
  switch (item.kind) {
    case 'question':
      return item.payload.question;
    case 'connection':
      return `Connect ${item.payload.label} for ${roomName}`;
    case 'facts':
      return `Confirm what ${roomName} has learned about your company`;
    case 'settings':
      return `Confirm how ${roomName} is to work`;
  }
}

/** A room asks one thing after another: its newest question stands for the interview. */
function roomSetupCards(workspaceId: string, now: number): DecisionCard[] {
  // The oldest must come first, because the step below keeps the last row of each room. `rowid`
  // decides between items created at the same time.
  const open = getDb()
    .select()
    .from(setupItems)
    .where(and(eq(setupItems.workspaceId, workspaceId), eq(setupItems.state, 'open')))
    .orderBy(asc(setupItems.createdAt), asc(sql`rowid`))
    .all();
  // A later row replaces the value in the map but keeps the place of the first. Rows A1, B1, A2
  // become A2, B1: the newest question of each room, with the rooms in the order of their oldest
  // open one.
  return [...new Map(open.map((row) => [row.programId, row])).values()].flatMap((row) => {
    // The schema expects the column `payloadJson` under the name `payload`. A row that does not
    // parse gives undefined, and its room then gets no card, even if an older question of it is
    // open.
    const item = roomSetupItemSchema.safeParse({ ...row, payload: row.payloadJson }).data;
    const program = item && localProgramDefinition(workspaceId, row.programId);
    // Covers both an item that did not parse and a room that has no definition in this workspace.
    if (!program) return [];
    const question: Question = {
      key: `room-setup:${item.id}`,
      source: { type: 'program', id: program.id },
      title: setupQuestion(item, program.name),
      meta: `Setting up ${program.name}`,
      label: 'Answer in the room',
      href: program.route,
      since: row.createdAt,
      programId: program.id,
    };
    return cardOf(question, now);
  });
}

/**
 * A room's own cards stand in the feed, in its order. Where many others come before them, one card for the room says
 * how many wait there. The senders of a mail room have cards already.
 */
function buriedRoomCards(workspaceId: string, now: number): DecisionCard[] {
  // The same expression has to serve the order, the boundary and the comparison below, or cards
  // would be counted on the wrong side of the fiftieth.
  const score = sql`(CASE WHEN rank_score IS NULL THEN importance ELSE rank_score END)`;
  const isActive = and(eq(feedItems.workspaceId, workspaceId), eq(feedItems.state, 'active'));
  // An offset of 49 gives the fiftieth active card, the last one in sight. With fewer than fifty
  // nothing is buried, and the function ends here.
  const last = getDb()
    .select({ score: sql<number>`${score}`, createdAt: feedItems.createdAt })
    .from(feedItems)
    .where(isActive)
    .orderBy(sql`${score} DESC`, sql`created_at DESC`)
    .limit(1)
    .offset(FEED_IN_SIGHT - 1)
    .get();
  if (!last) return [];
  // A malformed payload gives NULL instead of an error that would fail the whole query. The name
  // goes in as raw SQL, which its type limits to two fixed words.
  const field = (name: 'programId' | 'status') =>
    sql<string>`CASE WHEN json_valid(payload) THEN payload ->> ${sql.raw(`'$.${name}'`)} END`;
  // The pair is compared from left to right, in step with the order above. If the fiftieth card
  // scores 70 and dates from 10:00, one with 70 from 09:00 counts as buried and one with 70 from
  // 11:00 does not. Grouping by the first column gives one row for each room, whose oldest buried
  // card sets the age.
  return getDb()
    .select({ programId: field('programId'), cards: count(), since: sql<string>`min(created_at)` })
    .from(feedItems)
    .where(
      and(
        eq(feedItems.workspaceId, workspaceId),
        // The plus keeps SQLite off the index of Home's order, which holds thousands of others.
        sql`+state = 'active'`,
        eq(feedItems.recordType, 'room_result'),
        sql`(${score}, created_at) < (${last.score}, ${last.createdAt})`,
        inArray(field('status'), ['needs_input', 'needs_review', 'ready', 'unconfirmed']),
      ),
    )
    .groupBy(sql`1`)
    .all()
    .flatMap(({ programId, cards, since }) => {
      const program = localProgramDefinition(workspaceId, programId);
      if (!program || program.workContract?.sourceAdapter?.threadReadTool) return [];
      // The number of cards is not part of the key, so the card stays the same one while more of
      // them gather in the room.
      const waiting: Question = {
        key: `room-cards:${programId}`,
        source: { type: 'program', id: programId },
        title: `${cards} ${cards === 1 ? 'card waits' : 'cards wait'} for you in ${program.name}`,
        label: 'Open the room',
        href: `${program.route}?wall=queue`,
        since,
        programId,
        // However old they are, no work stands still for them as it does for an approval.
        priority: 'low',
      };
      return cardOf(waiting, now);
    });
}

/**
 * Builds that have stopped for the owner. Step and state are both in the key: when the build stops
 * at another step, or at the same one for the other reason, that is a new question. The age runs
 * from the pause, or from the creation of the build where no pause is recorded. A tag before the
 * chat's title is cut off, so “[abc] Invoices” reads “Invoices”.
 */
const buildCards = (workspaceId: string, now: number): DecisionCard[] =>
  getDb()
    .select({
      id: builds.id,
      sessionId: builds.authoringSessionId,
      stepId: builds.currentStepId,
      state: builds.state,
      since: builds.wallClockPausedAt,
      createdAt: builds.createdAt,
      name: chatSessions.title,
    })
    .from(builds)
    .innerJoin(authoringSessions, eq(authoringSessions.id, builds.authoringSessionId))
    .innerJoin(chatSessions, eq(chatSessions.id, authoringSessions.chatSessionId))
    .where(
      and(
        eq(builds.workspaceId, workspaceId),
        inArray(builds.state, ['awaiting_review', 'awaiting_user_decision']),
      ),
    )
    .all()
    .map(({ id, sessionId, stepId, state, since, createdAt, name }) =>
      cardOf(
        {
          key: `build:${id}:${stepId}:${state}`,
          source: { type: 'authoring', id: sessionId },
          title:
            state === 'awaiting_review'
              ? 'A step of your workflow is ready for review'
              : 'A step of your workflow does not work yet. How should it go on?',
          meta: name.replace(/^\[\w+\] /, ''),
          label: 'Open the workflow',
          href: `/playbooks/new?authoringSessionId=${encodeURIComponent(sessionId)}`,
          since: since ?? createdAt,
        },
        now,
      ),
    );

const PILOT_HREF = `/programs/${RFP_PROGRAM_ID}?wall=channels`;

/** What the pilot has asked the owner, and mail that it holds until they have looked at it. Colleagues answer for themselves. */
function pilotCards(workspaceId: string, now: number): DecisionCard[] {
  const ofPilot = { programId: RFP_PROGRAM_ID, source: { type: 'program', id: RFP_PROGRAM_ID } };
  // A conversation without a recipient is the owner's own. The two queries for questions use this
  // condition; the one for held mail does not, so there mail from any conversation of the
  // workspace counts.
  const toOwner = and(eq(pilots.workspaceId, workspaceId), sql`${conversations.recipient} IS NULL`);
  // The revision goes into the key below, so a draft that was revised and waits again asks anew.
  const asked = getDb()
    .select({
      id: drafts.id,
      revision: drafts.revision,
      subject: conversations.subject,
      since: drafts.createdAt,
    })
    .from(drafts)
    .innerJoin(conversations, eq(conversations.id, drafts.conversationId))
    .innerJoin(pilots, eq(pilots.id, conversations.pilotId))
    .where(and(toOwner, eq(drafts.state, 'awaiting_reply')))
    .all();
  // A mail received at 09:00 that led to a question drops out as soon as the conversation has one
  // from 09:40. The comparison is strict, so a mail does not rule out itself.
  const unclear = getDb()
    .select({ id: mails.id, subject: conversations.subject, since: mails.receivedAt })
    .from(mails)
    .innerJoin(conversations, eq(conversations.id, mails.conversationId))
    .innerJoin(pilots, eq(pilots.id, mails.pilotId))
    .where(
      and(
        toOwner,
        eq(mails.state, 'processed'),
        sql`${mails.actionJson} ->> '$.kind' = 'ask_clarification'`,
        // Whatever they wrote since is their answer.
        sql`NOT EXISTS (SELECT 1 FROM rfp_email_messages AS later
          WHERE later.conversation_id = ${mails.conversationId} AND later.received_at > ${mails.receivedAt})`,
      ),
    )
    .all();
  const held = getDb()
    .select({ id: mails.id, subject: conversations.subject, since: mails.receivedAt })
    .from(mails)
    .innerJoin(conversations, eq(conversations.id, mails.conversationId))
    .innerJoin(pilots, eq(pilots.id, mails.pilotId))
    .where(and(eq(pilots.workspaceId, workspaceId), eq(mails.state, 'held')))
    .all();
  // Shared by the two questions that went out by email. Held mail has no such text, as it is
  // looked at on the pilot's own screen.
  const emailed = {
    label: 'See the mail',
    href: PILOT_HREF,
    what: 'The question is in your mailbox. Answer it there.',
  };
  return [
    ...asked.map(({ id, revision, subject, since }) => ({
      ...ofPilot,
      ...emailed,
      key: `rfp-draft:${id}:${revision}`,
      title: 'A proposal waits for your answer',
      meta: subject,
      since,
    })),
    ...unclear.map(({ id, subject, since }) => ({
      ...ofPilot,
      ...emailed,
      key: `rfp-mail:${id}`,
      title: 'Your RFP assistant has asked you something by email',
      meta: subject,
      since,
    })),
    ...held.map(({ id, subject, since }) => ({
      ...ofPilot,
      key: `rfp-held:${id}`,
      title: 'An email is held until you have looked at it',
      meta: subject,
      label: 'Review the mail',
      href: PILOT_HREF,
      since,
    })),
  ].map((question) => cardOf(question, now));
}
