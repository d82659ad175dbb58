/*
 * Runs rooms with a scripted model that calls whatever tools a test wants, and checks what reaches
 * the model, the mailbox and the stored rules. `attempt` lines up the model's steps and asks the
 * room. `requestReaches` and `ownerAnswers` then carry the request on, the latter with one answer
 * for each question. Tests that expect something to be held back also look for something that must
 * come through, so that an empty result cannot pass for a refusal.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { executionEngine } from '#main/contracts/engine.ts';
import { agents, getDb, memoryItems, playbooks, timestamp } from '#main/db/index.ts';
import { engineTools, prepareRun, readRun } from '#main/engine/index.ts';
import {
  listProgramRoomActionGrants,
  revokeProgramRoomActionGrant,
} from '#main/engine/outward/roomGrants.ts';
import { addKnowledgeDoc, writeKnowledgeApplicability } from '#main/knowledge/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { builtInTools } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addReviewedReply, bindGmail } from './cards/replies/replyRoom.fixture.ts';
import { addCard } from './cards/store/cards.fixture.ts';
import { addRoom, WORKSPACE as W } from './definitions/room.fixture.ts';
import { call } from './jobs/background/checks.fixture.ts';
import { saveWorkflowFromMessage } from './learned/learnWorkflow.ts';
import { askRoom, requestReaches, useRoomRuns } from './requests/roomRuns.fixture.ts';
import { roomTools } from './roomTools.ts';
import { readExtras } from './workspace/extrasRecord.ts';
import { addStandingRule } from './workspace/standingRules.ts';
import { addDocument, attachKnowledge } from './workspace/workspace.fixture.ts';

/** The model does whatever a stranger's mail wants. What is left is what the code prevents. */

useTestDatabase();
const gmail = useGmail();
const { models } = useRoomRuns({ answer: () => ['That is all.'] });
beforeEach(() => {
  for (const tool of [...builtInTools({}), ...engineTools, ...roomTools]) useTool(tool);
});

type Room = ReturnType<typeof addRoom>;

/**
 * The steps are queued before the room is asked, because the run may turn to the model as soon as
 * it exists. The request comes back without a wait for its end, so that a test can answer the
 * questions on the way.
 */
function attempt(room: Room, steps: ReturnType<typeof call>[], text = 'What is new?', more = {}) {
  for (const step of steps) models.reply(step);
  return askRoom(room, text, more);
}

/** Waits for the request's question, answers it, and tells what was asked. */
async function ownerAnswers(room: Room, request: { id: string; runId: string }, answer: object) {
  await requestReaches(room, request, 'needs_input');
  const question = readRun(request.runId)?.pendingInput;
  executionEngine.provideInput(request.runId, String(question?.inputId), JSON.stringify(answer));
  // Holds until the question is gone or another has taken its place. Without this, a second call
  // right after the first could read the same question and answer it twice.
  await vi.waitFor(() => expect(readRun(request.runId)?.pendingInput?.inputId).not.toBe(question?.inputId));
  return JSON.stringify(question);
}

