/*
 * Takes files from the system picker or from a drop, imports them as documents or as tables, and
 * tells the owner how it went. A drop goes through `uploadAll`, which runs `upload` for each file
 * and merges the outcomes; the picker hands its files to the main process in one call. Both end in
 * `report`, which refreshes the list, leads to the first document and queues Word files that need
 * a decision. The dialog handed back shows one queued batch at a time, and resolving or closing it
 * brings up the next.
 */
import { useState, type DragEvent } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { countOf } from '#shared/countOf.ts';
import type { StagedWordFile, UploadResult } from '#shared/documents/index.ts';
import { BINARY_FORMATS, DATA_FILE_ENDINGS, unsupportedFile } from '#shared/documents/importFormats.ts';
import { DocxModeModal } from '#renderer/chat/panels/documents/DocxModeModal.tsx';
import { fromHere, type LeadOn } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { offer } from '#renderer/ui/offer.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { documentPath } from '../library/documentActions.ts';

/**
 * Each part may be absent: a table gives back failures alone, and a refused file nothing at all.
 */
type Outcome = Partial<Omit<UploadResult, 'canceled'>>;

/** Brings files in, picked or dropped. `leavesPictures` lets an open editor take those. */
export function useImports(leavesPictures: boolean) {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const utils = api.useUtils();
  const { artifacts, datasets } = utils.client;
  // More files may arrive while the owner still decides about the last ones.
  const [wordBatches, setWordBatches] = useState<{ files: StagedWordFile[]; leadOn: LeadOn }[]>([]);
  const [isDragging, setIsDragging] = useState(false);

  // `leadOn` gets the text and a way to open the document. The toast appears when it returns
  // something truthy, and its button goes to the list with the id in the navigation state.
  const announce = (text: string, id: string, leadOn: LeadOn) => {
    const reveal = () => void navigate(documentPath(null), { state: { revealedId: id } });
    if (leadOn(text, () => void navigate(documentPath(id)))) toast.success(text, offer('Reveal', reveal));
  };

  const report = ({ files = [], failures = [], pendingDocx = [] }: Outcome, leadOn: LeadOn) => {
    void utils.artifacts.list.invalidate();
    // One document is led to, however many came in. Three files read “Imported 3 files”, a single
    // one is called by its name.
    const [first] = files;
    if (first)
      announce(`Imported ${files.length > 1 ? `${files.length} files` : first.name}`, first.id, leadOn);
    for (const { name, reason } of failures) toast.error(`${name}: ${reason}`);
    // Appended to the state of that moment, since an upload can end long after the render that
    // started it.
    if (pendingDocx.length > 0) setWordBatches((waiting) => [...waiting, { files: pendingDocx, leadOn }]);
  };

  // Takes the head off the queue, so it must run once for a batch. A dialog that was closed passes
  // an empty list, and nothing is announced.
  const resolveWordBatch = (kept: UploadResult['files'], leadOn: LeadOn) => {
    setWordBatches((waiting) => waiting.slice(1));
    void utils.artifacts.list.invalidate();
    if (kept[0]) announce(`Imported ${countOf(kept.length, 'document')}`, kept[0].id, leadOn);
  };

  /** A table stands under Data, where the owner has not dropped it. */
  const uploadData = async (path: string): Promise<Outcome> => {
    // Tables get their toasts here and are left out of the returned outcome, as `report` would
    // lead to them as documents.
    const { imported, failures } = await datasets.importFiles.mutate({ workspaceId, paths: [path] });
    void utils.datasets.listAll.invalidate();
    for (const { name, rowCount } of imported)
      toast.success(`Imported “${name}” · ${countOf(rowCount, 'row')}`, {
        description: 'You find it in Documents, under Data. Agents can calculate with it.',
      });
    return { failures };
  };

  const upload = async (file: File): Promise<Outcome> => {
    // “Report.Final.DOCX” gives “.docx”. A name without a dot gives itself, so “README” becomes
    // “.readme”.
    const extension = `.${file.name.split('.').at(-1)?.toLowerCase()}`;
    const holdsData = DATA_FILE_ENDINGS.some((ending) => extension === `.${ending}`);
    if (!BINARY_FORMATS[extension] && !holdsData) {
      toast.error(unsupportedFile(extension));
      // The toast has already spoken; a failure returned here would be told twice.
      return {};
    }
    const name = file.name.replace(/\.[^.]*$/, '');
    try {
      const sourcePath = await window.desktopApi?.getPathForFile(file);
      if (!sourcePath) throw new Error('Save it to a folder first, then drop it from there.');
      // The `await` matters: without it a rejection would pass by the `catch` below.
      if (!BINARY_FORMATS[extension]) return await uploadData(sourcePath);
      return await artifacts.uploadFile.mutate({ workspaceId, name, sourcePath });
    } catch (error) {
      // A failure becomes a value, so one bad file does not reject the `Promise.all` in
      // `uploadAll` and lose the results of the others.
      return { failures: [{ name, reason: error instanceof Error ? error.message : String(error) }] };
    }
  };

  const uploadAll = async (files: File[]) => {
    const leadOn = fromHere();
    const waiting = toast.loading(`Importing ${countOf(files.length, 'file')}…`);
    const outcomes = await Promise.all(files.map(upload));
    toast.dismiss(waiting);
    report(
      {
        files: outcomes.flatMap((one) => one.files ?? []),
        failures: outcomes.flatMap((one) => one.failures ?? []),
        pendingDocx: outcomes.flatMap((one) => one.pendingDocx ?? []),
      },
      leadOn,
    );
  };

  const takesOver = (event: DragEvent): boolean => {
    // While a drag is still under way the browser keeps `files` empty, but `items` already tells
    // kind and type.
    const files = [...event.dataTransfer.items].filter(({ kind }) => kind === 'file');
    // With no files at all, as when text is dragged, `every` is true and the event goes on. A
    // picture together with a PDF is taken over whole, even where pictures are left to the editor.
    if (files.every(({ type }) => leavesPictures && type.startsWith('image/'))) return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  };

  // The modal is keyed by the path of its first file, so the next batch starts with fresh state.
  const [wordBatch] = wordBatches;
  return {
    pick() {
      const leadOn = fromHere();
      void artifacts.pickAndUpload
        .mutate({ workspaceId })
        .then((result) => result.canceled || report(result, leadOn), toastError);
    },
    isDragging,
    dropTarget: {
      onDragOverCapture: (event: DragEvent) => setIsDragging(takesOver(event)),
      onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
        // Moving onto a child fires this event too. Leaving the window gives null, which is not
        // contained, so the mark goes.
        if (!currentTarget.contains(relatedTarget as Node | null)) setIsDragging(false);
      },
      onDropCapture: (event: DragEvent) => {
        setIsDragging(false);
        // The files are copied at once, because the browser empties the transfer when the event is
        // over.
        if (takesOver(event)) void uploadAll([...event.dataTransfer.files]);
      },
    },
    dialog: wordBatch && (
      <DocxModeModal
        key={wordBatch.files[0]?.tempPath}
        pending={wordBatch.files}
        onAllResolved={(kept) => resolveWordBatch(kept, wordBatch.leadOn)}
        onClose={() => resolveWordBatch([], wordBatch.leadOn)}
      />
    ),
  };
}
