/** Sharing one item with the organization. The preview and the share pack it in the same way. */
import { z } from 'zod';
import { orgFetch, signedInUser } from '#main/connections/index.ts';
import { getDb } from '#main/db/index.ts';
import { getArtifact } from '#main/documents/index.ts';
import { getKnowledgeDoc } from '#main/knowledge/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { importedArmOrigins, recordArmOrigins } from '#main/models/index.ts';
import { DOCUMENT_FORMAT, type ItemKind, PACKAGE_FORMAT, SEED_TYPE } from '#shared/organizationItems.ts';
import type { SecretHit } from '#shared/secretHit.ts';
import { serializeSharedDoc } from '../cleanDocument.ts';
import type { PackageDescription } from '../describePackage.ts';
import { askAboutDoubts, buildSharePackage, refuseIfBlocked } from '../export/prepareShare.ts';
import { scanDocument } from '../secrets/scanPackage.ts';
import { serializeSharedDocument, type summarizeSharedDocument } from './sharedDocument.ts';
import {
  answerOf,
  fetchList,
  type OrganizationList,
  readMap,
  uploadBytes,
  writeEntry,
} from './sharedItems.ts';

const log = createLogger('organization');

/** From a member's own item to what they shared of it, so that the next share replaces that. */
const SHARED_MAP_KEY = 'org.sharedItems';

const PublicationSchema = z.object({
  doc: z.looseObject({ id: z.string(), sharedAt: z.string() }),
  replaced: z.boolean().default(false),
});

export interface ShareItemInput {
  kind: ItemKind;
  id: string;
  /** Needed for what travels as a package. */
  workspaceId?: string | undefined;
}

interface PackedItem {
  workspaceId: string;
  details: { title: string; folder: string; contentFormat: string };
  /** Null while a secret or the size stands in the way. */
  bytes: Uint8Array | null;
  agentKeys?: Record<string, string>;
  doubtful: SecretHit[];
  shown: {
    omittedImages: number;
    omittedFiles: number;
    blocking: SecretHit[];
    problem?: string | null;
    document?: ReturnType<typeof summarizeSharedDocument>;
    description?: PackageDescription;
  };
}

const gone = () => new ServiceError('NOT_FOUND', 'That document no longer exists.');

function knowledgeDocFor(id: string): PackedItem {
  const row = getKnowledgeDoc(id);
  if (!row) throw gone();
  const { doc, ...omitted } = serializeSharedDoc(row);
  const { content, ...details } = doc;
  const { blocking, doubtful } = scanDocument(doc.title, content, doc.folder);
  const shown = { ...omitted, blocking };
  return { workspaceId: row.workspaceId, details, bytes: Buffer.from(content), doubtful, shown };
}

async function documentFor(id: string): Promise<PackedItem> {
  const row = getArtifact(id);
  if (!row) throw gone();
  if (row.type === 'folder') throw new ServiceError('BAD_REQUEST', 'Only documents can be shared.');
  const { envelope, bytes, summary, doubtful, ...shown } = await serializeSharedDocument(row);
  const details = {
    title: envelope.name,
    folder: envelope.folder ?? 'General',
    contentFormat: DOCUMENT_FORMAT,
  };
  return { workspaceId: row.workspaceId, details, bytes, doubtful, shown: { ...shown, document: summary } };
}

async function packageFor(
  kind: keyof typeof SEED_TYPE,
  { id, workspaceId }: ShareItemInput,
): Promise<PackedItem> {
  if (!workspaceId) throw new ServiceError('BAD_REQUEST', 'Which project is this from?');
  const seed = { workspaceId, type: SEED_TYPE[kind], id };
  const { seedName, bytes, agentKeys, doubtful, ...rest } = await buildSharePackage(seed);
  const shown = { ...rest, omittedImages: 0, omittedFiles: 0 };
  const details = { title: seedName, folder: 'General', contentFormat: PACKAGE_FORMAT };
  return { workspaceId, details, bytes, agentKeys, doubtful, shown };
}

async function pack(item: ShareItemInput): Promise<PackedItem> {
  if (item.kind === 'doc') return knowledgeDocFor(item.id);
  return item.kind === 'document' ? documentFor(item.id) : packageFor(item.kind, item);
}

const shareMapKey = (userId: string, { kind, id }: ShareItemInput) => JSON.stringify([userId, kind, id]);

function previousShareId(list: OrganizationList, workspaceId: string, item: ShareItemInput) {
  const user = signedInUser();
  const sharedId = user && readMap(workspaceId, SHARED_MAP_KEY)[shareMapKey(user.id, item)];
  return list.docs.find(({ id, mine }) => mine && id === sharedId)?.id;
}

/** Null when there is nobody to share with. */
export async function previewShare(item: ShareItemInput) {
  const list = await fetchList([item.kind]);
  if (!list?.org || !list.enabled) return null;
  const { workspaceId, shown } = await pack(item);
  return {
    ...shown,
    kind: item.kind,
    orgName: list.org.name,
    memberCount: list.org.memberCount,
    replaces: previousShareId(list, workspaceId, item) !== undefined,
  };
}

export async function shareItem(item: ShareItemInput) {
  const { kind } = item;
  const user = signedInUser();
  const list = await fetchList([kind]);
  if (!user || !list)
    throw new ServiceError('UNAUTHORIZED', 'Sign in to Tavrin to share with your organization.');
  const { workspaceId, details, bytes, agentKeys = {}, doubtful, shown } = await pack(item);
  refuseIfBlocked(shown.blocking);
  if (!bytes) throw new ServiceError('PAYLOAD_TOO_LARGE', shown.problem ?? 'Too large to share.');
  await askAboutDoubts(doubtful);

  const replaceId = previousShareId(list, workspaceId, item);
  const replacement = replaceId ? await uploadBytes(kind, bytes, replaceId) : null;
  const upload = replacement ?? (await uploadBytes(kind, bytes));
  const body = { kind, ...details, ...upload, ...(replacement && { replaceId }) };
  const published = await answerOf(
    await orgFetch('/shared-docs', { method: 'POST', body }),
    PublicationSchema,
  );
  const { id: sharedId, sharedAt } = published.doc;

  if (signedInUser()?.id === user.id) {
    getDb().transaction(() => {
      writeEntry(workspaceId, SHARED_MAP_KEY, shareMapKey(user.id, item), sharedId);
      if (!list.org || Object.keys(agentKeys).length === 0) return;
      const origins = importedArmOrigins(list.org.id, user.id, { id: sharedId, kind, sharedAt }, agentKeys);
      try {
        recordArmOrigins(workspaceId, origins);
      } catch (err) {
        // An agent was deleted meanwhile. The item is shared all the same, and the owner must not be told otherwise.
        log.warn({ err, sharedId }, 'The origin of shared agents was not recorded');
      }
    });
  }
  log.info({ kind, id: item.id, sharedId, replaced: published.replaced }, 'Shared with the organization');
  return published;
}
