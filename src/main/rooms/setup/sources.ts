/*
 * Keeps the record of which account feeds each source of a room. A binding is identified by
 * workspace, program and source key, and all writes go through one upsert that checks the program,
 * the account and its integration first. Bindings come about on demand, when a source is resolved,
 * or from a ready setup, whose results are mirrored here. Verification is stored with the binding,
 * but whether the account is connected is asked anew each time readiness is needed. The snapshot
 * condenses the current choice to a string that callers can compare.
 */
import { and, eq } from 'drizzle-orm';
import { getIntegrationId } from '#main/connections/index.ts';
import { getDb, programSourceBindings as sources, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  DEFAULT_EMAIL_SOURCE_KEY,
  type ProgramDefinition,
  type ProgramRoomSetupReadiness,
  type ProgramSourceBinding,
} from '#shared/rooms/index.ts';
import { localProgramDefinition, localStoredProgram, programNotFound } from '../definitions/programs.ts';
import { findAccount, integrationIdOf, isUsable, listAccounts } from './accounts.ts';
import { getActivatedProgramRoomSetup, listSetupBindings } from './drafts.ts';

const QUICKBOOKS_COMPANY_KEY = 'quickbooks-company';

/** The snapshot of a source that nothing is bound to. */
export const NO_SOURCE = 'none';

const viewOf = ({ configJson, ...row }: typeof sources.$inferSelect): ProgramSourceBinding => ({
  ...row,
  config: configJson,
});

/**
 * Covers all sources of one room; a lookup of a single source has to add the key itself.
 */
const ofProgram = (workspaceId: string, programId: string) =>
  and(eq(sources.workspaceId, workspaceId), eq(sources.programId, programId));

export function getProgramSourceBinding(
  workspaceId: string,
  programId: string,
  sourceKey: string,
): ProgramSourceBinding | null {
  const row = getDb()
    .select()
    .from(sources)
    .where(and(ofProgram(workspaceId, programId), eq(sources.sourceKey, sourceKey)))
    .get();
  return row ? viewOf(row) : null;
}

export const listProgramSourceBindings = (workspaceId: string, programId: string): ProgramSourceBinding[] =>
  getDb().select().from(sources).where(ofProgram(workspaceId, programId)).all().map(viewOf);

/** Verified, and connected now. */
export function isProgramSourceReady(workspaceId: string, programId: string, sourceKey: string): boolean {
  const binding = getProgramSourceBinding(workspaceId, programId, sourceKey);
  // The verification time stays in the row when an account is revoked or disconnected, so it is
  // not enough alone.
  return Boolean(binding?.verifiedAt && isUsable(findAccount(binding.connectionId)));
}

/** The config is replaced, not merged. */
export function upsertProgramSourceBinding({
  workspaceId,
  programId,
  sourceKey,
  connectionId,
  integrationId,
  verifiedAt = null,
  config = {},
}: Pick<ProgramSourceBinding, 'workspaceId' | 'programId' | 'sourceKey' | 'connectionId' | 'integrationId'> &
  Partial<Pick<ProgramSourceBinding, 'verifiedAt' | 'config'>>): ProgramSourceBinding {
  if (!localProgramDefinition(workspaceId, programId))
    throw new ServiceError('NOT_FOUND', 'Program not found');
  const account = findAccount(connectionId);
  // Checked before the integration, so an account that is gone or disconnected gives this error
  // whatever service it belongs to.
  if (!isUsable(account)) throw new ServiceError('PRECONDITION_FAILED', 'Select a connected source.');
  // Keeps an account of one service from being stored as the source of another, which a caller
  // could otherwise do by passing a mismatched pair.
  if (integrationIdOf(account) !== integrationId) {
    throw new ServiceError('BAD_REQUEST', 'The selected connection does not match this source.');
  }
  // Shared by insert and update. On a conflict the row keeps its id and creation time, while a
  // call without a verification time clears an earlier one.
  const set = { connectionId, integrationId, verifiedAt, configJson: config, updatedAt: timestamp() };
  return viewOf(
    getDb()
      .insert(sources)
      .values({ ...set, id: generateId(), workspaceId, programId, sourceKey, createdAt: set.updatedAt })
      .onConflictDoUpdate({ target: [sources.workspaceId, sources.programId, sources.sourceKey], set })
      .returning()
      .get(),
  );
}

