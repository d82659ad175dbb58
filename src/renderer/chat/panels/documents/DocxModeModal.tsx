/*
 * Walks through the uploaded Word files by position and asks the server to keep or discard each.
 * Keeping may run on through all the remaining files with the same mode; skipping handles one.
 * Both end in `goOn`, which stores the progress and hands over the kept documents once the
 * position passes the last file. Closing the dialog stops this chain, so `onAllResolved` is not
 * called afterwards.
 */
import { FileText } from 'lucide-react';
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { RadioGroup } from '#renderer/ui/RadioGroup.tsx';
import type { DocxMode, StagedWordFile } from '#shared/documents/index.ts';

interface KeptDocument {
  id: string;
  name: string;
}

interface DocxModeModalProps {
  /** The uploaded Word files that wait for a decision. */
  pending: readonly StagedWordFile[];
  /** Takes the documents that were kept. */
  onAllResolved: (kept: KeptDocument[]) => void;
  onClose: () => void;
}

const MODES: { value: DocxMode; label: string; description: string }[] = [
  {
    value: 'tiptap',
    label: 'Make it an editable document',
    description: 'You and your agents can change it here. The Word file is kept for export.',
  },
  {
    value: 'file',
    label: 'Keep as Word document',
    description: 'The file stays as it is, with its layout. Agents can read it.',
  },
  { value: 'markdown', label: 'Keep only the text', description: 'Layout and pictures are left out.' },
];

/** Asks how each uploaded Word file is to be kept, one after the other. */
export function DocxModeModal({ pending, onAllResolved, onClose }: DocxModeModalProps) {
  const confirm = api.artifacts.confirmDocxUpload.useMutation();
  const discard = api.artifacts.cancelDocxUpload.useMutation();
  // Index into `pending` of the file being asked about. It goes up by files kept or skipped, so
  // the list must keep its order while the dialog is open.
  const [position, setPosition] = useState(0);
  const [kept, setKept] = useState<KeptDocument[]>([]);
  // Not reset between files, so the last choice is preselected for the next one.
  const [mode, setMode] = useState<DocxMode>('tiptap');
  const [isForAll, setForAll] = useState(false);
  const [busy, setBusy] = useState<'keep' | 'skip'>();
  // What is under way ends by itself, but nothing follows it.
  const isClosed = useRef(false);
  const file = pending[position];
  // Files after the current one: at position 1 of 4 it is 2, and the button for all says "Keep 3
  // files".
  const following = pending.length - position - 1;

  /** Keeps the file, and the ones after it when the choice is for all. */
  async function keep(): Promise<void> {
    setBusy('keep');
    // A copy, so the state array is not changed in place. Together with `next` it carries the
    // progress through the loop, as `position` and `kept` hold their values from this render until
    // it ends.
    const documentsKept = [...kept];
    let next = position;
    try {
      do {
        const { tempPath } = pending[next] ?? {};
        // Ends the run for all: with 3 files, `next` reaches 3, finds no entry and goes on to
        // `goOn(3)`.
        if (tempPath === undefined) break;
        // One file at a time, so that after a failure `next` points at the file that failed and
        // everything before it is kept.
        const { id, name } = await confirm.mutateAsync({ tempPath, mode });
        documentsKept.push({ id, name });
        next++;
      } while (isForAll && !isClosed.current);
    } catch (error) {
      toast.error((error instanceof Error && error.message) || 'Failed to confirm upload');
      // Back to single files after a failure. If the second of three fails, the first stays kept
      // and the dialog asks about the second again.
      setForAll(false);
    }
    setBusy(undefined);
    goOn(next, documentsKept);
  }

  async function skip(): Promise<void> {
    if (!file) return;
    // Blocks the other button meanwhile, so a file can't be kept and discarded at once.
    setBusy('skip');
    // What is left of the file goes at the next start; the owner need not wait for it.
    await discard.mutateAsync({ tempPath: file.tempPath }).catch(() => undefined);
    setBusy(undefined);
    // Goes on even when discarding failed, since that error is swallowed above.
    goOn(position + 1, kept);
  }

  function goOn(next: number, documentsKept: KeptDocument[]): void {
    if (isClosed.current) return;
    setKept(documentsKept);
    setPosition(next);
    // The list is passed directly because `kept` still has its old value here. It is empty when
    // every file was skipped.
    if (next >= pending.length) onAllResolved(documentsKept);
  }

  // Past the last file nothing is drawn. This must stay below the hooks, which have to run in the
  // same order on each render.
  if (!file) return null;
  return (
    <Dialog
      open
      onOpenChange={(isOpen) => {
        if (isOpen) return;
        // A ref and not state, because the loop in `keep` has to see the change while it is still
        // waiting.
        isClosed.current = true;
        onClose();
      }}
      title="How should this file be kept?"
      actions={
        <>
          <Button
            variant="accent"
            pending={busy === 'keep'}
            disabled={busy === 'skip'}
            onClick={() => void keep()}
          >
            {isForAll ? `Keep ${following + 1} files` : 'Keep file'}
          </Button>
          <Button pending={busy === 'skip'} disabled={busy === 'keep'} onClick={() => void skip()}>
            Skip this file
          </Button>
        </>
      }
    >
      <p className="mb-4 flex items-center gap-2 text-ui">
        <FileText className="text-ink-3" />
        <span className="min-w-0 flex-1 font-medium wrap-anywhere">{file.name}</span>
        {pending.length > 1 && (
          <span className="text-small text-ink-3">
            {position + 1} of {pending.length}
          </span>
        )}
      </p>
      <RadioGroup
        label={<span className="sr-only">Keep as</span>}
        options={MODES}
        value={mode}
        onValueChange={setMode}
      />
      {following > 0 && (
        <Checkbox
          label={following === 1 ? 'Also for the other file' : `Also for the ${following} other files`}
          checked={isForAll}
          onCheckedChange={setForAll}
          className="mt-4"
        />
      )}
    </Dialog>
  );
}
