/** A document of the workspace as one JSON envelope, with its pictures and its file: out, and in again. */
import { readFile, stat } from 'node:fs/promises';
import { and, eq, ne } from 'drizzle-orm';
import { z } from 'zod';
import { artifacts, getDb, timestamp } from '#main/db/index.ts';
import {
  getAttachment,
  parseAttachmentUrl,
  putAttachment,
  type StoredArtifact,
} from '#main/documents/index.ts';
import { deleteStoredFile, prepareArtifactContent, writeFileToStorage } from '#main/files/index.ts';
import {
  eventBus,
  markOutsideText,
  preloadMarkdownConversion,
  withValuesWrittenOut,
} from '#main/lib/index.ts';
import { countOf } from '#shared/countOf.ts';
import { BINARY_FORMATS } from '#shared/documents/importFormats.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import { ArtifactTypeSchema } from '#shared/schemas/artifact.ts';
import {
  cleanBlockNoteBlocks,
  cleanMarkdown,
  isWebAddress,
  type KeepRule,
  parseBlockNoteEnvelope,
  scrubLeftovers,
} from '../cleanDocument.ts';
import { freeName } from '../install/claimNames.ts';
import { SHARED_ITEM_MAX_BYTES, SHARED_ITEM_MAX_MB } from '../limits.ts';
import { scanDocument, scanFile } from '../secrets/scanPackage.ts';
import { filledSize, fillFields, isBase64, liftFields } from './base64Fields.ts';

export const SHARED_DOCUMENT_VERSION = 1;

