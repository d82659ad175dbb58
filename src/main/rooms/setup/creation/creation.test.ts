/*
 * Exercises room creation from the owner's sentence to the stored room, against a test database
 * and with scripted model answers. Several tests start a creation without awaiting it and change
 * the data meanwhile, which checks that the later transaction notices. Others follow a draft
 * through account selection, goal revision and activation, where the expected revision decides
 * whether a call is accepted. Naming, archiving and the guardrail helper are covered too.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, expect, it } from 'vitest';
import { agents, getDb, knowledgeDocs, programs, projects, timestamp } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { getAgent } from '#main/runtime/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { readProgramCharterRow } from '../../definitions/charterRow.ts';
import { addAgent, addProgram, WORKSPACE as workspaceId } from '../../definitions/room.fixture.ts';
import { roomRow } from '../../definitions/roomBinding.ts';
import { getProgramMachinery } from '../../workspace/crew/machinery.ts';
import { listMaterials } from '../../workspace/materials.ts';
import { selectProgramRoomSetupConnection } from '../bindings.ts';
import { createProgramRoomSetup, getProgramRoomSetup, saveRoomSetupPlan } from '../drafts.ts';
import { addAccount } from '../setup.fixture.ts';
import { listProgramSourceBindings } from '../sources.ts';
import { afterActivatedSetupBindingChange } from './activation.ts';
import { buildOperationalPlan } from './buildOperationalPlan.ts';
import { createCustomProgram } from './createCustomProgram.ts';
import { createFromIntent, proposeFromIntent, reviseRoomSetupGoal } from './fromIntent.ts';
import { improveDraftGuardrails } from './improveGuardrails.ts';
import {
  getWorkspaceProgram,
  listArchivedPrograms,
  listWorkspacePrograms,
  setStoredProgramStatus,
} from './programListings.ts';
import { uniqueProgramNameAndHandle } from './programNames.ts';
import { proposalOf, proposedJob } from './proposal.fixture.ts';

// Called before the hook below is registered, because that hook already writes to the database.
useTestDatabase();
const { models, credentials } = useModelStandIns();

// The workspace needs a project row of its own; the conflict clause lets the hook run when the row
// is already there.
beforeEach(() => {
  const now = timestamp();
  const project = {
    id: workspaceId,
    workspaceId,
    name: 'Bakery',
    createdAt: now,
    updatedAt: now,
    lastModified: now,
  };
  getDb().insert(projects).values(project).onConflictDoNothing().run();
});

/**
 * Empties the credentials, so no model can answer and creation runs on its fallbacks. The void
 * discards the assigned object.
 */
const withoutModel = () => void (credentials.keys = {});
/**
 * Row counts in the order agents, knowledge documents, programs: [2, 0, 2] means two agents, no
 * document and two programs.
 */
const stored = () =>
  [agents, knowledgeDocs, programs].map((table) => getDb().select().from(table).all().length);
/**
 * Being required, this source keeps a room from being created until an account is chosen, unless
 * readiness is deferred.
 */
const NOTION = { key: 'n', label: 'Notes', integrationId: 'notion', required: true, rationale: '' };

/** The input with which the form creates the room of a draft. */
function draftedRoom(proposal = proposalOf()) {
  // The roster is empty, so the plan holds new teammates and no existing ones.
  const { plan: operationalPlan } = buildOperationalPlan(proposal, []);
  const { id } = createProgramRoomSetup({
    workspaceId,
    originalIntent: 'Grants',
    proposal,
    operationalPlan,
    capabilityNotes: {},
  });
  return {
    ...proposal,
    workspaceId,
    newColleagues: proposal.crew,
    setupId: id,
    setupRevision: 1,
    operationalPlan,
  };
}

/**
 * Choosing an account leaves the draft at revision 1: inputs made before this call are still
 * accepted after it.
 */
function chooseNotion(setupId: string) {
  addAccount('c', 'notion');
  selectProgramRoomSetupConnection({
    workspaceId,
    setupId,
    expectedRevision: 1,
    integrationId: 'notion',
    connectionId: 'c',
  });
}

