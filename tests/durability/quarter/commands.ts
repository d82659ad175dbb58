/*
 * Carries out in Tavrin's own process what the owner and the computer do, mostly by calling the
 * modules directly, and through the router where the window would ask. `moveIn` has to come first:
 * it creates the connections, workflows and rooms that the other commands refer to by fixed ids.
 * What they change lies in the database and the connections, so nothing is kept here between two
 * calls.
 */
import { eq } from 'drizzle-orm';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { mcpBridge, REFRESH_TOKEN_KEY, storeConnectionCredential } from '#main/connections/index.ts';
import { announceConnected } from '#main/connections/setup/bringUp.ts';
import { getDb, getSqlite, hooks, playbooks, timestamp, upsertSetting } from '#main/db/index.ts';
import { syncPlaybookTrigger } from '#main/engine/triggers/syncPlaybookTrigger.ts';
import { eventBus } from '#main/lib/index.ts';
import { addAccountingRoom, addExpense } from '#main/programs/expenses/books/accountingRoom.fixture.ts';
import {
  approveExpenseAction,
  checkExpenseStatus,
  prepareExpenseAction,
} from '#main/programs/expenses/index.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { activateProgramRoomResponsibilities } from '#main/rooms/jobs/index.ts';
import { roomRow } from '#main/rooms/definitions/roomBinding.ts';
import { listRoomRecords } from '#main/rooms/cards/index.ts';
import {
  selectProgramRoomSetupConnection,
  upsertProgramSourceBinding,
  verifyProgramRoomSetupConnection,
} from '#main/rooms/setup/index.ts';
import { verifyEmailSource } from '#main/rooms/definitions/index.ts';
import { addSetup, planOf, sourceOf } from '#main/rooms/setup/setup.fixture.ts';
import { appRouter } from '#main/router/index.ts';
import { connectQuickbooks } from '#tests/support/standIns/connectQuickbooks.ts';
import type { FIRST_SIGN_IN } from '#tests/support/standIns/quickbooksStandIn.ts';
import {
  JOBS,
  MAILBOXES,
  nameOf,
  taskOf,
  tokenOf,
  WORKFLOWS,
  type MailboxName,
  type StandingWork,
} from './works.ts';

const workspaceId = 'default';
const GOOGLE = 'google-workspace';
/**
 * Shared by both mailboxes, which differ by their connection id and the token stored for it.
 */
const config = { transport: 'builtin', integrationId: GOOGLE } as const;

