import { setTimeout as sleep } from 'node:timers/promises';
import { and, eq } from 'drizzle-orm';
import { authoringSessionService } from '#main/authoring/index.ts';
import { storeNamedCredential } from '#main/connections/vault/namedCredentials.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { agents, getDb, hooks, playbooks, runSteps, timestamp, workflowRuns } from '#main/db/index.ts';
import { startRun } from '#main/engine/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { installSolutionPack, waitForPackConnections } from '#main/packs/installPack.ts';
import { startRfpScan } from '#main/programs/rfp/index.ts';
import { createFromIntent, startRoomSetup } from '#main/rooms/setup/index.ts';
import { createChatSession, sendChatMessage, agentRuntime } from '#main/runtime/index.ts';
import { FEDERAL_RFP_PACK } from '#shared/packs/definitions/rfpPacks.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import { startModelStandIns, type ModelRequest } from '#tests/support/standIns/modelStandIns.ts';
import { connectOffline } from '#tests/support/standIns/offline/connectOffline.ts';
import { listOf, textOf } from '#tests/support/standIns/protocol.ts';
import { startQuickbooksStandIn } from '#tests/support/standIns/quickbooksStandIn.ts';
import { startRfpStandIns } from '#tests/support/standIns/rfpStandIns.ts';
import { testApp } from '#tests/support/testApp.ts';
import type { Figure } from './measuring.ts';

/**
 * A rough rate for turning text into tokens: 48,000 characters count as 12,000 tokens, which is
 * the limit for a chat.
 */
const TOKEN_CHARS = 4;
const PATIENCE_MS = 60_000;
const NOWHERE = 'http://127.0.0.1:1';
/**
 * Serves as the id of the playbook and of its hook, so startWorkflow and lookAgain meet on the
 * same work.
 */
const PLAYBOOK = 'reminders';
const WORK = 'Every Monday, write a friendly reminder to each customer whose invoice is late.';

/**
 * Reads at once and then every 20 ms until the value is truthy; 0 and an empty string count as not
 * there yet. The text given completes the error, as in "There was no question". Each call has its
 * own minute.
 */
async function until<Value>(what: string, read: () => Value | undefined | false): Promise<Value> {
  for (const start = Date.now(); Date.now() - start < PATIENCE_MS; await sleep(20)) {
    const value = read();
    if (value) return value;
  }
  throw new Error(`There was ${what}`);
}

/**
 * Waits for the whole turn, not just for the first request. A second message in the same chat
 * therefore finds the first turn finished, with its answer in the history.
 */
async function say(sessionId: string, content: string): Promise<void> {
  await sendChatMessage({ workspaceId, sessionId, content });
  await until('no end of the turn', () => !agentRuntime.isChatSessionActive(sessionId));
}

/**
 * Returns once the run is started and does not wait for its end. The row of the playbook has to be
 * there before startRun is given its id.
 */
async function startWorkflow(): Promise<void> {
  const [playbookId, now] = [PLAYBOOK, timestamp()];
  getDb()
    .insert(playbooks)
    .values({
      id: playbookId,
      workspaceId,
      name: 'Reminders',
      instructions: WORK,
      createdAt: now,
      lastModified: now,
    })
    .run();
  executionEngine.startRun((await startRun({ workspaceId, playbookId })).runId);
}

/** The same work by its schedule, after a run that has looked into the mail and found nothing new. */
async function lookAgain(): Promise<void> {
  const ofWork = eq(workflowRuns.playbookId, PLAYBOOK);
  // Needs startWorkflow to have run before, since it waits for that run to complete. Changing the
  // run any earlier would risk the engine writing over the summary and the log.
  const run = await until('no end of the first look', () =>
    getDb()
      .select()
      .from(workflowRuns)
      .where(and(ofWork, eq(workflowRuns.status, 'completed')))
      .get(),
  );
  const found = { headline: '', teaser: '', highlights: [], silent: true, kind: 'brief' } as const;
  getDb().update(workflowRuns).set({ runSummary: found }).where(ofWork).run();
  const search = { tool: 'mcp_gmail_gmail_search', output: {}, id: 's', durationMs: 1, outcome: 'ok' };
  getDb()
    .update(runSteps)
    .set({ eventLog: [{ type: 'tool_result', ...search }] })
    .where(eq(runSteps.runId, run.id))
    .run();
  const schedule = { type: 'schedule', config: { cron: '*/15 * * * *' }, createdAt: timestamp() } as const;
  const action = { type: 'run_playbook', playbookId: PLAYBOOK } as const;
  getDb()
    .insert(hooks)
    .values({ id: PLAYBOOK, workspaceId, name: 'Reminders', ...schedule, action, playbookId: PLAYBOOK })
    .run();
  // Nobody waits for the clock: the event that a due schedule would cause is sent by hand, and it
  // finds the hook by the id stored just above.
  eventBus.emit({ type: 'schedule.triggered', hookId: PLAYBOOK });
}

function describeWorkflow(): Promise<void> {
  const session = { workspaceId, createdBy: 'user', goal: WORK, paced: true } as const;
  return say(authoringSessionService.startWithPlannerChat(session).chatSessionId, WORK);
}