it('creates an open room from a sentence, also when the teammate cannot be designed', async () => {
  // The replies are used in order: first the proposal, then two answers to the attempts at
  // designing Mara, neither of which is a profile.
  models.reply(JSON.stringify(proposalOf({ existingAgents: ['Sam'] })));
  models.reply('no profile');
  models.reply('still none');
  addAgent('sam');
  const answer = await createFromIntent({ workspaceId, intent: 'Watch for funding', ignorePackMatch: true });
  // Narrows the type for the lines below, and names the unexpected kind if the test fails here.
  if (answer.kind !== 'created') throw new Error(answer.kind);

  const { crew = [], guidelines = [] } = getProgramMachinery(workspaceId, answer.programId) ?? {};
  expect(answer.proposalSource).toBe('llm');
  // Mara answers for the first job, so she leads, stands first and gets the health check. Sam
  // joins without a job.
  expect(crew).toMatchObject([
    { name: 'Mara', responsibilities: ['Find grants', 'Room health check'] },
    { agentId: 'sam' },
  ]);
  // Mara keeps the role from the proposal although her design failed, and the criteria document is
  // linked to the existing agent as well as to the new one.
  expect(crew.map(({ agentId }) => getAgent(agentId))).toMatchObject([
    { role: 'finds grants', planApproval: 'require_approval', linkedGuidelines: [guidelines[0]?.docId] },
    { linkedGuidelines: [guidelines[0]?.docId] },
  ]);
  expect(roomRow(workspaceId, answer.programId)?.executorAgentId).toBe(crew[0]?.agentId);
  expect(readProgramCharterRow(workspaceId, answer.programId)?.guardrailsText).toBe('Never apply unasked.');
});

it('gives an agent one room to lead, however often it is added to the team', async () => {
  withoutModel();
  const request = { workspaceId, intent: 'Sort my inbox', leadAgentId: addAgent('sam') };
  // The elements are awaited one after the other, so the first room exists before the second
  // request starts.
  const [first, second] = [await createFromIntent(request), await createFromIntent(request)];
  expect(first).toMatchObject({ kind: 'created', proposalSource: 'fallback' });
  expect(second).toMatchObject({ kind: 'existing_room', programId: 'programId' in first && first.programId });
  // Sam belongs to another workspace, so here he cannot be found.
  await expect(createFromIntent({ ...request, workspaceId: 'other' })).rejects.toMatchObject({
    code: 'NOT_FOUND',
  });
});

it('keeps names, handles and leads apart when two rooms are created at once', async () => {
  withoutModel();
  const input = {
    workspaceId,
    name: 'Grants',
    roomHandle: '#grants',
    goalText: 'Win',
    persona: { name: 'Mara' },
  };
  // Both calls are under way before either has stored anything, so the names can be told apart
  // only inside the transaction.
  const created = await Promise.all([createCustomProgram(input), createCustomProgram(input)]);
  expect(created.map(({ programId }) => getWorkspaceProgram(workspaceId, programId))).toMatchObject([
    { name: 'Grants', roomHandle: '#grants' },
    { name: 'Grants 2', roomHandle: '#grants-2' },
  ]);
  // A set of size 2 shows that each room got its own Mara rather than sharing one.
  expect(new Set(created.map(({ programId }) => roomRow(workspaceId, programId)?.executorAgentId)).size).toBe(
    2,
  );
  expect(stored()).toEqual([2, 0, 2]);

  // Both values fill their full length, so each is cut by four characters before the suffix is
  // added: 60 becomes 56 plus " 2", and 24 becomes 20 plus "-2". The room is archived and written
  // in capitals, which shows that neither frees a name.
  const long = { name: 'N'.repeat(60), roomHandle: `#${'h'.repeat(24)}` };
  setStoredProgramStatus(workspaceId, addProgram('long', long), 'archived');
  expect(uniqueProgramNameAndHandle(workspaceId, 'n'.repeat(60), long.roomHandle)).toEqual({
    name: `${'n'.repeat(56)} 2`,
    roomHandle: `#${'h'.repeat(20)}-2`,
  });
});

it('stores nothing when the setup or the team changes while the teammates are designed', async () => {
  withoutModel();
  const input = { ...draftedRoom(), existingAgentIds: [addAgent('sam')] };
  // Deliberately not awaited: the creation pauses while its crew is gathered, and Sam is deleted
  // in that gap.
  const withLeaver = createCustomProgram(input);
  getDb().delete(agents).where(eq(agents.id, 'sam')).run();
  await expect(withLeaver).rejects.toThrow('no longer available');

  // Sam is gone by now, so he is taken out of the input; otherwise this call would fail for the
  // earlier reason.
  const overtaken = createCustomProgram({ ...input, existingAgentIds: [] });
  // Saving the plan moves the draft on from revision 1 while the creation still expects it.
  saveRoomSetupPlan({ ...input, expectedRevision: 1 });
  await expect(overtaken).rejects.toThrow('This room setup changed before activation.');
  // The draft status matters as much as the counts: a failed creation must not leave the setup
  // marked as activated.
  expect([stored(), getProgramRoomSetup(workspaceId, input.setupId)?.status]).toEqual([[0, 0, 0], 'draft']);
});

