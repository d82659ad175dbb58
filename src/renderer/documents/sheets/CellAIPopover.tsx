/*
 * Takes a request about one cell, judges from its wording whether it wants a formula, and either
 * has one generated or passes the text to the chat. Opening fixes the cell and its sheet in
 * `target`, so a selection that moves later does not redirect the answer. `submit` hands formula
 * requests to `askForFormula`, which waits for the procedure and writes through `store.edit`; the
 * rest go to `onAskChat`. The `awaited` ref holds the same object as `target`, and an answer
 * counts only while the ref still holds the object that was asked about.
 */
import { Sparkles, X } from 'lucide-react';
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { spreadsheetToPlaintext } from '#shared/spreadsheets/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Popover } from '#renderer/ui/Popover.tsx';
import { addressOf, looksLikeFormulaRequest } from './cellText.ts';
import { tellOfSourcedCell } from './rangeCommands.ts';
import { writeCell } from './sheetEdits.ts';
import { activePlace, type Place, sheetOf, useSheetStore } from './sheetStore.ts';

/**
 * Rows sent with a request, counted from the top: a sheet of 300 rows contributes 50 if it is the
 * one asked about and 20 if it is not. Cells further down are not in the snapshot.
 */
const SNAPSHOT_ROWS = { shown: 50, other: 20 };
const NO_CHAT =
  'Chat panel is not available in this context. Try a formula-shaped request (e.g. "average of column B").';

interface Target extends Place {
  sheetIndex: number;
}

interface CellAIPopoverProps {
  workspaceId: string;
  disabled: boolean;
  onAskChat?: (message: string) => void;
}

/** Asks about the active cell: a formula is written into it, any other request goes to the chat. */
export function CellAIPopover({ workspaceId, disabled, onAskChat }: CellAIPopoverProps) {
  const store = useSheetStore();
  const { client } = api.useUtils();
  const [target, setTarget] = useState<Target>();
  const [text, setText] = useState('');
  const [error, setError] = useState('');
  const [isPending, setIsPending] = useState(false);
  /** An answer for a popover that was closed meanwhile is dropped. */
  const awaited = useRef<Target>(undefined);
  const address = target ? addressOf(target.row, target.col) : 'cell';

  function changeOpen(isOpen: boolean) {
    const state = store.getState();
    // Each opening makes a new object, even on the same cell, so an answer to an earlier opening
    // fails the identity check in `askForFormula`. Closing sets undefined, which no pending
    // request matches.
    awaited.current = isOpen ? { ...activePlace(state), sheetIndex: state.sheetIndex } : undefined;
    setTarget(awaited.current);
    setText('');
    setError('');
    setIsPending(false);
  }

  async function askForFormula(prompt: string, asked: Target) {
    const state = store.getState();
    const sheets = state.content.sheets.map((sheet, index) => ({
      ...sheet,
      rows: sheet.rows.slice(0, SNAPSHOT_ROWS[index === asked.sheetIndex ? 'shown' : 'other']),
    }));
    setIsPending(true);
    try {
      const answer = await client.spreadsheet.generateFormula.mutate({
        prompt,
        workspaceId,
        cellAddress: address,
        activeSheetName: sheetOf(state).name,
        sheetSnapshot: spreadsheetToPlaintext({ ...state.content, sheets }),
      });
      if (awaited.current !== asked) return;
      // Adds the leading sign only where it is missing: SUM(B1:B3) becomes =SUM(B1:B3), and
      // =SUM(B1:B3) stays as it is.
      const formula = answer.formula.replace(/^=?/, '=');
      store.edit((content) => {
        // Looked up by index in the content as it is now, after the wait. If there is no sheet at
        // that index any more, nothing is written and the popover still closes.
        const sheet = content.sheets[asked.sheetIndex];
        if (!sheet) return;
        if (writeCell(sheet, asked.row, asked.col, { formula, value: null })) {
          toast.success(`AI: ${answer.explanation || formula}`);
        } else tellOfSourcedCell();
      });
      changeOpen(false);
    } catch (failure) {
      // A failure that arrives after closing is dropped too; otherwise it would show under a newer
      // request.
      if (awaited.current !== asked) return;
      setError(failure instanceof Error ? failure.message : String(failure));
      setIsPending(false);
    }
  }

  function submit() {
    const request = text.trim();
    // Spaces alone trim to nothing and are ignored, as is a submit while an answer is pending.
    if (!target || !request || isPending) return;
    setError('');
    if (looksLikeFormulaRequest(request)) return void askForFormula(request, target);
    // The popover stays open with its text, so the request can be reworded as a formula.
    if (!onAskChat) return setError(NO_CHAT);
    onAskChat(`[Cell: ${address}] ${request}`);
    toast.info('Sent to chat assistant', { description: `"${request}" — check the chat panel for progress` });
    changeOpen(false);
  }

  return (
    <Popover
      label={`Ask AI about cell ${address}`}
      align="end"
      className="relative w-104"
      open={target !== undefined}
      onOpenChange={changeOpen}
      trigger={<IconButton icon={Sparkles} label="Ask AI about this cell" disabled={disabled} />}
    >
      <p className="mb-2 font-medium">{`Ask AI about ${address}`}</p>
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
      >
        <Input
          aria-label="Request"
          placeholder="sum column B, sort by name, average of B1:B10…"
          value={text}
          disabled={isPending}
          onChange={(event) => setText(event.target.value)}
        />
        <Button type="submit" variant="accent" pending={isPending} disabled={text.trim() === ''}>
          Ask
        </Button>
      </form>
      {error && (
        <p role="alert" className="mt-2 text-small text-failed-ink">
          {error}
        </p>
      )}
      {!error && !isPending && (
        <p className="mt-2 text-small text-ink-2">
          Formulas: “average of column B”, “max in B1:B10”
          <br />
          Actions: “sort by name”, “remove duplicates”
        </p>
      )}
      <IconButton
        icon={X}
        label="Close"
        className="absolute top-2 right-2"
        disabled={isPending}
        onClick={() => changeOpen(false)}
      />
    </Popover>
  );
}
