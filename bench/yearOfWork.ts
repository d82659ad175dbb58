/** The data of an owner whose rooms have worked for a year. Seeded by statements, so that it takes seconds. */
import { getDb, getSqlite, INSTALLED_PACKS_KEY, timestamp, upsertSetting } from '#main/db/index.ts';
import { normalizeKnowledgeContent, preloadMarkdownConversion } from '#main/lib/index.ts';
import {
  addCardRow,
  addLine,
  addRow,
  answerOf,
  theMailbox,
  WORKSPACE,
} from '#main/programs/inbox/ledger/ledger.fixture.ts';
import { addCard } from '#main/rooms/cards/store/cards.fixture.ts';
import { addAgent, addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';

const ROOMS = 20;
const RUNS = 50_000;
/**
 * These are the last of the RUNS: runs 40,001 to 50,000 belong to rooms, the 40,000 before them to
 * playbooks. Several tables below rely on this border.
 */
const ROOM_REQUESTS = 10_000;
const MAILS = 50_000;
const DOCUMENTS = 5000;
const FEED_CARDS = 20_000;
const CHATS = 2000;
const CHAT_MESSAGES = 40_000;
const MODEL_CALLS = 100_000;
const ENTITIES = 5000;
const CLAIMS = 25_000;
const PLAYBOOKS = 60;
const AGENTS = 30;
const TODOS = 300;
/** What waits for the owner today. */
const OPEN_MAILS = 100;
const CARDS_A_ROOM = 15;

const TRADE = 'Flour Bread Cake Van Shop Stall Oven Menu Staff Rent'.split(' ');
const WORK = 'orders invoices deliveries reviews'.split(' ');

type Row = Record<string, string>;
type IdOf = (by: string) => string;

/** Adds rows to a table, each column an SQL expression over the row's number `i`, from 1, and its time `at`. */
function addMany(table: string, count: number, columns: Row): void {
  // Spreads the rows evenly over a year, the highest number being the newest: the last row lies
  // 0.01 days back, about 14 minutes, and the middle one about 182.5 days. The 365.0 keeps the
  // division from being cut to whole numbers.
  const at = `strftime('%Y-%m-%dT%H:%M:%fZ', julianday('${timestamp()}') - 365.0 * (${count} - i) / ${count} - 0.01)`;
  // Table, columns and expressions go into the statement as they stand, so a fixed value must
  // already be an SQL literal, made by `text` or `json`. The count must be at least 1, since the
  // recursion yields its first row without checking it.
  getSqlite().exec(`
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count}),
      r(i, at) AS (SELECT i, ${at} FROM n)
    INSERT INTO ${table} (${Object.keys(columns).join(', ')}) SELECT ${Object.values(columns).join(', ')} FROM r`);
}

/**
 * Doubles single quotes so that the value stays one SQL literal. A null would become the text
 * 'null', so a column that may be null needs its own case, as in `addMails`.
 */
const text = (value: unknown) => `'${String(value).replaceAll("'", "''")}'`;
const json = (value: unknown) => text(JSON.stringify(value));
const workspaceId = text(WORKSPACE);
/**
 * Picks a word in SQL by remainder, counting from 0: with the ten words of TRADE, row 3 gives Van
 * and row 10 gives Flour again. `by` stands in brackets so that the remainder applies to the whole
 * expression.
 */
const oneOf = (words: readonly string[], by = 'i') => `(${json(words)} ->> ((${by}) % ${words.length}))`;
/** As documents are stored. What is still markdown would be converted at the next start. */
const blocks = (markdown: string) => text(normalizeKnowledgeContent(markdown));
/** Ids must look like those that the application gives. */
const idOf = (kind: number) => (by: string) => `printf('${kind}0000000-0000-4000-8000-%012d', ${by})`;
/**
 * The leading digit keeps the three kinds apart, so run 7 and request 7 differ. `runId('7')` gives
 * 10000000-0000-4000-8000-000000000007, and any table can work out the id of a run from its own
 * row number.
 */
const [runId, requestId, messageId] = [1, 2, 3].map(idOf) as [IdOf, IdOf, IdOf];
const PARAGRAPH = 'The supplier raises the price of rye and spelt in April, and two orders are still open. ';

/** Into the open database of a workspace whose owner has signed in. */
export async function fillYearOfWork(): Promise<void> {
  // Awaited here because the transaction below takes a synchronous callback, in which `blocks`
  // converts markdown without waiting.
  await preloadMarkdownConversion();
  // The order follows the references: agents and playbooks come first, then the rooms that use the
  // agents, then runs and conversations, which need the ids of the rooms.
  getDb().transaction(() => {
    addWorkflows();
    const rooms = addRooms();
    addRuns(rooms.map(({ roomId }) => roomId));
    addConversations(rooms);
    addMails();
    addDocuments();
    addFeed();
    addKnowledge();
  });
}

function addWorkflows(): void {
  for (let index = 0; index < AGENTS; index++) addAgent(`agent-${index}`, { role: 'Clerk' });
  // The ids s0 to s2 are those that `plan_step_id` names in `run_steps`.
  const steps = ['Gather', 'Compare', 'Report'].map((name, index) => ({
    id: `s${index}`,
    type: 'action',
    name,
    instructions: PARAGRAPH.repeat(4),
  }));
  // The trade word changes with each row and the work word after ten, because i / 10 is a
  // whole-number division: row 23 is called "Van deliveries 23".
  addMany('playbooks', PLAYBOOKS, {
    id: `'playbook-' || i`,
    workspace_id: workspaceId,
    name: `${oneOf(TRADE)} || ' ' || ${oneOf(WORK, 'i / 10')} || ' ' || i`,
    description: text(PARAGRAPH),
    steps: json(steps),
    default_agent_id: `'agent-' || (i % ${AGENTS})`,
    created_at: 'at',
    last_modified: 'at',
  });
  // The remainder is 0, and so false, for each tenth row: 30 of the 300 stay pending.
  addMany('todos', TODOS, {
    id: `'todo-' || i`,
    workspace_id: workspaceId,
    title: `'Call about ' || ${oneOf(TRADE)}`,
    status: `iif(i % 10, 'done', 'pending')`,
    created_at: 'at',
  });
}

function addRooms() {
  const createdEntityIds = {
    agentIds: [],
    playbookIds: [],
    guidelineIds: [],
    connectionIds: [],
    sourceIds: [],
  };
  const inbox = {
    packId: 'email-triage',
    installedAt: timestamp(),
    landingPlaybookId: null,
    createdEntityIds,
  };
  upsertSetting(WORKSPACE, INSTALLED_PACKS_KEY, JSON.stringify({ 'email-triage': inbox }));
  // One fewer than ROOMS, because the inbox is the first room of the list below.
  const ids = Array.from({ length: ROOMS - 1 }, (_, index) => `room-${index}`);
  // Room number `index` takes the agent of the same number, so AGENTS may not be smaller than
  // ROOMS. The order of this list also matters later: runs, requests and messages find their room
  // by its position.
  const rooms = [INBOX_PROGRAM_ID, ...ids].map((programId, index) =>
    addRoom({ programId, agentId: `agent-${index}` }),
  );
  // The inbox is left out here and gets its open mails in `addMails`. The other 19 rooms have 15
  // cards each, 285 together.
  for (const { programId } of rooms.slice(1))
    for (let card = 0; card < CARDS_A_ROOM; card++)
      addCard(WORKSPACE, programId, { title: `Renew contract ${card}?`, draft: PARAGRAPH.repeat(10) });
  return rooms;
}

/** The newest runs are the rooms'. */
function addRuns(roomIds: string[]): void {
  const snapshot = { steps: Array.from({ length: 3 }, () => ({ goal: PARAGRAPH.repeat(5) })) };
  // Rows above 40,000 have an empty playbook, a room and the trigger `room_message`; the others
  // have a playbook and no room. Playbooks count from 1, hence the + 1, while agents count from 0.
  // Each fiftieth run failed, 1000 in all.
  addMany('workflow_runs', RUNS, {
    id: runId('i'),
    workspace_id: workspaceId,
    playbook_id: `iif(i > ${RUNS - ROOM_REQUESTS}, '', 'playbook-' || (i % ${PLAYBOOKS} + 1))`,
    playbook_name: `iif(i > ${RUNS - ROOM_REQUESTS}, '', ${oneOf(TRADE)})`,
    agent_id: `'agent-' || (i % ${AGENTS})`,
    agent_name: `'Agent-' || (i % ${AGENTS})`,
    status: `iif(i % 50, 'completed', 'failed')`,
    trigger_kind: `iif(i > ${RUNS - ROOM_REQUESTS}, 'room_message', 'schedule')`,
    playbook_snapshot: json(snapshot),
    inputs: json({ quickTaskPrompt: PARAGRAPH }),
    outputs: json([PARAGRAPH.repeat(10)]),
    run_summary: json({ headline: 'Done', teaser: 'All is in order.' }),
    cost: '0.02',
    start_time: 'at',
    end_time: 'at',
    room_id: `iif(i > ${RUNS - ROOM_REQUESTS}, ${oneOf(roomIds)}, NULL)`,
  });
  const eventLog = Array.from({ length: 4 }, () => ({ type: 'tool_call', tool: 'web_search', input: {} }));
  // Three rows for each run: rows 1 to 3 give run 1, since (1 + 2) / 3 and (3 + 2) / 3 both come
  // to 1 in whole numbers, and row 4 gives run 2.
  addMany('run_steps', RUNS * 3, {
    id: `'step-' || i`,
    run_id: runId('(i + 2) / 3'),
    name: `'Step ' || (i % 3 + 1)`,
    type: `'action'`,
    status: `'completed'`,
    plan_step_id: `'s' || (i % 3)`,
    start_time: 'at',
    end_time: 'at',
    output: json({ text: PARAGRAPH.repeat(2) }),
    event_log: json(eventLog),
  });
  // Two calls for each run. Calls above 80,000 belong to runs above 40,000, and the room is picked
  // by the number of the run, not of the call, so that it is the room which `addRuns` gave that
  // run: call 80,001 belongs to run 40,001.
  addMany('llm_usage', MODEL_CALLS, {
    id: `'call-' || i`,
    workspace_id: workspaceId,
    model: `'claude-sonnet-5'`,
    input_tokens: '4000',
    output_tokens: '300',
    cost: '0.01',
    created_at: 'at',
    run_id: runId('(i + 1) / 2'),
    agent_id: `'agent-' || (i % ${AGENTS})`,
    room_id: `iif(i > ${MODEL_CALLS - ROOM_REQUESTS * 2}, ${oneOf(roomIds, '(i + 1) / 2')}, NULL)`,
  });
}

/** The rooms' own, and chats with the assistant. */
function addConversations(rooms: ReturnType<typeof addRoom>[]): void {
  // Request 1 belongs to run 40,001, the first of the rooms' runs. Rooms and sessions are picked
  // by this number too, so that request, message and run agree on the room.
  const run = `(i + ${RUNS - ROOM_REQUESTS})`;
  addMany('program_room_requests', ROOM_REQUESTS, {
    id: requestId('i'),
    room_id: oneOf(
      rooms.map(({ roomId }) => roomId),
      run,
    ),
    workspace_id: workspaceId,
    client_request_id: requestId('i'),
    kind: `'conversation'`,
    objective: text(PARAGRAPH),
    requester_kind: `'local_user'`,
    run_id: runId(run),
    accepted_at: 'at',
  });
  addMany('chat_messages', ROOM_REQUESTS, {
    id: messageId('i'),
    session_id: oneOf(
      rooms.map(({ sessionId }) => sessionId),
      run,
    ),
    role: `'assistant'`,
    content: text(PARAGRAPH.repeat(5)),
    created_at: 'at',
    room_source: `json_object('requestId', ${requestId('i')}, 'runId', ${runId(run)}, 'correlationId', ${runId(run)})`,
  });
  addMany('chat_sessions', CHATS, {
    id: `'chat-' || i`,
    workspace_id: workspaceId,
    title: `'About ' || ${oneOf(TRADE)}`,
    created_at: 'at',
    updated_at: 'at',
  });
  // Ids start after those of the rooms' messages, at 10,001, as both sets share a table. Each chat
  // gets 20 messages in a row, beginning with the user's: message 20 still falls to chat-1, 21 to
  // chat-2. The divisor is one more than the count, or message 40,000 would name chat-2001, which
  // does not exist.
  addMany('chat_messages', CHAT_MESSAGES, {
    id: messageId(`(i + ${ROOM_REQUESTS})`),
    session_id: `'chat-' || (i * ${CHATS} / ${CHAT_MESSAGES + 1} + 1)`,
    role: `iif(i % 2, 'user', 'assistant')`,
    content: text(PARAGRAPH.repeat(5)),
    created_at: 'at',
  });
}

function addMails(): void {
  theMailbox();
  const { id } = addRow({ labels: ['INBOX'] });
  // Copies of one mail that was read and sorted.
  const read = getSqlite().prepare('SELECT * FROM inbox_messages WHERE id = ?').get(id) as Row;
  // Turns each column of the stored mail into an SQL literal. Null is written bare, as `text`
  // would make a word of it.
  const same = Object.entries(read).map(([column, value]) => [column, value === null ? 'NULL' : text(value)]);
  // The copied columns come first so that those named after them win. Mails 2 and 3 share thread1,
  // 4 and 5 thread2, and so on.
  addMany('inbox_messages', MAILS, {
    ...Object.fromEntries(same),
    id: `'mail' || i`,
    message_id: `'mail' || i`,
    thread_id: `'thread' || (i / 2)`,
    subject: `'Your order ' || i || ' has left our works'`,
    sender_address: `'mail@firm' || (i % 500) || '.example'`,
    received_at: 'at',
    triaged_at: 'at',
    excerpt: text(PARAGRAPH.repeat(15)),
    triage_json: json(answerOf()),
  });
  // Odd numbers become lines and even ones cards, 50 of each, from 40 different senders.
  for (let index = 0; index < OPEN_MAILS; index++) {
    const mail = {
      id: `unread${index}`,
      from: `Sender ${index % 40} <mail@firm${index % 40}.example>`,
      receivedAt: timestamp(),
    };
    if (index % 2) addLine(mail, { topics: ['orders'] });
    else addCardRow(mail, { draft: PARAGRAPH.repeat(10) });
  }
}

function addDocuments(): void {
  // The content is converted once and repeated in each row. Each tenth document lies in no folder;
  // as those are the rows that would pick Flour, no folder has that name. The run is i * 10, so
  // the last document names run 50,000, and DOCUMENTS may not exceed a tenth of RUNS.
  addMany('artifacts', DOCUMENTS, {
    id: `'document-' || i`,
    workspace_id: workspaceId,
    name: `${oneOf(TRADE)} || ' ' || ${oneOf(WORK, 'i / 10')} || ' ' || i`,
    type: `'document'`,
    content: blocks(`# Report\n\n${`${PARAGRAPH.repeat(5)}\n\n`.repeat(20)}End of the report.`),
    content_format: `'blocknote'`,
    folder: `iif(i % 10, ${oneOf(TRADE)}, NULL)`,
    created_at: 'at',
    last_modified: 'at',
    created_by_run_id: runId('i * 10'),
  });
}

/** Years of cards that nobody removed, each with its run. */
function addFeed(): void {
  // Cards name the even runs up to 40,000, which all belong to playbooks. The rank is reckoned
  // from left to right, (i % 7) * 12, and so lies between 0 and 72.
  addMany('feed_items', FEED_CARDS, {
    id: `'card-' || i`,
    workspace_id: workspaceId,
    run_id: runId('i * 2'),
    playbook_id: `'playbook-' || (i % ${PLAYBOOKS} + 1)`,
    item_key: 'i',
    topic: oneOf(TRADE),
    headline: `'Flour is dearer'`,
    teaser: `'Rye and spelt rise in April.'`,
    lede: text(PARAGRAPH.repeat(10)),
    importance: 'i % 100',
    rank_score: 'i % 7 * 12',
    created_at: 'at',
  });
}

function addKnowledge(): void {
  addMany('knowledge_entities', ENTITIES, {
    id: `'entity-' || i`,
    workspace_id: workspaceId,
    type: `'organization'`,
    canonical_name: `'Customer ' || i`,
    aliases: `'[]'`,
    created_at: 'at',
    updated_at: 'at',
    last_seen_at: 'at',
  });
  // Five claims for each entity. Only each third one has a second entity: claim 3 joins entity-4
  // to entity-22, since 3 * 7 + 1 is 22.
  addMany('knowledge_claims', CLAIMS, {
    id: `'claim-' || i`,
    workspace_id: workspaceId,
    subject_entity_id: `'entity-' || (i % ${ENTITIES} + 1)`,
    object_entity_id: `iif(i % 3, NULL, 'entity-' || (i * 7 % ${ENTITIES} + 1))`,
    predicate: oneOf(['pays_in', 'orders', 'works_with']),
    object_value: 'i',
    statement: `'Pays in ' || i || ' days'`,
    created_at: 'at',
    updated_at: 'at',
    last_reinforced_at: 'at',
  });
  addMany('knowledge_docs', 500, {
    id: `'guide-' || i`,
    workspace_id: workspaceId,
    title: `'How we handle ' || ${oneOf(TRADE)} || ' ' || i`,
    content: blocks(`${PARAGRAPH.repeat(5)}\n\n`.repeat(8)),
    content_format: `'blocknote'`,
    created_at: 'at',
    updated_at: 'at',
  });
  addMany('memory_items', 500, {
    id: `'memory-' || i`,
    workspace_id: workspaceId,
    type: `'long_term'`,
    content: blocks(PARAGRAPH),
    content_format: `'blocknote'`,
    source: `'chat'`,
    created_at: 'at',
  });
}