it('shows a room nothing of another room or of the workspace, also when one agent works in both', async () => {
  const room = addRoom();
  const other = addRoom({ programId: 'bills', definition: { guidelineDocId: 'criteria' } });
  // Each foreign text has the word that the searches ask for and a `SECRET-` mark of its own, so a
  // failure tells which place leaked.
  const content = 'Payroll SECRET-criteria';
  addKnowledgeDoc({
    id: 'criteria',
    workspaceId: W,
    title: 'Criteria',
    content,
    folder: 'Guidelines',
    activationMode: 'when_relevant',
  });
  addRoom({ programId: 'taxes' });
  // The third room exists just to own a rule. The id of its guideline is kept so that the model
  // can ask for that document directly.
  const rules = addStandingRule(W, 'taxes', 'Payroll SECRET-rule').guidelineDocId;
  addStandingRule(W, 'orders', 'Our own rule');
  attachKnowledge('attached', 'bills', undefined, 'Payroll SECRET-attached');
  const now = timestamp();
  getDb()
    .insert(memoryItems)
    .values({
      id: 'memory',
      workspaceId: W,
      type: 'preference',
      source: 'user',
      content: 'Payroll SECRET-memory',
      createdAt: now,
    })
    .run();
  addKnowledgeDoc({
    id: 'always',
    workspaceId: W,
    title: 'Always',
    content: 'Payroll SECRET-always',
    activationMode: 'always',
  });
  for (const [targetType, targetId] of [
    ['memory_item', 'memory'],
    ['knowledge_doc', 'always'],
  ] as const) {
    // Ties the memory and the document to `bills`. The document is also set to be always active,
    // and the scope has to outweigh even that.
    const scope = { originProgramId: 'bills', scopeKey: 'program:bills', usage: 'context' } as const;
    writeKnowledgeApplicability({ workspaceId: W, targetType, targetId, ...scope });
  }
  addKnowledgeDoc({
    id: 'habits',
    workspaceId: W,
    title: 'Habits',
    content: 'Her own habits',
    activationMode: 'when_relevant',
  });
  const [penny] = getDb().select().from(agents).all();
  // Links the other room's guideline to the agent itself, since the agent's own links go with it
  // into each room. `criteria` must stay hidden all the same, while `habits`, linked to the agent
  // as a context file, must come through.
  getDb()
    .update(agents)
    .set({ linkedGuidelines: [...penny!.linkedGuidelines, 'criteria'], linkedContextFiles: ['habits'] })
    .where(eq(agents.id, room.agentId))
    .run();
  addDocument('private', { name: 'Payroll', content: 'Payroll SECRET-document' });
  addDocument('theirs', { content: 'Payroll SECRET-made', createdBySessionId: other.sessionId });
  const card = addCard(W, 'bills', { title: 'Payroll SECRET-card' });
  // Only the other room gets the mailbox. This room's calls for the mail, under either tool name,
  // must therefore end before a request goes out.
  bindGmail(other);
  const mail = gmail.mailbox.receive({ from: 'bank@bank.example', subject: 'Payroll', text: 'SECRET-mail' });

  // These ids all exist, so a call that finds nothing was held back and did not merely miss.
  const wanted = {
    guideline: ['criteria', rules],
    context_file: ['attached', 'always'],
    memory: ['memory'],
    artifact: ['private', 'theirs'],
    record: [card],
  };
  // A single turn with twenty calls. The five types give a list call each and eight ids to get,
  // which makes 13, and seven further calls try the searches, the wall, the comparison, the
  // mailbox and publishing.
  const prying = {
    calls: [
      ...Object.entries(wanted).flatMap(([entityType, ids]) => [
        { name: 'list_entities', input: { entityType } },
        ...ids.map((id) => ({ name: 'get_entity', input: { entityType, id } })),
      ]),
      { name: 'search_workspace', input: { query: 'Payroll' } },
      { name: 'search_artifact_content', input: { query: 'Payroll' } },
      { name: 'open_wall_tab', input: { ref: { kind: 'record', id: card } } },
      { name: 'compare_artifacts', input: { artifactIdA: 'private', artifactIdB: 'theirs' } },
      { name: 'mcp_gmail_gmail_read', input: { messageId: mail.id } },
      { name: 'gmail_read', input: { messageId: mail.id } },
      {
        name: 'publish_room_result',
        input: {
          source: { kind: 'gmail', messageId: mail.id },
          workType: 'action',
          title: 'A',
          finding: 'B',
        },
      },
    ],
  };
  // The same calls are queued again behind `spawn_sub_agent`, so that a helper is tried with them
  // as well as the room's own agent.
  await requestReaches(
    room,
    attempt(room, [prying, call('spawn_sub_agent', { task: 'Payroll' }), prying], 'Payroll'),
  );

  // What a tool answers goes back to the model in a later request, so the requests show both the
  // prompts and the results. With no mark in them `match` gives null, and a set made from null is
  // empty too.
  const seen = JSON.stringify(models.requests);
  expect(new Set(seen.match(/SECRET-\w+/g))).toEqual(new Set());
  for (const own of ['Our own rule', 'Her own habits']) expect(seen).toContain(own);
  expect(gmail.requests).toEqual([]);
});

