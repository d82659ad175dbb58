/*
 * Holds the ways of adding knowledge as jobs that share one mutation, so they share one pending
 * flag and one error toast. A job for a document calls the server, puts the row in the cache,
 * refreshes the lists, then shows a toast and tells the host. The host is told only while the
 * component is mounted, which a ref tracks because jobs can outlive the modal. Files are uploaded
 * one after another by the function at the bottom.
 */
import { useMutation } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { toast } from 'sonner';
import { blobToBase64 } from '#renderer/chat/voice/dictation/blobToBase64.ts';
import { api, type ProcedureClient } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { countOf } from '#shared/countOf.ts';
import { KNOWLEDGE_FOLDERS, type KnowledgeDocFields } from '#shared/knowledge/knowledgeDocs.ts';
import type { SkillCreate } from '#shared/schemas/skill.ts';
import { folderLabel } from '../model.ts';
import { useRefreshLibrary } from '../queries.ts';
import { FOLDER_FILE_KINDS } from '#shared/knowledge/index.ts';

export interface CreatedItem {
  /** Empty when there is no single document to show. */
  id: string;
  kind: 'doc' | 'skill';
  /**
   * Set only by `connectFolder`, for a document that came from a connected folder.
   */
  vaultId?: string | undefined;
}

export interface AddingHost {
  onCreated: (item: CreatedItem) => void;
  onClose: () => void;
}

/**
 * Taken from the answer of `create`; `prime` and `announce` expect this shape from the other
 * document calls too.
 */
type DocRow = Awaited<ReturnType<ProcedureClient['knowledgeDocs']['create']['mutate']>>;

export type Adding = ReturnType<typeof useAdding>;

/** Every way of adding, and what follows it. One runs at a time; a failure leaves the modal as it is. */
export function useAdding({ onCreated, onClose }: AddingHost, onReveal: (vaultId: string) => void) {
  const workspaceId = useActiveProjectId();
  const { client, knowledgeDocs, skills } = api.useUtils();
  const refresh = useRefreshLibrary();
  // The variable of the mutation is the job itself, so whatever a job throws ends in `toastError`.
  const work = useMutation({ mutationFn: (run: () => Promise<void>) => run(), onError: toastError });
  const start = (run: () => Promise<void>) => {
    // A job asked for while another is pending is dropped, not queued.
    if (!work.isPending) work.mutate(run);
  };

  // An owner who closed the modal meanwhile is told by the toast, and not taken away from what he does now.
  const isOpen = useRef(true);
  // Set again on mount because Strict Mode runs the cleanup once and then the effect again;
  // without it the ref would stay false and the host would never be told.
  useEffect(() => {
    isOpen.current = true;
    return () => void (isOpen.current = false);
  }, []);
  const report = (item: CreatedItem) => isOpen.current && onCreated(item);
  const close = () => isOpen.current && onClose();

  // Fills the cache entry of this document, so that a screen opened on it has the row at once.
  const prime = (row: DocRow) => knowledgeDocs.getById.setData({ id: row.id }, row);
  const announce = (row: DocRow) => {
    const item = { id: row.id, kind: 'doc' } as const;
    // The button calls `onCreated` directly and not through `report`: a click is a wish to go
    // there, even after the modal has closed.
    const action = { label: row.sourceUrl ? 'View' : 'Edit', onClick: () => onCreated(item) };
    // The row exists although its page could not be read, so this is a warning with a way to the
    // document and not a failure.
    if (row.sourceUrl && row.syncStatus === 'error') {
      toast.warning('The link is saved, but its page could not be read. Check the address, then sync it.', {
        action,
      });
    } else toast.success(successText(row), { action });
    report(item);
    close();
  };

  return {
    isPending: work.isPending,

    /** `onStored`: what it was made from need not be kept any more. */
    addDoc: (fields: KnowledgeDocFields, onStored: () => void, improves = false) =>
      start(async () => {
        const row = await client.knowledgeDocs.create.mutate({ workspaceId, ...fields });
        // Comes right after the server has answered and before the refresh. If `create` fails this
        // is not reached, and the caller keeps its draft.
        onStored();
        prime(row);
        await refresh();
        // A second pass over an imported page, only for a link whose first read worked. Its
        // failure is handled inside `then`, so the job goes on and the saved document is still
        // announced.
        if (row.sourceUrl && improves && row.syncStatus !== 'error') {
          await client.knowledgeDocs.improveIngest
            .mutate({ id: row.id })
            .then(prime, (error: Error) => toast.error(error.message || 'Improve import failed'));
        }
        announce(row);
      }),

    addTemplate: (templateId: string, folder: string) =>
      start(async () => {
        const row = await client.knowledgeDocs.createFromTemplate.mutate({ workspaceId, templateId, folder });
        prime(row);
        await refresh();
        announce(row);
      }),

    addSkill: (fields: Omit<SkillCreate, 'workspaceId'>, onStored: () => void) =>
      start(async () => {
        // A skill has no document entry to prime, so only the skill list is invalidated, and no
        // success toast is shown here.
        const { id } = await client.skills.create.mutate({ workspaceId, ...fields });
        onStored();
        await skills.list.invalidate();
        report({ id, kind: 'skill' });
        close();
      }),

    addFiles: (files: File[], folder: string) =>
      start(async () => {
        const rows: DocRow[] = [];
        // Each file has its own `try`: a refused one gets a toast with its name, and the next is
        // still uploaded.
        for (const file of files) {
          try {
            // oxlint-disable-next-line no-await-in-loop -- one file in memory at a time
            rows.push(await uploadKnowledgeFile(client, workspaceId, file, folder));
          } catch (error) {
            toast.error(error instanceof Error ? error.message : String(error), { description: file.name });
          }
        }
        for (const row of rows) prime(row);
        await refresh();
        // Only the first stored file is announced. Of three files with the second refused, two
        // rows are stored, one error is shown, and the first row is opened. With no row at all the
        // modal stays open.
        if (rows[0]) announce(rows[0]);
      }),

    connectFolder: () =>
      start(async () => {
        const imported = await client.knowledgeDocs.importFolder.mutate({ workspaceId });
        // Dismissing the folder picker changes nothing, so nothing is refreshed and the modal
        // stays.
        if (imported.canceled) return;
        await knowledgeDocs.invalidate();
        const { docIds, errors } = imported;
        const vaultId = imported.vaultId ?? undefined;
        // The count covers all errors, the text quotes at most three: with five errors, two are
        // counted but not quoted.
        const [files, reasons] = [countOf(errors.length, 'file'), errors.slice(0, 3).join('; ')];
        // Without a document there is nothing to open. The warning tells apart files that failed
        // to read from a folder that held nothing importable.
        if (!docIds[0]) {
          close();
          toast.warning(
            errors.length > 0
              ? `No files synced — ${files} failed to read: ${reasons}`
              : `Nothing importable in that folder — connected folders read ${FOLDER_FILE_KINDS}. For slides, use the Drop / Paste tab.`,
            { duration: 8000 },
          );
          return;
        }
        if (errors.length > 0) toast.warning(`${files} could not be read: ${reasons}`, { duration: 10_000 });
        report({ id: docIds[0], kind: 'doc', vaultId });
        // With a vault the next step belongs to `onReveal`, so the modal is not closed here.
        if (vaultId) onReveal(vaultId);
        else close();
      }),
  };
}