async function openNewRoom(intent: string, leadAgentId?: string): Promise<void> {
  // Asks for a room of its own even if a pack would suit the intent. Any other outcome than a
  // created room ends the benchmark, as there would be no interview to measure.
  const made = await createFromIntent({ workspaceId, intent, leadAgentId, ignorePackMatch: true });
  if (made.kind !== 'created') throw new Error('No room was made');
  startRoomSetup(workspaceId, made.programId);
}

/** Whoever leads a room of one's own has a list of tools for its later work. */
function openOwnRoom(): Promise<void> {
  const [id, now] = ['buyer', timestamp()];
  const tools = ['search_workspace', 'list_entities', 'web_search', 'fetch_web'];
  getDb()
    .insert(agents)
    .values({ id, workspaceId, name: 'Petra', role: 'Purchasing', tools, createdAt: now })
    .run();
  return openNewRoom('Keep an eye on what my suppliers charge', id);
}

async function searchForBids(): Promise<void> {
  // The key is stored before the pack is installed, and the scan waits for the pack's connections,
  // so that their tools can be part of the first question.
  storeNamedCredential(workspaceId, `mcp:${RFP_APIS_MCP_ID}:govcon.api`, 'apiKey', 'stand-in-key');
  installSolutionPack(FEDERAL_RFP_PACK.id, workspaceId);
  await waitForPackConnections(FEDERAL_RFP_PACK, workspaceId);
  await startRfpScan(workspaceId, { products: 'Signs and banners' });
}

/** In the order in which a vendor's cache compares it. */
const wholeText = ({ body: { tools, system, messages } }: ModelRequest): string =>
  [
    JSON.stringify(tools),
    textOf(system),
    ...listOf(messages).map(({ role, content }) => `${String(role)}\n${textOf(content)}`),
  ].join('\n');

/**
 * Counts the equal characters at the start: "abcd" and "abxd" share 2. If the other text ends
 * first, its next character is undefined and the loop stops.
 */
function sharedLength(one: string, other: string): number {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length++;
  return length;
}

/** What each kind of work sends to a model before anything is done, for an owner with mail, books and files. */
export async function run(): Promise<Figure[]> {
  const outside = await Promise.all([
    startModelStandIns({ answer: () => ['Done.'] }),
    new GmailStandIn().start(),
    startQuickbooksStandIn(),
    startRfpStandIns(),
  ]);
  const [{ requests }] = outside;
  // The packages of connections are looked up after a while.
  const env = { TAVRIN_OFFLINE: '1', TAVRIN_NPM_REGISTRY_URL: NOWHERE, TAVRIN_ADVISORY_URL: NOWHERE };
  const app = await testApp({ env: Object.assign(env, ...outside.map((standIn) => standIn.env)) });

  /** What is asked without tools comes before or after the work itself. */
  async function firstQuestion(work: () => Promise<void>): Promise<ModelRequest> {
    // Requests from before the work are cut off by this length. Those without tools are passed
    // over, wherever they fall.
    const earlier = requests.length;
    await work();
    return until('no question', () => requests.slice(earlier).find(({ tools }) => tools.length > 0));
  }
  const size = (name: string, question: ModelRequest, limit: number): Figure => ({
    name: `first question of ${name}`,
    value: wholeText(question).length / TOKEN_CHARS,
    unit: 'tokens',
    limit,
  });
  // Gives the share of a prompt that no earlier request to the same model began with. If 36,000 of
  // 40,000 characters match the best earlier one, the result is 10 %. With no earlier request it
  // is 100 %, thanks to the 0 in the maximum.
  function newShare(name: string, question: ModelRequest, limit: number): Figure {
    const text = wholeText(question);
    const earlier = requests
      .slice(0, requests.indexOf(question))
      .filter(({ model }) => model === question.model)
      .map((request) => sharedLength(wholeText(request), text));
    return { name, value: 100 * (1 - Math.max(0, ...earlier) / text.length), unit: '%', limit };
  }

  try {
    await connectOffline(app.dataDir);
    const chat = createChatSession({ workspaceId }).id;
    const first = await firstQuestion(() => say(chat, 'Which invoices are not paid yet?'));
    // A missing connection would make the prompt smaller and the figures better than they are, so
    // one tool of each is required.
    for (const connection of ['gmail', 'books', 'files'])
      if (!first.tools.some((tool) => tool.startsWith(`mcp_${connection}_`)))
        throw new Error(`The chat was not offered the connection "${connection}"`);
    const second = await firstQuestion(() => say(chat, 'And who is late?'));
    const next = await firstQuestion(() =>
      say(createChatSession({ workspaceId }).id, 'What came by mail today?'),
    );
    // The entries are awaited from top to bottom, which puts startWorkflow before lookAgain.
    return [
      size('a chat', first, 12_000),
      newShare('new to a cache in the second question of a chat', second, 10),
      newShare('new to a cache in the first question of the next chat', next, 30),
      size("a workflow's run", await firstQuestion(startWorkflow), 8_000),
      size('its next look, after one that found nothing new', await firstQuestion(lookAgain), 3_000),
      size('the planner', await firstQuestion(describeWorkflow), 16_000),
      size(
        "a room's interview",
        await firstQuestion(() => openNewRoom('Track sign orders that come by mail')),
        5_000,
      ),
      size("the interview in a room of one's own", await firstQuestion(openOwnRoom), 5_000),
      size('a bid collector', await firstQuestion(searchForBids), 6_000),
    ];
  } finally {
    // The app goes first, while the services it calls can still answer.
    await app.stop();
    for (const standIn of outside) await standIn.stop();
  }
}
