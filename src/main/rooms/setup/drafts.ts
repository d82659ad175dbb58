/*
 * Stores a room setup as a head row plus numbered revisions, and moves it from draft to activated.
 * An append names the revision it was made on, inserts the next number and moves the head's
 * currentRevision to it; activation changes the status under the same condition. A revision's
 * proposal and plan are parsed both before they are stored and after they are read. Accounts are
 * bound to a revision number, so a new revision has none until they are copied over.
 */
import { and, eq, type SQL } from 'drizzle-orm';
import {
  getDb,
  programRoomSetupBindings as bindings,
  programRoomSetupRevisions as revisions,
  programRoomSetups as setups,
  timestamp,
  type QueryBuilder,
} from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  programRoomActivationResultSchema,
  programRoomOperationalPlanSchema,
  programRoomProposalSchema,
  programRoomSetupStatusSchema,
  type ProgramRoomActivationResult,
  type ProgramRoomOperationalPlan,
  type ProgramRoomProposal,
  type ProgramRoomSetup,
} from '#shared/rooms/index.ts';

/** Every change names the revision that it was made on. */
export interface SetupRevisionRef {
  workspaceId: string;
  setupId: string;
  expectedRevision: number;
}

interface RevisionContent {
  proposal: ProgramRoomProposal;
  operationalPlan: ProgramRoomOperationalPlan;
  capabilityNotes: object;
}

const changedElsewhere = () =>
  new ServiceError('CONFLICT', 'This room setup changed in another window. Reload the latest proposal.');

/**
 * The workspace is part of the condition, so a setup id used from another workspace finds nothing.
 */
const isSetup = (workspaceId: string, setupId: string) =>
  and(eq(setups.id, setupId), eq(setups.workspaceId, workspaceId));

/**
 * As the condition of an update, this makes the check and the write one statement: once the status
 * or the revision has moved on, no row matches and the caller sees zero changes.
 */
const isDraftAt = ({ workspaceId, setupId, expectedRevision }: SetupRevisionRef) =>
  and(
    isSetup(workspaceId, setupId),
    eq(setups.status, 'draft'),
    eq(setups.currentRevision, expectedRevision),
  );

function readSetup(condition: SQL | undefined): ProgramRoomSetup | null {
  const row = getDb().select().from(setups).where(condition).get();
  if (!row) return null;
  const revision = getDb()
    .select()
    .from(revisions)
    .where(and(eq(revisions.setupId, row.id), eq(revisions.revision, row.currentRevision)))
    .get();
  // A head row without its current revision is an error and not null, since null tells callers
  // that there is no such setup.
  if (!revision) {
    throw new ServiceError('PRECONDITION_FAILED', 'This room setup is incomplete. Start a new setup draft.');
  }
  // The accepted copies are taken out by name so that the spread below does not carry them into
  // the result.
  const { activationResultJson, acceptedProposalJson: _proposal, acceptedPlanJson: _plan, ...setup } = row;
  return {
    ...setup,
    status: programRoomSetupStatusSchema.parse(row.status),
    activationResult: activationResultJson && programRoomActivationResultSchema.parse(activationResultJson),
    proposal: programRoomProposalSchema.parse(revision.proposalJson),
    operationalPlan: programRoomOperationalPlanSchema.parse(revision.operationalPlanJson),
    capabilityNotes: revision.capabilityNotesJson,
  };
}

export const getProgramRoomSetup = (workspaceId: string, setupId: string): ProgramRoomSetup | null =>
  readSetup(isSetup(workspaceId, setupId));

/** Null for a room that was made without a setup. */
export const getActivatedProgramRoomSetup = (
  workspaceId: string,
  programId: string,
): ProgramRoomSetup | null =>
  readSetup(
    and(
      eq(setups.workspaceId, workspaceId),
      eq(setups.activatedProgramId, programId),
      eq(setups.status, 'activated'),
    ),
  );

function requireProgramRoomSetup(workspaceId: string, setupId: string): ProgramRoomSetup {
  const setup = getProgramRoomSetup(workspaceId, setupId);
  if (!setup) throw new ServiceError('NOT_FOUND', 'Room setup not found. Start a new setup draft.');
  return setup;
}