const PROSE_TYPES = new Set(['document', 'report', 'note', 'draft', 'email_draft']);
/** The window is served an attachment under the type that it names, so it can only be a picture. */
const PICTURE_TYPE = /^image\/[\w.+-]{1,60}$/;
const ATTACHMENT_PREFIX = /tavrin-attachment:\/\/[^/\s"'()<>\]\\]+\//g;

const Base64Schema = z.string().refine(isBase64, 'not base64');

const SharedDocumentSchema = z.object({
  version: z.literal(SHARED_DOCUMENT_VERSION),
  name: z.string().trim().min(1),
  type: ArtifactTypeSchema.exclude(['folder']),
  folder: z.string().nullable(),
  content: z.string(),
  contentFormat: z.enum(['blocknote', 'markdown']),
  docxMode: z.enum(['markdown', 'file', 'tiptap']).nullable(),
  // The format becomes the ending of a file's name.
  file: z
    .object({ format: z.enum(Object.values(BINARY_FORMATS)), originalName: z.string(), base64: Base64Schema })
    .nullable(),
  attachments: z.array(
    z.object({ key: z.string().min(1), mimeType: z.string().regex(PICTURE_TYPE), base64: Base64Schema }),
  ),
});
type Envelope = z.infer<typeof SharedDocumentSchema>;

/** A received envelope, with its file and its pictures decoded. */
export type SharedDocument = Awaited<ReturnType<typeof readSharedDocument>>;

export class SharedDocumentReadError extends Error {
  override readonly name = 'SharedDocumentReadError';
  readonly reason: 'unreadable' | 'newer_version';

  constructor(reason: SharedDocumentReadError['reason'], detail: string) {
    super(detail);
    this.reason = reason;
  }
}

/** Leaves the addresses on the web, embedded data, and the document's own pictures that `hasPicture` knows. */
function cleanText(
  row: { id: string; type: string; content: string; contentFormat: string | null },
  hasPicture: (key: string) => boolean,
) {
  const counts = { images: 0, files: 0 };
  const keep: KeepRule = (address) => {
    const own = parseAttachmentUrl(address);
    if (own) return own.artifactId === row.id && hasPicture(own.key);
    return isWebAddress(address) || /^data:/i.test(address);
  };
  const isBlocks = row.contentFormat === 'blocknote';
  const envelope = isBlocks ? parseBlockNoteEnvelope(row.content, 'blocknote') : null;
  let text = row.content;
  if (envelope)
    text = JSON.stringify({ ...envelope, blocks: cleanBlockNoteBlocks(envelope.blocks, counts, keep) });
  else if (!isBlocks && PROSE_TYPES.has(row.type)) text = cleanMarkdown(text, counts);
  const contentFormat = envelope ? ('blocknote' as const) : ('markdown' as const);
  return { content: scrubLeftovers(text, counts, keep), contentFormat, counts };
}

/** `bytes` is null when the document is too large, and its file was not read then. */
export async function serializeSharedDocument(row: StoredArtifact) {
  if (row.type === 'folder') throw new Error(`not a document: ${row.type}`);
  const pictures = new Map<string, { mimeType: string; bytes: Buffer }>();
  // A sourced value is only a reference to a row of this workspace.
  const written = { ...row, content: withValuesWrittenOut(row.content, row.workspaceId) };
  const { content, contentFormat, counts } = cleanText(written, (key) => {
    const picture = pictures.get(key) ?? getAttachment(getDb(), row.id, key);
    if (picture && PICTURE_TYPE.test(picture.mimeType)) pictures.set(key, picture);
    return pictures.has(key);
  });
  const packed = [...pictures].toSorted(([a], [b]) => (a < b ? -1 : 1));
  const original = await storedFile(row);
  // The owner cannot take a secret out of the file here, so it stays behind instead of blocking the share.
  const secretInFile = original?.bytes && (await scanFile(original.format, original.bytes));
  const stored = secretInFile ? null : original;
  const name = scrubLeftovers(row.name).trim() || 'Untitled';

  // Its base64 fields stay empty: they are filled on the way to bytes.
  const envelope: Envelope = {
    version: SHARED_DOCUMENT_VERSION,
    name,
    type: row.type,
    folder: row.folder?.trim() || null,
    content,
    contentFormat,
    docxMode: stored?.format === 'docx' ? row.docxMode : null,
    file: stored && { format: stored.format, originalName: row.originalName ?? name, base64: '' },
    attachments: packed.map(([key, { mimeType }]) => ({ key, mimeType, base64: '' })),
  };
  const json = JSON.stringify(envelope);
  const pictureBytes = packed.map(([, { bytes }]) => bytes);
  const size = filledSize(json, [stored?.size ?? 0, ...pictureBytes.map(({ length }) => length)]);
  const fits = size <= SHARED_ITEM_MAX_BYTES;
  const leftOut = [
    row.fileFormat &&
      row.filePath &&
      !original &&
      'The original file is missing on this computer; the text travels alone.',
    secretInFile &&
      `The original file holds ${secretInFile.what} (${secretInFile.masked}); the text travels alone.`,
    counts.images > 0 && `${countOf(counts.images, 'image')} stored outside this document`,
    counts.files > 0 && `${countOf(counts.files, 'file')} on this computer`,
    row.draftContent !== null && 'Changes that you have not saved yet',
  ].filter((line) => typeof line === 'string');
  return {
    envelope,
    bytes: fits ? await fillFields(json, [...(stored?.bytes ? [stored.bytes] : []), ...pictureBytes]) : null,
    summary: { ...summarizeSharedDocument(envelope, size, stored?.size), leftOut },
    omittedImages: counts.images,
    omittedFiles: counts.files,
    ...scanDocument(name, content, envelope.folder),
    problem: fits
      ? null
      : `Too large to share (${(size / 2 ** 20).toFixed(1)} MB). The limit is ${SHARED_ITEM_MAX_MB} MB.`,
  };
}

/** Null when there is none or it cannot be read. Of one that is too large only the size is asked. */
async function storedFile({ fileFormat: format, filePath }: StoredArtifact) {
  if (!format || !filePath) return null;
  const status = await stat(filePath).catch(() => null);
  if (!status?.isFile()) return null;
  if (status.size > SHARED_ITEM_MAX_BYTES) return { format, size: status.size, bytes: null };
  const bytes = await readFile(filePath).catch(() => null);
  return bytes && { format, size: bytes.length, bytes };
}

export function summarizeSharedDocument(
  { type, content, file, attachments }: Envelope | SharedDocument,
  size: number,
  fileSize = file && 'bytes' in file ? file.bytes.length : 0,
) {
  return {
    type,
    size,
    images: attachments.length + (content.match(/data:image\//gi)?.length ?? 0),
    file: file && { format: file.format, originalName: file.originalName, size: fileSize },
    leftOut: [] as string[],
  };
}

/** Fails with a `SharedDocumentReadError`. */
export async function readSharedDocument(bytes: Buffer) {
  if (bytes.length > SHARED_ITEM_MAX_BYTES) throw new SharedDocumentReadError('unreadable', 'too large');
  const { json, binaries } = await liftFields(bytes);
  let parsed: unknown;
  try {
    parsed = JSON.parse(json);
  } catch {
    throw new SharedDocumentReadError('unreadable', 'not JSON');
  }
  if (isRecord(parsed) && typeof parsed.version === 'number' && parsed.version > SHARED_DOCUMENT_VERSION)
    throw new SharedDocumentReadError('newer_version', `envelope version ${parsed.version}`);
  const { data, error } = SharedDocumentSchema.safeParse(parsed);
  if (error) throw new SharedDocumentReadError('unreadable', error.issues[0]?.message ?? 'invalid');
  const decoded = <Part extends { base64: string }>({ base64, ...rest }: Part) => ({
    ...rest,
    bytes: binaries.get(base64) ?? Buffer.from(base64, 'base64'),
  });
  return { ...data, file: data.file && decoded(data.file), attachments: data.attachments.map(decoded) };
}

/** Makes a new document: whole, or not at all. */
export async function importSharedDocument(workspaceId: string, envelope: SharedDocument) {
  const { type, folder, file, attachments } = envelope;
  const id = generateId();
  const docxMode = file?.format === 'docx' ? envelope.docxMode : null;
  await preloadMarkdownConversion();
  const prepared = prepareArtifactContent({
    type,
    fileFormat: file?.format,
    docxMode,
    content: envelope.content.replace(ATTACHMENT_PREFIX, `tavrin-attachment://${encodeURIComponent(id)}/`),
  });
  // The sender's cleaning is only its word: a stranger's text must point at no file of this computer.
  const keys = new Set(attachments.map(({ key }) => key));
  const { content } = cleanText({ ...prepared, id, type }, (key) => keys.has(key));
  const filePath = file && (await writeFileToStorage(file.bytes, id, file.format));

  const now = timestamp();
  const name = freeName(envelope.name, documentNames(workspaceId));
  const ofFile = {
    fileFormat: file?.format,
    filePath,
    fileSize: file?.bytes.length,
    originalName: file?.originalName,
  };
  const row = { ...prepared, ...ofFile, id, workspaceId, name, type, folder, content, docxMode };
  try {
    getDb().transaction((tx) => {
      tx.insert(artifacts)
        .values({ ...row, createdAt: now, lastModified: now })
        .run();
      for (const picture of attachments) putAttachment(tx, { ...picture, artifactId: id });
      markOutsideText(workspaceId, { type: 'artifact', id });
    });
  } catch (error) {
    if (filePath) deleteStoredFile(filePath);
    throw error;
  }
  eventBus.emit({ type: 'artifact.created', artifactId: id, artifactType: type });
  return { artifactId: id, name };
}

function documentNames(workspaceId: string): Set<string> {
  const rows = getDb()
    .select({ name: artifacts.name })
    .from(artifacts)
    .where(and(eq(artifacts.workspaceId, workspaceId), ne(artifacts.type, 'folder')))
    .all();
  return new Set(rows.map(({ name }) => name));
}