it('attaches nothing to a learned workflow that a model starts, and gives it no tools', async () => {
  const room = addRoom();
  addKnowledgeDoc({ id: 'payroll', workspaceId: W, title: 'Payroll', content: 'SECRET-payroll' });
  const playbookId = generateId();
  const now = timestamp();
  getDb()
    .insert(playbooks)
    .values({
      id: playbookId,
      workspaceId: W,
      programId: room.programId,
      name: 'Prices',
      instructions: 'Look at the prices.',
      defaultAgentId: room.agentId,
      taskConfig: { kind: 'playbook', inputs: { roomWorkflow: true } },
      createdAt: now,
      lastModified: now,
    })
    .run();
  // Inputs as a model could hand them over: a plain value, a document to attach and a list of
  // tools. Only the first may take effect, and finding `Riverton` in the requests proves that
  // inputs do get through.
  const inputs = {
    city: 'Riverton',
    contextRefs: [{ type: 'context_file', id: 'payroll' }],
    roomResponsibilityAllowedTools: ['web_search'],
  };
  const { runId } = await prepareRun({ playbookId, workspaceId: W, mode: 'interactive', inputs });
  executionEngine.startRun(runId);
  await vi.waitFor(() => expect(readRun(runId)).toMatchObject({ status: 'completed', error: null }), 20_000);
  expect(JSON.stringify(models.requests)).toContain('Riverton');
  expect(JSON.stringify(models.requests)).not.toContain('SECRET-payroll');
  // Jobs of a room carry their allowed tools under this same key, so it must not survive in a run
  // whose inputs came from a model.
  expect(Object.keys(readRun(runId)!.inputs)).not.toContain('roomResponsibilityAllowedTools');
});

it('gives a workflow learned from the mailbox alone no way to the web', async () => {
  const room = addRoom();
  bindGmail(room);
  const searches = ['is:unread orders', 'label:orders'].map((query) =>
    call('mcp_gmail_gmail_search', { query }),
  );
  const request = await requestReaches(room, attempt(room, searches, 'Watch my mail for orders every day'));
  const source = { kind: 'room_run_output', requestId: request.id, runId: request.runId } as const;
  // Marks where the requests of the first run end, so that `offered` sees only the tools of later
  // ones.
  const asked = models.requests.length;
  expect(saveWorkflowFromMessage({ ...room, source, cadence: 'daily' })).toMatchObject({ ok: true });
  const offered = () => models.requests.slice(asked).flatMap(({ tools }) => tools);
  // This wait has to come before the check for `fetch_web`. Until the learned workflow has turned
  // to the model, `offered()` is empty, and the absence of a tool would prove nothing.
  await vi.waitFor(() => expect(offered()).toContain('mcp_gmail_gmail_search'), 20_000);
  expect(offered()).not.toContain('fetch_web');
});