/**
 * A written or uploaded document names its folder, a link its title or the quality of its import.
 * Any quality but `good` also asks for a look in the editor.
 */
function successText({ sourceUrl, ingestQuality, title, folder }: DocRow): string {
  if (!sourceUrl) return `Filed in ${folderLabel(folder)}.`;
  if (!ingestQuality) return `Linked ${title}`;
  return `Linked URL — ${ingestQuality} quality${ingestQuality === 'good' ? '' : '; review in editor'}`;
}

const BINARY_EXTENSIONS = new Set(['pdf', 'docx', 'xlsx', 'pptx', 'html', 'htm']);
const TEXT_EXTENSIONS = new Set(['md', 'markdown', 'txt', 'csv', 'tsv', 'json', 'xml', 'yaml', 'yml']);

const MAX_MEGABYTES = 50;
/** The window stands still while it sends a message, so a larger file is named by its path when it has one. */
const MAX_SENT_BYTES = 1024 * 1024;

/**
 * Called by `addFiles` once per file; it throws on an unsupported format or size, which the caller
 * turns into a toast for that file.
 */
async function uploadKnowledgeFile(
  { knowledgeDocs }: Pick<ProcedureClient, 'knowledgeDocs'>,
  workspaceId: string,
  file: File,
  folder: string = KNOWLEDGE_FOLDERS.general,
) {
  const [, title = file.name, extension = ''] = /^(.+)\.([^.]*)$/s.exec(file.name) ?? [];
  const format = extension.toLowerCase();
  const isBinary = BINARY_EXTENSIONS.has(format);
  // An unlisted extension still passes when the browser reports a text type, and is then stored as
  // plain text.
  if (!isBinary && !TEXT_EXTENSIONS.has(format) && !file.type.startsWith('text/')) {
    throw new Error(`Unsupported file format: .${format}`);
  }
  // The limit is 50 × 1024 × 1024 = 52,428,800 bytes; a file of exactly that size passes.
  if (file.size > MAX_MEGABYTES * 1024 * 1024) {
    throw new Error(
      `This file is larger than ${MAX_MEGABYTES} MB. Split it, or save it without its pictures.`,
    );
  }
  // `lastModified` counts milliseconds since 1970, and the server gets it as UTC text: 0 becomes
  // `1970-01-01T00:00:00.000Z`.
  const fileMtime = new Date(file.lastModified).toISOString();
  if (!isBinary)
    return knowledgeDocs.create.mutate({ workspaceId, title, content: await file.text(), folder, fileMtime });
  // A file of exactly 1 MiB is still sent as base64; one byte more and its path is asked for
  // first.
  const sourcePath = file.size > MAX_SENT_BYTES && (await window.desktopApi?.getPathForFile(file));
  const source = sourcePath ? { sourcePath } : { fileBase64: await blobToBase64(file) };
  return knowledgeDocs.uploadFile.mutate({
    workspaceId,
    fileName: file.name,
    ...source,
    format,
    folder,
    fileMtime,
  });
}
