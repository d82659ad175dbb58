/*
 * Copies a document into a new row, together with its claims and pictures, and points the copied
 * text at the copies. The duplicating function first looks up the source and, for a workbook kept
 * as a file, reads that file again, because this is asynchronous and the copying runs in one
 * synchronous transaction. The cloning function then reads the row afresh and writes everything or
 * nothing. It sends no event itself, so its caller does that after the commit.
 */
import { and, eq } from 'drizzle-orm';
import { artifacts, getDb, timestamp } from '#main/db/index.ts';
import { type Extraction, extractText, prepareArtifactContent } from '#main/files/index.ts';
import { eventBus, isOfIncognitoChat, passOnOutsideText, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { parseSpreadsheetForEditing, serializeSpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { parseSheets, sheetsToSpreadsheet } from '#shared/spreadsheets/workbookText.ts';
import type { DocumentRow } from '../documentRecord.ts';
import { copyArtifactAttachments, remapAttachmentUrls, type Store } from './attachments.ts';
import { copyClaims } from './documentClaims.ts';
import { requireArtifact } from './readArtifacts.ts';

const log = createLogger('documents');

interface CloneOptions {
  /** In place of the text that the source stores. */
  content?: string | undefined;
  name?: string | undefined;
  /**
   * Used only when `name` is absent. Left out, it turns `Offer` into `Offer (Copy)`, while an
   * empty string keeps the name as it is.
   */
  nameSuffix?: string | undefined;
  /** Never inherited. */
  tailorProvenance?: DocumentRow['tailorProvenance'];
  resetLifecycle?: boolean;
}

/** A copy of what a document says, without its stored file. The caller announces it. */
export function cloneArtifact(
  db: Store,
  sourceId: string,
  options: CloneOptions,
): Pick<DocumentRow, 'id' | 'name' | 'workspaceId' | 'type'> {
  return db.transaction((tx) => {
    const source = tx.select().from(artifacts).where(eq(artifacts.id, sourceId)).get();
    if (!source) throw new ServiceError('NOT_FOUND', `Artifact ${sourceId} not found`);
    const { workspaceId, type, draftContent, createdBySessionId } = source;
    // Finds a row only if the source belongs to an incognito chat. The copy then keeps the session
    // id, so it still counts as that chat's. Otherwise the id is cleared, and the copy isn't tied
    // to the chat that wrote the source.
    const isClosed = tx
      .select({ id: artifacts.id })
      .from(artifacts)
      .where(and(eq(artifacts.id, sourceId), isOfIncognitoChat(artifacts.createdBySessionId)))
      .get();
    const id = generateId();
    const name = options.name ?? source.name + (options.nameSuffix ?? ' (Copy)');
    // The content is prepared anew because it may differ from what is stored, so its format must
    // come from this result and not from the source row.
    const { content, contentFormat } = prepareArtifactContent({
      type,
      content: options.content ?? contentWithoutFile(source),
    });
    const remapClaims = copyClaims(tx, sourceId, id);
    // Applied to the content and to the unsaved draft alike. A draft left out would go on naming
    // the source's pictures and claims.
    const remap = (text: string) => remapClaims(remapAttachmentUrls(text, sourceId, id));
    copyArtifactAttachments(tx, sourceId, id);
    const now = timestamp();
    // The source is spread first and the fields below override it, so a column added to the table
    // is inherited unless it is reset here. The file fields are cleared because the copy has no
    // stored file, and two rows must not share one.
    tx.insert(artifacts)
      .values({
        ...source,
        id,
        name,
        content: remap(content),
        contentFormat,
        draftContent: draftContent && remap(draftContent),
        createdAt: now,
        lastModified: now,
        createdBySessionId: isClosed ? createdBySessionId : null,
        createdByRunId: null,
        filePath: null,
        fileSize: null,
        originalName: null,
        fileFormat: null,
        tailorProvenance: options.tailorProvenance ?? null,
        ...(options.resetLifecycle && { lifecycle: null, spec: null, outline: null }),
      })
      .run();
    passOnOutsideText(workspaceId, [sourceId], { type: 'artifact', id });
    return { id, name, workspaceId, type };
  });
}

/** The text of a workbook file is for its viewer: a copy opens in the spreadsheet editor. */
function contentWithoutFile({ content, fileFormat }: DocumentRow): string {
  // A workbook whose content already parses as an editable spreadsheet needs no conversion. For
  // the others the text is parsed into sheets, and a text without sheets gives an empty document.
  if (fileFormat !== 'xlsx' || parseSpreadsheetForEditing(content)) return content;
  const sheets = parseSheets(content);
  return sheets.length > 0 ? serializeSpreadsheetContent(sheetsToSpreadsheet(sheets)) : '';
}

/** The text of a workbook that is kept as a file has lost its formulas, so the file itself is read. */
async function workbookOf({ filePath, fileFormat, content }: DocumentRow): Promise<Partial<Extraction>> {
  // The empty answer leaves `content` undefined, so `cloneArtifact` falls back to the stored text,
  // and `leftOut` becomes an empty list.
  if (fileFormat !== 'xlsx' || !filePath || parseSpreadsheetForEditing(content)) return {};
  try {
    return await extractText(filePath, fileFormat);
  } catch (err) {
    log.warn({ err }, 'A workbook was copied from its text');
    // A file that can't be read doesn't stop the copy. It is made from the stored text, and the
    // owner is told that the formulas are missing.
    return { leftOut: ['formulas'] };
  }
}

/** `leftOut`: what only the source's file has, as the owner calls it. */
export async function duplicateArtifact(
  sourceId: string,
  nameSuffix?: string,
): Promise<Pick<DocumentRow, 'id' | 'name' | 'workspaceId'> & { leftOut: string[] }> {
  const source = requireArtifact(sourceId);
  const { content, leftOut = [] } = await workbookOf(source);
  const { tailorProvenance } = source;
  // The provenance is handed over explicitly, since cloning would otherwise set it to null.
  const { type, ...copy } = cloneArtifact(getDb(), sourceId, { nameSuffix, tailorProvenance, content });
  // Comes after the transaction has returned, so a listener that looks up the copy finds it.
  eventBus.emit({ type: 'artifact.created', artifactId: copy.id, artifactType: type });
  return { ...copy, leftOut };
}