it('waits for a required account, binds it to the room, and creates a draft’s room once', async () => {
  withoutModel();
  const input = draftedRoom(
    proposalOf({ responsibilities: [proposedJob({ sourceRequirements: [NOTION] })] }),
  );
  // The message gives the integration's name, not the "Notes" label of the source.
  await expect(createCustomProgram(input)).rejects.toThrow('Finish room setup before activation: Notion.');
  chooseNotion(input.setupId);
  const firstRun = { originalIntent: 'Grants', sourceMode: 'provided' as const, sourceText: 'Our mission' };
  const { programId } = await createCustomProgram({ ...input, firstRun });
  // The source was proposed under the key "n", yet the room's binding goes by the integration.
  expect(listProgramSourceBindings(workspaceId, programId)).toMatchObject([
    { sourceKey: 'notion', connectionId: 'c' },
  ]);
  expect(listMaterials(workspaceId, programId)).toHaveLength(1);
  // The rows are counted after the repeated call, so [1, 1, 1] shows that it returned the same
  // room and added nothing.
  expect([await createCustomProgram(input), stored()]).toEqual([{ programId }, [1, 1, 1]]);
});

it('hands a room the account that is chosen after its creation', async () => {
  withoutModel();
  const input = draftedRoom(
    proposalOf({ responsibilities: [proposedJob({ sourceRequirements: [NOTION] })] }),
  );
  // Deferring readiness lets the room be created with its required account still missing, so it
  // starts without bindings.
  const { programId } = await createCustomProgram({ ...input, readiness: 'defer' });
  expect(listProgramSourceBindings(workspaceId, programId)).toEqual([]);
  chooseNotion(input.setupId);
  // Called by hand here, since choosing an account does not by itself reach a room that already
  // exists.
  await afterActivatedSetupBindingChange(workspaceId, input.setupId);
  expect(listProgramSourceBindings(workspaceId, programId)).toMatchObject([{ connectionId: 'c' }]);
});

it('redrafts for a new goal under the same name and guardrails', async () => {
  models.reply(JSON.stringify(proposalOf()));
  const { setupId } = await proposeFromIntent(workspaceId, 'Watch for funding');
  // The second answer brings another name and empty guardrails, and both must lose to those of the
  // draft.
  models.reply(
    JSON.stringify(
      proposalOf({ name: 'Other', guardrailsText: '', responsibilities: [proposedJob({ title: 'Apply' })] }),
    ),
  );
  const revision = { workspaceId, setupId, expectedRevision: 1, goalText: 'Win two grants' };
  // The empty object stands for the health check: it matches whatever its fields are, but the list
  // must have exactly two jobs.
  expect(await reviseRoomSetupGoal(revision)).toMatchObject({
    setupRevision: 2,
    proposal: { name: 'Grant Watch', guardrailsText: 'Never apply unasked.' },
    operationalPlan: { goalText: 'Win two grants', responsibilities: [{ title: 'Apply' }, {}] },
  });
  // The draft is at revision 2 now, so the same request is out of date.
  await expect(reviseRoomSetupGoal(revision)).rejects.toThrow('changed in another window');
});

it('lists a workspace’s own programs, and archived ones apart', () => {
  addProgram('ours');
  addProgram('theirs', {}, 'other');
  // Narrowed to the two test ids, so other listed programs do not matter.
  const custom = () =>
    listWorkspacePrograms(workspaceId).filter(({ id }) => id === 'ours' || id === 'theirs');
  expect(() => setStoredProgramStatus(workspaceId, 'theirs', 'archived')).toThrow(
    'unknown custom program: theirs',
  );
  setStoredProgramStatus(workspaceId, 'ours', 'archived');
  // An archived program disappears from the normal list and from lookup by id, and is found only
  // among the archived ones.
  expect([
    custom(),
    getWorkspaceProgram(workspaceId, 'ours'),
    listArchivedPrograms(workspaceId),
  ]).toMatchObject([[], null, [{ id: 'ours' }]]);
  setStoredProgramStatus(workspaceId, 'ours', 'active');
  expect([custom(), listArchivedPrograms(workspaceId)]).toMatchObject([
    [{ id: 'ours', installed: true }],
    [],
  ]);
});

it('asks for starter guardrails when there is no draft, and never answers with nothing', async () => {
  // A draft of spaces counts as none, so the prompt asks for a starter text.
  const request = { workspaceId, programName: 'Grants', draft: '  ' };
  models.reply(' Ask first. ');
  expect(await improveDraftGuardrails(request)).toEqual({ improved: 'Ask first.' });
  expect(models.requests[0]?.prompt).toMatch(/^Program: Grants\n\nNo draft yet/);
  // A blank reply must raise an error instead of replacing the owner's text with nothing.
  models.reply(' ');
  await expect(improveDraftGuardrails(request)).rejects.toThrow('The model returned nothing');
});