/** The draft, if it can take a new revision. */
export function requireEditableSetup({
  workspaceId,
  setupId,
  expectedRevision,
}: SetupRevisionRef): ProgramRoomSetup {
  // Status is tested before the revision, so an activated setup reports that it is closed to edits
  // even when the revision is stale too.
  const setup = requireProgramRoomSetup(workspaceId, setupId);
  if (setup.status !== 'draft') throw new ServiceError('CONFLICT', 'This room setup is no longer editable.');
  if (setup.currentRevision !== expectedRevision) throw changedElsewhere();
  return setup;
}

/** Also of a revision that is no longer the current one. */
export function planOfRevision({
  workspaceId,
  setupId,
  expectedRevision,
}: SetupRevisionRef): ProgramRoomOperationalPlan {
  // With a setup at revision 3, a reference to 2 still gets the plan of 2, while one to 9 finds no
  // row and goes on to the errors below.
  const row = getDb()
    .select({ plan: revisions.operationalPlanJson })
    .from(revisions)
    .where(
      and(
        eq(revisions.workspaceId, workspaceId),
        eq(revisions.setupId, setupId),
        eq(revisions.revision, expectedRevision),
      ),
    )
    .get();
  if (row) return programRoomOperationalPlanSchema.parse(row.plan);
  // Throws when the setup itself does not exist, which leaves the conflict after it for a setup
  // that has no such revision.
  requireProgramRoomSetup(workspaceId, setupId);
  throw changedElsewhere();
}

/**
 * Parsing happens here, before the callers open their transactions, so a plan that the schema
 * refuses throws with nothing written. The goal column is filled from the parsed proposal, so the
 * two agree.
 */
function revisionColumns({ proposal, operationalPlan, capabilityNotes }: RevisionContent) {
  const proposalJson = programRoomProposalSchema.parse(proposal);
  return {
    id: generateId(),
    goalText: proposalJson.goalText,
    proposalJson,
    operationalPlanJson: programRoomOperationalPlanSchema.parse(operationalPlan),
    capabilityNotesJson: { ...capabilityNotes },
    createdAt: timestamp(),
  };
}

export function createProgramRoomSetup({
  workspaceId,
  originalIntent,
  ...content
}: RevisionContent & { workspaceId: string; originalIntent: string }): ProgramRoomSetup {
  const first = revisionColumns(content);
  const setupId = generateId();
  const { createdAt } = first;
  // Both rows go in together, since a setup without its revision cannot be read. The head row is
  // given no currentRevision, so the closing read relies on that column starting at 1.
  getDb().transaction((db) => {
    db.insert(setups)
      .values({ id: setupId, workspaceId, originalIntent, createdAt, updatedAt: createdAt })
      .run();
    db.insert(revisions)
      .values({ ...first, workspaceId, setupId, revision: 1 })
      .run();
  });
  return requireProgramRoomSetup(workspaceId, setupId);
}

/** The new revision starts without accounts. */
export function appendProgramRoomSetupRevision(input: SetupRevisionRef & RevisionContent): ProgramRoomSetup {
  const { workspaceId, setupId, expectedRevision } = input;
  const next = { ...revisionColumns(input), workspaceId, setupId, revision: expectedRevision + 1 };
  getDb().transaction((db) => {
    // Runs before the insert to tell the reasons for a refusal apart, because the update below can
    // only report that no row matched.
    requireEditableSetup(input);
    db.insert(revisions).values(next).run();
    const { changes } = db
      .update(setups)
      .set({ currentRevision: next.revision, updatedAt: next.createdAt })
      .where(isDraftAt(input))
      .run();
    // Throwing undoes the insert above, so no revision is left behind that the setup does not
    // point at.
    if (changes !== 1) throw changedElsewhere();
  });
  return requireProgramRoomSetup(workspaceId, setupId);
}

export const listSetupBindings = (workspaceId: string, setupId: string, revision: number) =>
  getDb()
    .select()
    .from(bindings)
    .where(
      and(
        eq(bindings.workspaceId, workspaceId),
        eq(bindings.setupId, setupId),
        eq(bindings.setupRevision, revision),
      ),
    )
    .all();

