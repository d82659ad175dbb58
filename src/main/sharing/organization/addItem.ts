/** What colleagues shared: listed, looked at, and added as ordinary copies. Each is a stranger's file. */
import { getSignInStatus, signedInUser } from '#main/connections/index.ts';
import { getDb } from '#main/db/index.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { markOutsideText, preloadMarkdownConversion, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ADDED_MAP_KEY, importedArmOrigins, recordArmOrigins } from '#main/models/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { DOCUMENT_FORMAT, isPackageKind, type ItemKind, PACKAGE_FORMAT } from '#shared/organizationItems.ts';
import { describeHit } from '#shared/secretHit.ts';
import { serializeSharedDoc } from '../cleanDocument.ts';
import { describePackage } from '../describePackage.ts';
import type { PluginPackage } from '../format/items.ts';
import { isCompatible } from '../format/layout.ts';
import { PluginPackageError, readPackage } from '../format/readPackage.ts';
import { importPluginPackage } from '../install/importPluginPackage.ts';
import { SHARED_ITEM_MAX_BYTES } from '../limits.ts';
import { computePlaybookReadiness, packageReadiness, type PlaybookReadiness } from '../readiness.ts';
import { scanPackage, sorted } from '../secrets/scanPackage.ts';
import {
  importSharedDocument,
  readSharedDocument,
  type SharedDocument,
  SharedDocumentReadError,
  summarizeSharedDocument,
} from './sharedDocument.ts';
import {
  downloadBytes,
  fetchList,
  fetchRecord,
  type OrganizationList,
  readMap,
  writeEntry,
} from './sharedItems.ts';

const log = createLogger('organization');

const NEWER = 'This needs a newer Tavrin. Update, then add it.';
const MAX_NAME_CHARS = 1000;
/**
 * Also the base for an account service on this computer, where only `signedIn` is replaced.
 */
const SIGNED_OUT = { signedIn: false, enabled: false, org: null, docs: [], addedHere: [] };
/**
 * Has the same keys as the rows of an installed package, so entries for both can be read alike.
 */
const NO_ROWS = {
  agentIds: [],
  playbookIds: [],
  skillIds: [],
  docIds: [],
  connectionIds: [],
  customToolIds: [],
};

type SharedRecord = Awaited<ReturnType<typeof fetchRecord>>;

/** Exactly one of the four. */
interface Opened {
  /**
   * Plain text of a knowledge document, which may be empty.
   */
  content?: string;
  document?: SharedDocument;
  pkg?: PluginPackage;
  /**
   * Text for the owner. A preview shows it, while adding fails with it.
   */
  problem?: string;
}

/** The version that was added. A knowledge document's entry is that time alone. */
function addedVersion(entry: unknown): string | null {
  // Packages and shared documents store a record with `sharedAt`. No entry at all gives null.
  const sharedAt = isRecord(entry) ? entry.sharedAt : entry;
  return typeof sharedAt === 'string' ? sharedAt : null;
}

export async function organizationStatus(
  workspaceId: string,
  kinds?: readonly ItemKind[],
): Promise<Pick<OrganizationList, 'enabled' | 'org' | 'docs'> & { signedIn: boolean; addedHere: string[] }> {
  const { user, methods } = getSignInStatus();
  // The account service on this computer knows no organizations, and would be started only to say so.
  if (methods.thisComputer) return { ...SIGNED_OUT, signedIn: user !== null };
  // Null is answered as signed out.
  const list = await fetchList(kinds);
  if (!list) return SIGNED_OUT;
  const added = readMap(workspaceId, ADDED_MAP_KEY);
  // Compares versions and not just ids: an item that was shared again drops out until its new
  // version is added.
  const addedHere = list.docs.filter(({ id, sharedAt }) => addedVersion(added[id]) === sharedAt);
  return { ...list, signedIn: true, addedHere: addedHere.map(({ id }) => id) };
}

/**
 * Turns a download into something that can be shown or added. Faults of the content come back as a
 * `problem`, so that a preview can still show who shared the item and when.
 */
