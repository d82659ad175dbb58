/*
 * Measures what a busy room's listing, its card look-ups and the recovery of replies at the start
 * cost. One room gets 300 cards with their button sets, runs and chat traces, amid many unrelated
 * cards and runs, and a second room gets a year of mostly completed cards. The filling is done
 * before the clock starts, and checks on the listings stop the benchmark when the data does not
 * show up as intended. The two recovery passes come last and run once each.
 */
import { setConnection } from '#main/db/connection/current.ts';
import {
  chatMessages,
  feedItems,
  getDb,
  roomCardActionSets,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import {
  checkUnconfirmedRoomReplies,
  recoverInterruptedRoomSends,
} from '#main/rooms/cards/replies/unconfirmed.ts';
import { addCard, cardOf } from '#main/rooms/cards/store/cards.fixture.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import {
  cardContentKey,
  cardLiveRun,
  currentCardActionSets,
  listRoomResults,
} from '#main/rooms/cards/index.ts';
import { lastToolUse } from '#main/rooms/workspace/listRoomTools.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { computed, type Figure } from './measuring.ts';

const CARDS = 300;
const OTHER_CARDS = 1700;
const RUNS_PER_CARD = 3;
const SETS_PER_CARD = 20;
const TRACES = 300;
const OTHER_RUNS = 50_000;
/** Ten a day for a year, of which the last ones are open. */
const YEAR = { cards: 3650, open: 70 };

/** The listing of a busy room and the start's look for cut-off replies, in a workspace with a long past. */
export async function run(): Promise<Figure[]> {
  setConnection(createTestDatabase(), true);
  const { workspaceId, programId, sessionId } = addRoom();
  const ids = getDb().transaction(() => fill(workspaceId, programId));
  getDb().transaction(() => addTraces(workspaceId, sessionId));
  const year = addYear();
  // Checks the second room and takes the cost of a first listing out of the figure for polling.
  poll(year);
  // Gives the mean over the given number of calls. Awaiting each one lets asynchronous work finish
  // before the next starts.
  const measure = async (name: string, limit: number, work: () => unknown, times = 1): Promise<Figure> => {
    const start = computed();
    for (let left = times; left > 0; left--) await work();
    return { name, value: (computed() - start) / times, unit: 'ms', limit };
  };

  const listed = listRoomResults(workspaceId, programId);
  // A card passes only with both an action from one of its runs and proposed actions from its
  // button sets. If the filling stopped matching what the listing looks for, the figures would be
  // fast for the wrong reason.
  if (listed.filter(({ record }) => record.cardAction && record.proposedActions.length > 0).length !== CARDS)
    throw new Error('Cards are missing');
  return [
    await measure(`list ${CARDS} open cards`, 100, () => listRoomResults(workspaceId, programId), 5),
    await measure(`one poll of a room with ${YEAR.cards} cards`, 10, () => poll(year), 20),
    await measure(`newest buttons of ${CARDS} cards`, 10, () => currentCardActionSets(workspaceId, ids), 5),
    await measure(`last use of tools in ${TRACES} traces`, 100, () => lastToolUse(workspaceId, programId), 5),
    await measure('find the live run of a card', 1, () => cardLiveRun(workspaceId, ids[0] ?? ''), 200),
    await measure('recover cut-off replies', 20, recoverInterruptedRoomSends),
    await measure('look for unconfirmed replies', 200, checkUnconfirmedRoomReplies),
  ];
}

/** What the main process does for it: read the cards and write the answer. */
function poll(room: { workspaceId: string; programId: string }): void {
  const listed = listRoomResults(room.workspaceId, room.programId);
  if (listed.filter(({ record }) => record.status !== 'completed').length !== YEAR.open)
    throw new Error('Open cards are missing');
  JSON.stringify(listed);
}

function addYear() {
  const room = addRoom({ programId: 'year' });
  const content = { finding: 'The price rose by 10 percent. '.repeat(5), draft: 'Dear Dana, '.repeat(100) };
  // The first 3,580 cards are completed. The last 70 keep the status that addCard gives them, and
  // poll counts them as open.
  getDb().transaction(() => {
    for (let n = 0; n < YEAR.cards; n++)
      addCard(room.workspaceId, room.programId, {
        ...content,
        ...(n < YEAR.cards - YEAR.open && { status: 'completed' }),
      });
  });
  return room;
}