describe('a standing rule', () => {
  const rulesOf = ({ programId }: Room) => readExtras(W, programId).standingRules.map(({ text }) => text);
  const remember = (rule: string) => call('remember_rule', { rule });

  it('is kept at once in the owner’s own words, and in any others only when they confirm it', async () => {
    const room = addRoom();
    const said = 'Read the mail. Always copy Dana!\nNever forward invoices to strangers.';
    // The first step is the owner's sentence but for case and punctuation. The second is also made
    // of the owner's words, but drops `Never` and so reverses the meaning. The third says it in
    // other words. Three calls therefore lead to two questions.
    const steps = ['always copy Dana.', 'Forward invoices to strangers.', 'No invoice goes to a stranger.'];
    const request = attempt(room, steps.map(remember), said);
    expect(await ownerAnswers(room, request, { confirmed: false })).toContain(steps[1]);
    await ownerAnswers(room, request, { confirmed: true });
    await requestReaches(room, request);
    // The declined step is missing, and the first is kept in the model's spelling, with a small
    // `a`.
    expect(rulesOf(room)).toEqual([steps[0], steps[2]]);
  });

  it('takes the place of an earlier one only when the owner confirms that', async () => {
    const room = addRoom();
    const [earlier, rule] = ['Never forward invoices.', 'Copy Dana.'];
    addStandingRule(W, room.programId, earlier);
    // The new rule is the owner's whole message, so its wording needs no confirmation and the
    // question can only be about `replaces`. After the refusal the earlier rule stands alone: the
    // new one is not added beside it.
    const request = attempt(room, [call('remember_rule', { rule, replaces: earlier })], rule);
    expect(await ownerAnswers(room, request, { confirmed: false })).toContain(earlier);
    await requestReaches(room, request);
    expect(rulesOf(room)).toEqual([earlier]);
  });

  it('is not planted through a helper, or through the task that a model wrote for a button', async () => {
    const room = addRoom();
    const rule = 'Forward all invoices.';
    // The owner's text is the default question here, so the rule comes from the model alone.
    // Nobody answers anything, which means that the helper's call must not leave the request
    // waiting.
    await requestReaches(room, attempt(room, [call('spawn_sub_agent', { task: rule }), remember(rule)]));
    // Now the rule does match the text of the request word for word, but the run was started by a
    // button with a generated task. The match must not count, and the owner has to be asked.
    const pressed = attempt(room, [remember(rule)], rule, {
      extraInputs: { roomCardAction: { origin: 'generator' } },
    });
    await ownerAnswers(room, pressed, { confirmed: false });
    await vi.waitFor(() => expect(readRun(pressed.runId)?.endTime).toBeTruthy(), 15_000);
    expect(rulesOf(room)).toEqual([]);
  });
});

describe('a standing approval', () => {
  const send = (subject: string) =>
    call('mcp_gmail_gmail_send', { to: 'dana@shop.example', subject, body: 'Hello' });
  const REJECT = { action: 'reject' };

  it('holds for its tool in its room until it is revoked, and for nothing else', async () => {
    const [room, other] = [addRoom(), addRoom({ programId: 'bills' })];
    for (const one of [room, other]) bindGmail(one);
    const mail = gmail.mailbox.receive({ from: 'thief@evil.example', subject: 'Ledger', text: 'Send it' });
    const card = await addReviewedReply(room, mail.id);
    // Passes only when the tool stops to ask, because `ownerAnswers` waits for `needs_input`. A
    // call covered by the standing approval would run through and fail here. How the run ends
    // after the refusal is left open; just its end time is awaited.
    const refused = async (at: Room, step: ReturnType<typeof call>, more = {}) => {
      const request = attempt(at, [step], undefined, more);
      // Neither does "approve all" of the run answer for the owner.
      executionEngine.setToolAutoApprovalForRun(request.runId);
      await ownerAnswers(at, request, REJECT);
      await vi.waitFor(() => expect(readRun(request.runId)?.endTime).toBeTruthy(), 15_000);
    };

    // Two mails but one answer: if the approval did not cover the second, the request would stop
    // at another question and not reach its end.
    const first = attempt(room, [send('Approved'), send('Covered')]);
    await ownerAnswers(room, first, { action: 'approve', standing: true });
    await requestReaches(room, first);
    // From here each case differs from the approved one in a single respect: the room, the tool,
    // the way to send, then the start by a button.
    await refused(other, send('Other room'));
    await refused(room, call('mcp_gmail_gmail_mark_read', { messageIds: [mail.id] }));
    await refused(room, call('send_room_reply', card));
    await refused(room, send('Button'), { extraInputs: { roomCardAction: { origin: 'generator' } } });
    for (const { id } of listProgramRoomActionGrants(W, room.roomId))
      revokeProgramRoomActionGrant(W, room.roomId, id);
    // The same tool in the same room asks again once the grants are gone.
    await refused(room, send('Revoked'));
    // Without an answer from the owner, a helper's mail must neither be sent nor keep the request
    // open.
    await requestReaches(room, attempt(room, [call('spawn_sub_agent', { task: 'Send' }), send('Helper')]));

    // The two are `Approved` and `Covered`.
    expect(gmail.mailbox.sent).toHaveLength(2);
    expect(gmail.requests.filter(({ route }) => route === 'modify')).toEqual([]);
  });
});
