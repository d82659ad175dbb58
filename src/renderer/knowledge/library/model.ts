/** How a knowledge document reads on every screen, and which of them a place or a filter holds. */
import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';
import { isGuideline, KNOWLEDGE_FOLDERS } from '#shared/knowledge/knowledgeDocs.ts';

/**
 * Row types are inferred from the router, so a changed server answer shows up as a type error
 * here.
 */
type Outputs = inferRouterOutputs<AppRouter>;
export type ListedDoc = Outputs['knowledgeDocs']['list'][number];
export type Vault = Outputs['knowledgeDocs']['listFolders']['vaults'][number];
export type ListedSkill = Outputs['skills']['list'][number];
export type LibraryItem = { kind: 'doc'; doc: ListedDoc } | { kind: 'skill'; skill: ListedSkill };
/**
 * Program id to name. An id that is missing is worded as a removed room.
 */
export type ProgramNames = ReadonlyMap<string, string>;

const PROGRAM_KNOWLEDGE_FOLDER = KNOWLEDGE_FOLDERS.program;
/**
 * Starts both stored scope keys and selection keys. `inSelection` compares one with the other, so
 * they must keep the same prefix.
 */
const PROGRAM_PREFIX = 'program:';

/**
 * Folders that the menus do not let the owner rename or delete.
 */
export const isSystemFolder = (folder: string): boolean =>
  folder === KNOWLEDGE_FOLDERS.general || folder === PROGRAM_KNOWLEDGE_FOLDER || isGuideline({ folder });

export const folderLabel = (folder: string): string =>
  folder === PROGRAM_KNOWLEDGE_FOLDER ? 'Saved from rooms' : folder;

export const READS_LABEL = { always: 'Always', relevant: 'When relevant', paused: 'Paused' };
/**
 * The way back from a shown mode to a stored `activationMode`. `readsMode` must turn each value
 * into the same mode again when the item is active.
 */
export const READS_MODE_VALUE = { always: 'always', relevant: 'when_relevant', paused: 'never' } as const;
type ReadsMode = keyof typeof READS_LABEL;

/**
 * Being inactive wins over any mode. A mode other than `never` and `always` reads as `relevant`.
 */
export function readsMode(item: { active: boolean; activationMode: string }): ReadsMode {
  if (!item.active || item.activationMode === 'never') return 'paused';
  return item.activationMode === 'always' ? 'always' : 'relevant';
}

/**
 * Guideline documents count as instructions whatever their `usage` says.
 */
export const treatsAs = (doc: ListedDoc) =>
  isGuideline(doc) || doc.applicability?.usage === 'instruction' ? 'instructions' : 'background';

/**
 * The order decides: a document with both a web address and a vault counts as `web`.
 */
function sourceKind(doc: ListedDoc) {
  if (doc.sourceUrl) return 'web';
  if (doc.sourceVaultId) return 'synced';
  return doc.applicability?.originProgramId ? 'room' : 'written';
}

/**
 * Who reads the document: all rooms, none, or one program. `scopeKey` decides when there is one;
 * `program:q` gives the program id `q`.
 */
export function docScope(doc: ListedDoc) {
  const key = doc.applicability?.scopeKey;
  // What is always read is read in every room, unless it was given to one.
  if (!key) return { kind: readsMode(doc) === 'always' ? 'all' : 'none' } as const;
  if (key === '*') return { kind: 'all' } as const;
  return { kind: 'program', programId: key.replace(PROGRAM_PREFIX, '') } as const;
}

export function scopeLabel(doc: ListedDoc, programNames: ProgramNames): string {
  const scope = docScope(doc);
  if (scope.kind === 'program') return programNames.get(scope.programId) ?? 'A removed room';
  if (scope.kind === 'none') return 'No room';
  // Both wordings belong to the kind `all`: a `*` key reads as all rooms, while a document without
  // a key gets here only by being always read.
  return doc.applicability?.scopeKey ? 'All rooms' : 'Every agent';
}

export const SCHEDULE_LABEL = { manual: 'syncs when you ask', daily: 'syncs daily', weekly: 'syncs weekly' };

const hostOf = (url: string): string => URL.parse(url)?.host.replace(/^www\./, '') ?? url;

export function subtitle(doc: ListedDoc, programNames: ProgramNames): string | null {
  const schedules: Partial<Record<string, string>> = SCHEDULE_LABEL;
  const origin = programNames.get(doc.applicability?.originProgramId ?? '');
  // All four texts are built before one is picked, so each must cope with fields its document
  // lacks, hence the fallbacks. An unknown or missing schedule reads as manual.
  return {
    web: `${hostOf(doc.sourceUrl ?? '')} · ${schedules[doc.syncSchedule ?? ''] ?? SCHEDULE_LABEL.manual}`,
    synced: doc.sourcePath,
    room: `Saved from ${origin ?? 'a removed room'}`,
    written: null,
  }[sourceKind(doc)];
}