/** Without a binding, binds unverified the account that the room was created with, or the only one that fits. */
export function resolveProgramSourceBinding(
  workspaceId: string,
  programId: string,
  sourceKey: string,
): ProgramSourceBinding | null {
  const bound = getProgramSourceBinding(workspaceId, programId, sourceKey);
  // An existing binding stands even if its account is no longer usable, so resolving never
  // switches a room to another account.
  if (bound) return bound;
  const program = localProgramDefinition(workspaceId, programId);
  if (!program) throw programNotFound();
  // Undefined for a room without a source adapter. All usable accounts are then candidates, but
  // only the one named at creation can be taken.
  const expected = program.workContract?.sourceAdapter?.integrationId;
  const chosenAtCreation = localStoredProgram(workspaceId, programId)?.firstRun?.connectionId;
  const candidates = listAccounts().filter(
    (account) => isUsable(account) && (!expected || integrationIdOf(account) === expected),
  );
  // The account from creation has to be a candidate itself. With a and b usable and b named, b is
  // taken; with neither named, nothing is; with a alone, a is taken even if the named account
  // belongs to another service.
  const account =
    candidates.find(({ id }) => id === chosenAtCreation) ??
    (expected && candidates.length === 1 ? candidates[0] : undefined);
  const integrationId = getIntegrationId(account?.config);
  // Null means that there is no clear choice yet. No row is written, so a later call tries again.
  if (!account || !integrationId) return null;
  return upsertProgramSourceBinding({
    workspaceId,
    programId,
    sourceKey,
    connectionId: account.id,
    integrationId,
  });
}

/** Under which key an integration of the room's setup is its source. */
export function setupSourceKey(workspaceId: string, programId: string, integrationId: string): string {
  if (integrationId === 'google-workspace') return DEFAULT_EMAIL_SOURCE_KEY;
  // Once a binding exists under the company key, later writes go to that row; under the plain id
  // they would create a second one for the same integration.
  const hasCompanyKey =
    integrationId === 'quickbooks' && getProgramSourceBinding(workspaceId, programId, QUICKBOOKS_COMPANY_KEY);
  return hasCompanyKey ? QUICKBOOKS_COMPANY_KEY : integrationId;
}

/** Answers how many bindings it wrote. What is no longer ready keeps its binding. */
export function mirrorReadySetupBindings(
  workspaceId: string,
  programId: string,
  { items, setupId, setupRevision }: ProgramRoomSetupReadiness,
): number {
  let written = 0;
  for (const {
    status,
    integrationId,
    selectedConnectionId: connectionId,
    checkedAt,
    identityLabel,
  } of items) {
    // Items without an account, such as built-in capabilities or public web sources, can be ready
    // too but have nothing to bind.
    if (status !== 'ready' || !integrationId || !connectionId) continue;
    const sourceKey = setupSourceKey(workspaceId, programId, integrationId);
    const current = getProgramSourceBinding(workspaceId, programId, sourceKey);
    const isSameAccount = current?.connectionId === connectionId;
    // Skipping an unchanged check makes repeated calls harmless: updatedAt stays as it is, and so
    // does a snapshot built from it.
    if (isSameAccount && current.verifiedAt === checkedAt) continue;
    upsertProgramSourceBinding({
      workspaceId,
      programId,
      sourceKey,
      connectionId,
      integrationId,
      verifiedAt: checkedAt,
      // What another account was allowed to do says nothing about this one.
      config: { ...(isSameAccount && current.config), identityLabel, setupId, setupRevision },
    });
    written++;
  }
  return written;
}

/** Changes with every write to the bindings behind a room's source; only equality means anything. */
export function sourceNeedSnapshot(
  workspaceId: string,
  { id: programId, workContract }: Pick<ProgramDefinition, 'id' | 'workContract'>,
): string {
  // A room with a work contract has one source, which is read from this table; others are judged
  // by the bindings of their activated setup. Neither path creates a binding.
  if (workContract) {
    const binding = getProgramSourceBinding(workspaceId, programId, workContract.sourceKey);
    // The time is part of the string because a new write to the same account would otherwise go
    // unnoticed.
    return binding ? `${binding.connectionId}@${binding.updatedAt}` : NO_SOURCE;
  }
  const setup = getActivatedProgramRoomSetup(workspaceId, programId);
  const entries = (setup ? listSetupBindings(workspaceId, setup.id, setup.currentRevision) : []).map(
    ({ integrationId, connectionId, updatedAt }) => `${integrationId}=${connectionId}@${updatedAt}`,
  );
  // Sorting makes the string independent of the order in which the rows are read. Without a setup
  // or bindings the join gives an empty string, which becomes NO_SOURCE.
  return entries.toSorted().join('|') || NO_SOURCE;
}