/** Appends a revision in which the accounts that the owner has chosen stay chosen. */
export function appendRevisionKeepingAccounts(input: SetupRevisionRef & RevisionContent): ProgramRoomSetup {
  return getDb().transaction((db) => {
    // The append leaves the old revision's bindings in place. They are read by the old number and
    // inserted again under the new one, with ids of their own. One transaction spans both steps,
    // so a failed copy does not leave a new revision without its accounts.
    const setup = appendProgramRoomSetupRevision(input);
    const now = timestamp();
    for (const binding of listSetupBindings(input.workspaceId, input.setupId, input.expectedRevision)) {
      db.insert(bindings)
        .values({
          ...binding,
          id: generateId(),
          setupRevision: setup.currentRevision,
          createdAt: now,
          updatedAt: now,
        })
        .run();
    }
    return setup;
  });
}

/** Stores the owner's edit of a draft's plan. */
export function saveRoomSetupPlan(
  input: SetupRevisionRef & Pick<RevisionContent, 'operationalPlan'>,
): ProgramRoomSetup {
  // Supplies the proposal and the notes, which a plan edit does not touch. The append checks the
  // revision again inside its own transaction.
  const { proposal, capabilityNotes } = requireEditableSetup(input);
  return appendRevisionKeepingAccounts({ ...input, proposal, capabilityNotes });
}

/** An earlier activation is answered with its result, so that a repeated click makes no second room. */
export function requireProgramRoomSetupActivation({
  workspaceId,
  setupId,
  expectedRevision,
}: SetupRevisionRef):
  | { kind: 'activated'; result: ProgramRoomActivationResult }
  | { kind: 'ready'; setup: ProgramRoomSetup } {
  // This reads and claims nothing. Of two calls that are both answered with ready, the first to
  // reach markProgramRoomSetupActivated wins and the other fails there.
  const setup = requireProgramRoomSetup(workspaceId, setupId);
  if (setup.status === 'activated') {
    if (setup.activationResult) return { kind: 'activated', result: setup.activationResult };
    throw new ServiceError('CONFLICT', 'This room setup was activated but its result is unavailable.');
  }
  if (setup.currentRevision !== expectedRevision) throw changedElsewhere();
  return { kind: 'ready', setup };
}

/** Inside the transaction that creates the program, which its failure rolls back. */
export function markProgramRoomSetupActivated(
  input: SetupRevisionRef & {
    acceptedProposal: object;
    acceptedPlan: ProgramRoomOperationalPlan;
    result: ProgramRoomActivationResult;
  },
  db: Pick<QueryBuilder, 'update'> = getDb(),
): void {
  const result = programRoomActivationResultSchema.parse(input.result);
  const now = timestamp();
  // The condition includes the draft status, so a second activation matches no row and throws even
  // when it names the right revision.
  const { changes } = db
    .update(setups)
    .set({
      status: 'activated',
      activatedProgramId: result.programId,
      activationResultJson: result,
      acceptedProposalJson: { ...input.acceptedProposal },
      acceptedPlanJson: programRoomOperationalPlanSchema.parse(input.acceptedPlan),
      updatedAt: now,
      activatedAt: now,
    })
    .where(isDraftAt(input))
    .run();
  if (changes !== 1) {
    throw new ServiceError('CONFLICT', 'This room setup changed before activation. Reload and try again.');
  }
}

/** Changes nothing unless the setup is activated for the program that the result names. */
export function updateProgramRoomSetupActivationResult(input: {
  workspaceId: string;
  setupId: string;
  result: ProgramRoomActivationResult;
}): void {
  // The program id in the result doubles as the filter: a result for another program leaves the
  // setup as it was, and the caller gets no error.
  const result = programRoomActivationResultSchema.parse(input.result);
  getDb()
    .update(setups)
    .set({ activationResultJson: result, updatedAt: timestamp() })
    .where(and(isSetup(input.workspaceId, input.setupId), eq(setups.activatedProgramId, result.programId)))
    .run();
}