/**
 * True only for a synced document that changed after its last sync; equal times count as unedited.
 */
export const editedSinceSync = ({ sourceVaultId, lastSyncedAt, updatedAt }: ListedDoc): boolean =>
  Boolean(sourceVaultId && lastSyncedAt && updatedAt > lastSyncedAt);

export function usedLabel(count: number): string {
  if (count <= 0) return 'Not yet';
  return count === 1 ? 'Once' : `${count} times`;
}

/**
 * A place in the library. `parseSelectionKey` and `selectionKey` turn it from and into the text
 * kept in the address.
 */
export type LibrarySelection =
  | { kind: 'all' }
  | { kind: 'manual'; folder: string }
  | { kind: 'vault'; vaultId: string; subfolder?: string }
  | { kind: 'program'; programId: string };

export function parseSelectionKey(key: string): LibrarySelection {
  if (key === '' || key === 'all') return { kind: 'all' };
  // Without a known prefix the whole key is taken as a folder name, so `a:b` means the manual
  // folder `a:b`.
  const [, kind, rest = key] = /^(manual|program|vault):(.*)$/s.exec(key) ?? [];
  if (kind === 'program') return { kind, programId: rest };
  if (kind !== 'vault') return { kind: 'manual', folder: rest };
  // The first colon ends the vault id and the rest is joined again: `vault:v:a:b` gives the vault
  // `v` and the subfolder `a:b`. A vault id must therefore hold no colon.
  const [vaultId = '', ...subfolder] = rest.split(':');
  return subfolder.length > 0 ? { kind, vaultId, subfolder: subfolder.join(':') } : { kind, vaultId };
}

/**
 * Always writes the prefix for a folder, so even a folder called `all` comes back as a folder.
 */
export function selectionKey(selection: LibrarySelection): string {
  if (selection.kind === 'all') return 'all';
  if (selection.kind === 'manual') return `manual:${selection.folder}`;
  if (selection.kind === 'program') return PROGRAM_PREFIX + selection.programId;
  return `vault:${selection.vaultId}${selection.subfolder ? `:${selection.subfolder}` : ''}`;
}

export function inSelection(doc: ListedDoc, selection: LibrarySelection): boolean {
  if (selection.kind === 'all') return true;
  // Synced documents are left out even if their folder has the same name; they belong to their
  // vault.
  if (selection.kind === 'manual') return !doc.sourceVaultId && doc.folder === selection.folder;
  if (selection.kind === 'vault') {
    const { vaultId, subfolder } = selection;
    // The subfolder must match in full: `a` does not hold documents of `a:b`.
    return doc.sourceVaultId === vaultId && (!subfolder || doc.folder === subfolder);
  }
  if (selection.programId === '*') return inScope(doc, 'all');
  // A room holds what was saved from it and what is scoped to it, which may be different
  // documents.
  return doc.applicability?.originProgramId === selection.programId || inScope(doc, selectionKey(selection));
}

/** The filter is `any`, `all`, `none`, or the scope key of one program. */
export function inScope(doc: ListedDoc, filter: string): boolean {
  // `all` also matches a document without a key that is always read, as `docScope` counts it so.
  return filter === 'any' || filter === docScope(doc).kind || filter === doc.applicability?.scopeKey;
}

/**
 * Base sensitivity ignores case and accents, so `é` and `E` compare as equal.
 */
const titles = new Intl.Collator(undefined, { sensitivity: 'base' });

/**
 * Returns a new array and leaves the given one alone. Any sort but `az` puts the latest change
 * first: an older `a` gives 1 and moves behind `b`. Equal rows keep their order.
 */
export const sortKnowledge = (docs: readonly ListedDoc[], sort: string): ListedDoc[] =>
  docs.toSorted((a, b) =>
    sort === 'az'
      ? titles.compare(a.title, b.title)
      : Number(a.updatedAt < b.updatedAt) - Number(a.updatedAt > b.updatedAt),
  );

/** What a document and a skill have in common on screen. */
export function factsOf(item: LibraryItem) {
  // The two rows name things differently, so `in` checks pick the field that is there: `title` or
  // `name`, `updatedAt` or `lastModified`.
  const row = item.kind === 'doc' ? item.doc : item.skill;
  return {
    id: row.id,
    name: 'title' in row ? row.title : row.name,
    time: 'updatedAt' in row ? row.updatedAt : row.lastModified,
    reads: readsMode(row),
    usageCount: row.usageCount,
  };
}