async function open({ kind, contentFormat, sharedBy }: SharedRecord, bytes: Buffer): Promise<Opened> {
  const unreadable = { problem: `This can't be opened. Ask ${sharedBy.name} to share it again.` };
  // A knowledge document is added without a look at it, so nothing else may pass for one.
  const [isDocument, isPackage] = [contentFormat === DOCUMENT_FORMAT, contentFormat === PACKAGE_FORMAT];
  // Kind and format must agree both ways: kind 'document' with the package format is refused, and
  // so is a kind that is neither of the two but carries one of their formats.
  if (isDocument !== (kind === 'document') || isPackage !== isPackageKind(kind)) return unreadable;
  try {
    if (isDocument) return { document: await readSharedDocument(bytes) };
    // The limit is on bytes and is checked before they become text. The other two formats are left
    // to their own readers.
    if (!isPackage) return bytes.length > SHARED_ITEM_MAX_BYTES ? unreadable : { content: bytes.toString() };
    const pkg = await readPackage(bytes);
    // Reading succeeds for a newer package that still parses, so the version is asked separately.
    if (!isCompatible(pkg.manifest)) return { problem: NEWER };
    const { blocking, connections } = await scanPackage(pkg);
    const [hit] = sorted([...blocking, ...connections.values()]).blocking;
    if (!hit) return { pkg };
    return { problem: `This holds a secret: ${describeHit(hit)}. Ask ${sharedBy.name} to remove it.` };
  } catch (err) {
    // Only the two reading errors say something about the item. Anything else goes up as a failure
    // of the program.
    if (!(err instanceof SharedDocumentReadError || err instanceof PluginPackageError)) throw err;
    log.warn({ err, kind }, 'A shared item could not be read');
    // The two error classes tell a newer version differently, one by `reason` and the other by
    // `code`.
    const isNewer = 'reason' in err ? err.reason === 'newer_version' : err.code === 'NEWER_VERSION';
    return isNewer ? { problem: NEWER } : unreadable;
  }
}

/**
 * Shared by looking and adding, so both apply the same checks. The record must come first, as it
 * holds the address of the download.
 */
async function fetchItem(sharedId: string, isPreview: boolean) {
  const doc = await fetchRecord(sharedId, isPreview);
  const bytes = await downloadBytes(doc.downloadUrl);
  return { doc, size: bytes.length, ...(await open(doc, bytes)) };
}

/**
 * Readiness is judged from the prerequisites that the manifest states, since no rows exist yet.
 * For anything but a package it is an empty list.
 */
export async function previewAdd(workspaceId: string, sharedId: string) {
  const { doc, size, pkg, document, problem = null } = await fetchItem(sharedId, true);
  const { id, kind, title, sharedBy, sharedAt } = doc;
  return {
    id,
    kind,
    title,
    sharedBy,
    sharedAt,
    addedBefore: addedVersion(readMap(workspaceId, ADDED_MAP_KEY)[id]),
    description: pkg ? describePackage(pkg) : null,
    readiness: pkg ? packageReadiness(workspaceId, pkg.manifest.prerequisites).items : [],
    document: document ? summarizeSharedDocument(document, size) : null,
    problem,
  };
}

/**
 * What was created depends on the kind: `docId` for a knowledge document, `artifactId` for a
 * shared document, and `rows` for that and for packages.
 */
interface Added {
  kind: string;
  docId?: string;
  artifactId?: string;
  rows: Record<string, string[]> | null;
  readiness: PlaybookReadiness[];
}

