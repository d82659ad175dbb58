/*
 * Runs the syncs of connected folders, at most one at a time for each vault, and tells others how
 * they go. A sync takes the vault's row from syncing to idle or error, sends its steps to a shared
 * emitter and, when notes changed, starts a graph refresh. The two import functions pick and
 * connect a folder first; the background one reports its end on the event bus. The map of running
 * syncs is what lets callers join a sync and lets shutdown stop it.
 */
import { EventEmitter, on } from 'node:events';
import { eq } from 'drizzle-orm';
import { getDb, knowledgeVaults, timestamp } from '#main/db/index.ts';
import { type DomainEvent, eventBus, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { refreshGraphIncremental } from '../refresh/graphRefresh.ts';
import { syncFiles, type VaultSyncResult } from './syncFiles.ts';
import { connectVault, getVault, pickVaultRoot, setVaultState, vaultName } from './vaults.ts';

const log = createLogger('vaults');

/**
 * Limits the error texts in the event, not the count: eight unreadable files give an errorCount of
 * 8 and five texts.
 */
const MAX_ERRORS_TOLD = 5;
/**
 * Serves both as the error stored after a crash and as the reason given when shutdown aborts a
 * sync.
 */
const INTERRUPTED = 'Tavrin was closed while it read this folder. Sync it again to bring in the rest.';
const FAILED = 'The notes could not be saved. Check that the disk has room, then sync the folder again.';

/**
 * Steps of all vaults travel over one emitter, so a listener has to tell them apart by vaultId.
 */
export interface VaultSyncProgress {
  vaultId: string;
  background: boolean;
  total: number;
  processed: number;
  currentFile?: string;
}

type ImportFinished = DomainEvent<'knowledge.vault_import_finished'>;

/**
 * Lives in memory and is empty after a restart, which is how a status left by a crash can be told
 * from a sync under way.
 */
const running = new Map<string, { result: Promise<VaultSyncResult>; controller: AbortController }>();
/**
 * Each follower adds a listener, and 0 lifts Node's warning about more than ten of them.
 */
const progress = new EventEmitter().setMaxListeners(0);

/** Reads a connected folder again. Whoever asks while it is being read gets the result of that sync. */
export function syncVault(vaultId: string, { background = false } = {}): Promise<VaultSyncResult> {
  const under = running.get(vaultId);
  // The background flag of a caller who joins is not used: the steps keep the flag of the call
  // that started the sync.
  if (under) return under.result;
  const controller = new AbortController();
  // The entry is removed in a later microtask, so even a sync that fails at once is removed after
  // it was set below. Callers get this promise, so a new sync can start as soon as they see the
  // result.
  const result = runSync(vaultId, background, controller.signal).finally(() => running.delete(vaultId));
  running.set(vaultId, { result, controller });
  return result;
}

async function runSync(vaultId: string, background: boolean, signal: AbortSignal): Promise<VaultSyncResult> {
  const vault = getVault(vaultId);
  // Stands before the try because there is no row that could hold an error.
  if (!vault) throw new ServiceError('NOT_FOUND', 'This folder is no longer connected.');
  setVaultState(vaultId, { syncStatus: 'syncing', syncError: null });
  try {
    const result = await syncFiles(vault, signal, (step) => {
      progress.emit('event', { vaultId, background, ...step } satisfies VaultSyncProgress);
    });
    // The scan time is written on success alone, so after a failure the row still tells when the
    // folder was last read in full.
    setVaultState(vaultId, { syncStatus: 'idle', lastScannedAt: timestamp() });
    enrichAfterVaultSync(vault.workspaceId, result);
    return result;
  } catch (cause) {
    // A ServiceError has a message meant for the owner and is kept, such as the reason of an
    // abort. Anything else is told as FAILED, with the original as its cause.
    const error =
      cause instanceof ServiceError ? cause : new ServiceError('INTERNAL_SERVER_ERROR', FAILED, { cause });
    // If the vault was disconnected meanwhile, this matches no row and does nothing.
    setVaultState(vaultId, { syncStatus: 'error', syncError: error.message });
    throw error;
  }
}

/** So that agents cite the new notes, and no longer those that are gone. Nobody waits for it. */
function enrichAfterVaultSync(
  workspaceId: string,
  { vaultId, imported, updated, missing }: VaultSyncResult,
): void {
  // A sync that merely skipped files changed no note, so the graph has nothing to learn.
  if (imported + updated + missing === 0) return;
  refreshGraphIncremental(workspaceId).then(
    (outcome) => {
      if (outcome.reason === 'flag_off') return;
      log.info({ vaultId, ...outcome }, 'Folder import: background graph refresh settled');
    },
    (err: unknown) => log.warn({ err, vaultId }, 'Folder import: background graph refresh threw (non-fatal)'),
  );
}

/** Never fails: its end travels as an event. */
async function startBackgroundVaultImport(
  workspaceId: string,
  vaultId: string,
  folderName: string,
): Promise<void> {
  const finished = { type: 'knowledge.vault_import_finished', workspaceId, vaultId, folderName } as const;
  try {
    // Files that could not be read do not make the import fail. It ends as done and carries their
    // errors.
    const { imported, updated, skipped, errors, docIds } = await syncVault(vaultId, { background: true });
    const counts = { imported, updated, skipped, connected: docIds.length, errorCount: errors.length };
    log.info({ vaultId, ...counts }, 'Background folder import complete');
    eventBus.emit({
      ...finished,
      ...counts,
      outcome: 'done',
      errors: errors.slice(0, MAX_ERRORS_TOLD),
      message: null,
    });
  } catch (err) {
    log.warn({ err, vaultId }, 'Background folder import failed');
    const counts = { imported: 0, updated: 0, skipped: 0, connected: 0, errorCount: 0 };
    const message = err instanceof ServiceError ? err.message : FAILED;
    eventBus.emit({ ...finished, ...counts, outcome: 'failed', errors: [], message });
  }
}

/** Lets the owner pick a folder, and answers while it is being read. */
export async function startFolderImport(workspaceId: string) {
  const rootPath = await pickVaultRoot();
  if (!rootPath) return { canceled: true } as const;
  const { vaultId } = connectVault(workspaceId, rootPath);
  const folderName = vaultName(rootPath);
  // Not awaited, which is fine because a failed sync is caught inside and sent as an event.
  void startBackgroundVaultImport(workspaceId, vaultId, folderName);
  return { canceled: false, vaultId, folderName } as const;
}

/** Lets the owner pick a folder, and answers once it has been read. */
export async function importFolder(workspaceId: string) {
  const rootPath = await pickVaultRoot();
  if (!rootPath) return { canceled: true } as const;
  // Here a failed sync rejects to the caller, and no finished event is sent.
  const { vaultId, docIds, errors } = await syncVault(connectVault(workspaceId, rootPath).vaultId);
  return { canceled: false, vaultId, docIds, errors } as const;
}

/** Frees the folders that a crash left "syncing", and returns what ends the syncs under way. */
export function startVaultUpkeep(): () => void {
  const cutOff = getDb()
    .select()
    .from(knowledgeVaults)
    .where(eq(knowledgeVaults.syncStatus, 'syncing'))
    .all();
  for (const { id } of cutOff) {
    // A vault that this process is reading right now is syncing with good reason and keeps its
    // status.
    if (!running.has(id)) setVaultState(id, { syncStatus: 'error', syncError: INTERRUPTED });
  }
  return () => {
    // Not waited for: a disk that hangs must not keep Tavrin from closing.
    for (const { controller } of running.values())
      controller.abort(new ServiceError('PRECONDITION_FAILED', INTERRUPTED));
  };
}

export const followVaultSyncProgress = (signal?: AbortSignal) => follow<VaultSyncProgress>(progress, signal);

/**
 * Subscribes when first pulled, not when called. The finally also runs when the consumer leaves
 * its loop early, so no listener stays on the bus.
 */
export async function* followVaultImports(signal?: AbortSignal): AsyncGenerator<ImportFinished> {
  const finished = new EventEmitter();
  const pass = (event: ImportFinished) => void finished.emit('event', event);
  eventBus.on('knowledge.vault_import_finished', pass);
  try {
    yield* follow<ImportFinished>(finished, signal);
  } finally {
    eventBus.off('knowledge.vault_import_finished', pass);
  }
}

async function* follow<Event>(source: EventEmitter, signal: AbortSignal | undefined): AsyncGenerator<Event> {
  try {
    // Node queues the events that arrive between two pulls, so a slow consumer misses none. Each
    // comes as an array of arguments, of which the first is the event.
    for await (const [event] of on(source, 'event', { signal })) yield event as Event;
  } catch (error) {
    // An abort is the normal way to stop following and ends the stream quietly. Other errors go on
    // to the consumer.
    if (!signal?.aborted) throw error;
  }
}