/** What the owner does, and what is done to the owner's computer. */
export const commands = {
  /** What the window asks for. */
  async ask(procedure: string, input: object): Promise<unknown> {
    // `runs.list` becomes the group `runs` and the name `list`. The cast gives up the router's
    // types, so a wrong name shows only when it is called, by the error below.
    const [group = '', name = ''] = procedure.split('.');
    const groups = appRouter.createCaller({}) as unknown as Record<string, Record<string, unknown>>;
    const asked = groups[group]?.[name] as ((given: object) => unknown) | undefined;
    if (!asked) throw new Error(`The window asks for no ${procedure}`);
    return asked({ workspaceId, ...input });
  },

  async signIn(id: MailboxName): Promise<void> {
    storeConnectionCredential(id, 'GOOGLE_ACCESS_TOKEN', tokenOf(id));
    storeConnectionCredential(id, REFRESH_TOKEN_KEY, tokenOf(id));
    const tools = await mcpBridge.connect(id, config, { anew: true });
    announceConnected(id, tools.length);
  },

  // The old connection is ended before the new sign-in is set up, and the news goes out last, when
  // there is something to work with.
  async signInToBooks(signIn: typeof FIRST_SIGN_IN): Promise<void> {
    await mcpBridge.disconnect('books');
    await connectQuickbooks(workspaceId, signIn);
    announceConnected('books', 1);
  },

  async setBudget(dollars: string): Promise<void> {
    upsertSetting(workspaceId, 'monthly_budget_usd', dollars);
  },

  /** Nothing more can be written until there is room again. */
  async fillDisk(isFull: boolean): Promise<void> {
    // Caps the database at its present size: with 300 pages, a write that needs page 301 fails as
    // on a full disk. The other number is SQLite's largest page count. The limit belongs to this
    // connection and is not stored in the file, so a restart lifts it too.
    const pages = isFull ? getSqlite().pragma('page_count', { simple: true }) : 2 ** 32 - 2;
    getSqlite().pragma(`max_page_count = ${String(pages)}`);
  },

  /** A receipt, with the owner's yes to it. */
  async book(amount: number): Promise<void> {
    addExpense({ workspaceId, programId: 'accounts' }, { amount });
    await commands.attendExpenses();
  },

  /** Does what the room for receipts lets the owner do, and says what is not in the books yet. */
  async attendExpenses(): Promise<{ amount: number; state: string }[]> {
    const at = [workspaceId, 'accounts'] as const;
    // Read afresh for each pass, since an action changes the state and may change the revision
    // that the next one has to name. Receipts without an amount and confirmed ones are left out.
    const open = () =>
      listRoomRecords(...at).flatMap(({ row, result }) => {
        const { amount, action } = result.expenseCandidate ?? {};
        if (!amount || action?.state === 'confirmed') return [];
        return { id: row.id, revision: result.revision, amount, state: action?.state ?? 'new' };
      });
    // The owner is told what is in the way, and tries again in the evening.
    const attempt = async (act: () => unknown) => {
      try {
        await act();
      } catch {}
    };
    // Two passes, so that one visit can take a receipt all the way: a `new` one is prepared here,
    // and if it then reads `pending_approval`, the second pass approves it.
    for (const { id, revision, state } of open()) {
      if (state === 'new' || state === 'failed_before_submission')
        await attempt(() => prepareExpenseAction(...at, id, revision));
    }
    // A receipt with an unknown outcome is checked and not prepared again, since it may already be
    // in the books and would be entered twice.
    for (const { id, revision, state } of open()) {
      if (state === 'pending_approval') await attempt(() => approveExpenseAction(...at, id, revision));
      if (state === 'outcome_unknown') await attempt(() => checkExpenseStatus(...at, id));
    }
    return open();
  },

  /** The Inbox's cards, as texts. */
  async readInbox(): Promise<string[]> {
    return listRoomRecords(workspaceId, 'inbox').map(({ result }) => JSON.stringify(result));
  },

  /** As if the schedule of a workflow were due. */
  async fire(playbookId: string): Promise<void> {
    // Without a hook for this playbook nothing happens. The event is only emitted: the command
    // does not wait for the run.
    const hook = getDb().select().from(hooks).where(eq(hooks.playbookId, playbookId)).get();
    if (hook) eventBus.emit({ type: 'schedule.triggered', hookId: hook.id, isMadeUp: true });
  },

  /** Changes the data behind Tavrin's back, for as long as this process lives. */
  async sabotage(sql: string): Promise<void> {
    getSqlite().exec(sql);
  },

  // The order matters: connections exist before anyone signs in to them, and the sign-ins are over
  // before the rooms verify their sources. The inbox room is added only if it is not there yet.
  async moveIn(): Promise<void> {
    upsertSetting(workspaceId, 'default_model', 'claude-sonnet-4-6');
    for (const id of MAILBOXES) addConnection(id, config, { name: `The ${id}'s mail`, status: 'connecting' });
    await Promise.all([...MAILBOXES.map(commands.signIn), connectQuickbooks()]);
    for (const work of WORKFLOWS) addWorkflow(work);
    for (const job of JOBS) await addRoomWithJob(job);
    await addAccountingRoom();
    const inbox = { workspaceId, programId: 'inbox' };
    if (!roomRow(workspaceId, inbox.programId)) addRoom(inbox);
    await verifyEmailSource({ ...inbox, connectionId: 'shop' });
  },
};

function addWorkflow(work: StandingWork): void {
  const { id, cron, timezone, reads, sends } = work;
  const name = nameOf(work);
  const trigger = { type: 'schedule' as const, enabled: true, schedule: cron, ...(timezone && { timezone }) };
  const createdAt = timestamp();
  // Work that reads and sends gets both tools, work that only reads gets the search, and work that
  // reads nothing gets none. For the mailbox `shop` the search becomes `mcp_shop_gmail_search`.
  const tools = ['gmail_search', 'gmail_send'].slice(0, reads ? (sends ? 2 : 1) : 0);
  getDb()
    .insert(playbooks)
    .values({
      id,
      workspaceId,
      name,
      instructions: taskOf(work),
      defaultAgentId: '__assistant__',
      requiredTools: tools.map((tool) => `mcp_${reads}_${tool}`),
      trigger,
      createdAt,
      lastModified: createdAt,
    })
    .run();
  // `fire` finds the hook by this same playbook id.
  syncPlaybookTrigger(id, name, trigger, workspaceId);
}

/**
 * The job's id is also its room's id. A job that reads a mailbox has its connection selected,
 * verified and bound before the responsibilities are activated; one that reads nothing has no
 * source to require and goes straight to activation.
 */
async function addRoomWithJob(job: StandingWork): Promise<void> {
  const { id: programId, cron, reads } = job;
  const operationalPlan = planOf({
    title: nameOf(job),
    firstTask: taskOf(job),
    cadence: { mode: 'interval', description: '', schedule: cron },
    sourceRequirements: reads ? [sourceOf(GOOGLE)] : [],
  });
  const room = addRoom({ programId, definition: { operationalPlan } });
  const setup = { ...addSetup(operationalPlan, programId), integrationId: GOOGLE };
  if (reads) {
    selectProgramRoomSetupConnection({ ...setup, connectionId: reads });
    await verifyProgramRoomSetupConnection(setup);
    upsertProgramSourceBinding({ ...room, sourceKey: GOOGLE, integrationId: GOOGLE, connectionId: reads });
  }
  activateProgramRoomResponsibilities(workspaceId, programId);
}