/** `expectedSharedAt` is the version that the owner looked at. */
export async function addItem(
  workspaceId: string,
  sharedId: string,
  expectedSharedAt?: string,
): Promise<Added> {
  // Taken before the first wait, so that `addPackage` can tell whether someone else signed in
  // during the download.
  const userId = signedInUser()?.id;
  // Fetched again and not taken from the preview, which is why the version is compared next.
  const { doc, content = '', document, pkg, problem } = await fetchItem(sharedId, false);
  const { kind, sharedAt } = doc;
  // Comes before the problem is raised, so an owner who looked at an older version learns that it
  // changed. A caller that passes no version skips this check.
  if (expectedSharedAt !== undefined && expectedSharedAt !== sharedAt) {
    throw new ServiceError(
      'CONFLICT',
      `${doc.sharedBy.name} shared this again since you looked. Check what changed, then add it.`,
    );
  }
  if (problem) throw new ServiceError('BAD_REQUEST', problem);
  // Must be done before the transactions below, which are synchronous and cannot wait.
  await preloadMarkdownConversion();
  if (pkg) return addPackage(workspaceId, doc, pkg, userId);
  // Neither a package nor a shared document, so it is plain text. Deciding by `document` and not
  // by `content` lets an empty text be added too.
  if (!document) return addKnowledge(workspaceId, doc, content);

  // Imported before the entry is written, because the entry records the id of the new artifact.
  const { artifactId } = await importSharedDocument(workspaceId, document);
  const rows = { ...NO_ROWS, artifactIds: [artifactId] };
  writeEntry(workspaceId, ADDED_MAP_KEY, doc.id, { sharedAt, kind, rows });
  log.info({ sharedId, artifactId }, 'Added a shared document to the project');
  return { kind, artifactId, rows, readiness: [] };
}

/**
 * The text goes through the same cleaning as a document on its way out, and the cleaned title,
 * folder and content are what is stored.
 */
function addKnowledge(workspaceId: string, record: SharedRecord, text: string): Added {
  const { title, folder, content } = serializeSharedDoc({
    ...record,
    folder: record.folder ?? '',
    content: text,
  }).doc;
  // Cut after cleaning, so the limit of 1000 characters holds for what is really stored.
  const place = {
    workspaceId,
    title: title.slice(0, MAX_NAME_CHARS),
    folder: folder.slice(0, MAX_NAME_CHARS),
  };
  // The document, its mark as outside text and the entry that it was added stand or fall together.
  const docId = getDb().transaction(() => {
    // Stored as the bare time, the other form that `addedVersion` understands.
    writeEntry(workspaceId, ADDED_MAP_KEY, record.id, record.sharedAt);
    // To be read on every task is the owner's to give.
    const { id } = addKnowledgeDoc({ ...place, content, activationMode: 'when_relevant' });
    markOutsideText(workspaceId, { type: 'context_file', id });
    return id;
  });
  log.info({ sharedId: record.id, docId }, 'Added a shared doc to the project');
  return { kind: record.kind, docId, rows: null, readiness: [] };
}

/**
 * Asks the organization once more before installing, since the origins recorded for the new agents
 * name both it and the user.
 */
async function addPackage(
  workspaceId: string,
  record: SharedRecord,
  pkg: PluginPackage,
  userId: string | undefined,
): Promise<Added> {
  const { kind, sharedAt } = record;
  const list = await fetchList([kind]);
  const org = list?.enabled ? list.org : null;
  const isListed = list?.docs.some((listed) => listed.id === record.id && listed.kind === kind);
  // The user must be the one who began, and the item must still be listed under the same kind.
  // Nothing waits between this check and the transaction, so the sign-in cannot change in between.
  if (!userId || signedInUser()?.id !== userId || !org || !isListed)
    throw new ServiceError('FORBIDDEN', 'Your organization changed. Open the shared item again.');

  // Wraps the install's own transaction, so a failure to record the origins or the entry takes the
  // installed rows back as well.
  const { rows, imported, importedPlaybooks } = getDb().transaction(() => {
    // With 'rename' a second add makes further copies and leaves existing rows alone. Custom tools
    // stay disabled, as no consent is passed on.
    const installed = importPluginPackage(workspaceId, pkg, { onNameTaken: 'rename', triggers: 'off' });
    const { agentKeys } = installed;
    // Needs `agentKeys`, which links the slug of each agent in the package to its new id.
    recordArmOrigins(workspaceId, importedArmOrigins(org.id, userId, record, agentKeys));
    writeEntry(workspaceId, ADDED_MAP_KEY, record.id, { sharedAt, kind, rows: installed.rows, agentKeys });
    return installed;
  });
  log.info({ sharedId: record.id, imported }, 'Added a shared package to the project');
  // Reads the playbooks as installed, so it must follow the transaction.
  const readiness = importedPlaybooks.map(({ id, name }) => computePlaybookReadiness(workspaceId, id, name));
  return { kind, rows, readiness };
}