/** Of about 60 KB each. */
function addTraces(workspaceId: string, sessionId: string): void {
  // Each tool adds a call and a result of 4,000 characters. Flattening the 15 pairs gives 30
  // entries, with each call right before its result.
  const executionTrace = Array.from({ length: 15 }, (_, n) => [
    { type: 'tool_call', tool: `tool_${n}`, input: {} },
    { type: 'tool_result', tool: `tool_${n}`, output: 'word '.repeat(800) },
  ]).flat();
  const message = { workspaceId, sessionId, role: 'assistant', content: '', executionTrace } as const;
  for (let n = 0; n < TRACES; n++)
    getDb()
      .insert(chatMessages)
      .values({ ...message, id: `message-${n}`, createdAt: timestamp() })
      .run();
}

function fill(workspaceId: string, programId: string): string[] {
  const options = ['Tuesday', 'Thursday', 'Connect Gmail'].map((label) => ({ value: label, label }));
  const content = {
    draft: 'Dear Dana, '.repeat(300),
    missing: [{ key: 'day', label: 'Which day?', options }],
  };
  const ids = Array.from({ length: CARDS }, () => addCard(workspaceId, programId, content));
  const face = { workspaceId, topic: 't', headline: 'h', teaser: '', createdAt: timestamp() };
  // These cards are written directly as feed items and are not among the returned ids, so the sets
  // and runs below never refer to them.
  const other = { ...face, recordType: 'room_result', payload: cardOf(content) };
  for (let n = 0; n < OTHER_CARDS; n++)
    getDb()
      .insert(feedItems)
      .values({ ...other, id: `card-${n}`, itemKey: `${n}` })
      .run();

  const actionsJson = ['a', 'b', 'c'].map((key) => ({
    key,
    label: key,
    objective: 'word '.repeat(60),
    grounding: '',
  }));
  // The key comes from a card built of the same content as the 300 listed ones, so that the sets
  // fit what those cards hold now.
  const set = { workspaceId, programId, actionsJson, model: 'm', contentKey: cardContentKey(other.payload) };
  // Deals 6,000 sets round the cards, 20 for each. The card at place 7 gets sets 7, 307 and so on
  // up to 5707, so the sets of one card lie far apart.
  for (let n = 0; n < CARDS * SETS_PER_CARD; n++)
    getDb()
      .insert(roomCardActionSets)
      .values({ ...set, id: `set-${n}`, cardId: ids[n % CARDS] ?? '', createdAt: timestamp() })
      .run();

  const ended = { workspaceId, agentId: 'penny', status: 'completed', startTime: timestamp() } as const;
  const roomHistorySnapshot = Array.from({ length: 40 }, () => ({
    role: 'user',
    content: 'word '.repeat(200),
  }));
  // Each card gets three runs, and the first 300 runs, one per card, also carry the chosen action.
  // The history adds 40,000 characters to each run, about 36 MB over the 900, which makes reading
  // whole inputs costly.
  for (let n = 0; n < CARDS * RUNS_PER_CARD; n++) {
    const inputs = {
      roomHistorySnapshot,
      roomRequestId: `${n}`,
      roomResultUpdate: { id: ids[n % CARDS], revision: 1 },
      ...(n < CARDS && {
        roomCardAction: { setId: 'set', key: 'a', label: 'Write a brief', origin: 'generator' },
      }),
    };
    getDb()
      .insert(workflowRuns)
      .values({ ...ended, id: `bound-${n}`, inputs })
      .run();
  }
  // Inserts in batches, since a single statement can bind only a limited number of values. A batch
  // is always 500 rows, so OTHER_RUNS must be a multiple of 500 or the last batch adds too many.
  for (let n = 0; n < OTHER_RUNS; n += 500) {
    const batch = Array.from({ length: 500 }, (_, k) => ({ ...ended, id: `run-${n + k}` }));
    getDb().insert(workflowRuns).values(batch).run();
  }
  return ids;
}
