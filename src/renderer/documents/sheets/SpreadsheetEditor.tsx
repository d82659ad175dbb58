/*
 * Joins the page, the sheet store and the sheet's controls. The outer component creates one store
 * per mount and keeps it in step with the page's content, change handler and editable state. Once
 * the content proves to be a spreadsheet, the inner component lays out formula bar, grid and tabs,
 * which share that store through context. The inner component also decides when an entry is
 * committed and when the focus returns to the cell input, so that typing goes on in the grid after
 * a button or menu was used.
 */
import { Contact, Ellipsis, FileUp, Redo2, TableProperties, Undo2 } from 'lucide-react';
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { useStore } from 'zustand';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { offerFocus } from '#renderer/ui/pageFocus.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { ClaimContainer } from '../claims/ClaimContainer.tsx';
import type { EditorProps } from '../page/editors.ts';
import { ReadOnlyText } from '../page/Notice.tsx';
import { useIsJustCreated } from '../page/useIsJustCreated.ts';
import { CellAIPopover } from './CellAIPopover.tsx';
import {
  FormulaBar,
  RangeMenuItems,
  RenameDialog,
  type Renamed,
  SheetMenuItems,
  SheetTabs,
} from './SheetControls.tsx';
import { SheetGrid } from './SheetGrid.tsx';
import { createSheetStore, SheetStoreContext, useSheet, useSheetStore } from './sheetStore.ts';
import { SourceCellButton, useLiveClaimValues } from './sourcedCells.tsx';
import { SpreadsheetBindingBar } from './SpreadsheetBindingBar.tsx';

export function SpreadsheetEditor(props: EditorProps) {
  const { artifact, content, isEditable, onChange } = props;
  // The initializer runs once per mount. Later content reaches the same store through the receive
  // call below.
  const [store] = useState(() => createSheetStore(content));
  const isSpreadsheet = useStore(store, (state) => state.isSpreadsheet);
  // Layout effects run in the order written, so the change handler is attached before content is
  // received and before an entry is committed.
  useLayoutEffect(() => store.reportTo(onChange), [store, onChange]);
  useLayoutEffect(() => store.receive(content), [store, content]);
  useLayoutEffect(() => {
    // The open entry is committed before the store is told that it is no longer editable.
    if (!isEditable) store.commitEntry();
    store.setState({ isEditable });
  }, [store, isEditable]);
  // The page holds the entry already; this adds what the formulas make of it.
  useEffect(() => store.close, [store]);

  // Content that cannot be read as a spreadsheet is shown as it is, without the store's context or
  // any editing controls.
  if (!isSpreadsheet) {
    return (
      <ReadOnlyText text={content}>
        This is not a spreadsheet that can be edited, so it is shown as text.
      </ReadOnlyText>
    );
  }
  return (
    <SheetStoreContext value={store}>
      <ClaimContainer type="spreadsheet" id={artifact.id} content={content} isEditable={isEditable}>
        <Workbook {...props} />
      </ClaimContainer>
    </SheetStoreContext>
  );
}

function Workbook({ artifact, isEditable, onAskChat, saveIfDirty, onDerivedTitleChange }: EditorProps) {
  const { id, workspaceId } = artifact;
  const store = useSheetStore();
  const canUndo = useSheet((state) => state.past.length > 0);
  const isCalculating = useSheet((state) => state.isCalculating);
  const canRedo = useSheet((state) => state.future.length > 0);
  // Handed down to the grid, which mounts the text area. It is null until then, hence the optional
  // calls.
  const input = useRef<HTMLTextAreaElement>(null);
  const [renamed, setRenamed] = useState<Renamed>();
  // Where the cell menu opens. While this is set, an empty fixed button at the point serves as the
  // menu's anchor, and closing the menu clears it.
  const [menuPoint, setMenuPoint] = useState<{ x: number; y: number }>();
  const navigate = useNavigate();
  const utils = api.useUtils();
  useLiveClaimValues();

  // The browser would otherwise scroll the text area into view and shift the grid.
  const toGrid = () => input.current?.focus({ preventScroll: true });
  // Wraps an action for a toolbar button. The click leaves the focus on the button, so it is put
  // back for the next key.
  const thenToGrid = (act: () => void) => () => {
    act();
    toGrid();
  };

  const isJustCreated = useIsJustCreated();
  // Takes the focus for a new sheet, or when no other element holds it, so that a field in use
  // elsewhere is not interrupted.
  useEffect(() => {
    if (isJustCreated || document.activeElement === document.body)
      offerFocus(input.current, { preventScroll: true });
  }, [isJustCreated]);

  function hearKey({ key, ctrlKey, metaKey, target, currentTarget }: KeyboardEvent) {
    // The open entry is committed first, so a save includes it. The key is not stopped and goes on
    // to handlers further out.
    if ((ctrlKey || metaKey) && key.toLowerCase() === 's') store.commitEntry();
    // A menu or dialog leaves the focus on its button, and what is typed next is meant for the cell.
    const isOnButton = target instanceof HTMLButtonElement && currentTarget.contains(target);
    // The focus moves during the key press, so the character itself lands in the cell input.
    // Enter, Space, Tab and ArrowDown do not match and keep working on the button. Control and
    // Meta match, so that a shortcut such as copy reaches the cell.
    if (isOnButton && /^(?:\S|ArrowLeft|ArrowRight|ArrowUp|Control|Meta)$/u.test(key)) toGrid();
  }

  const importExcel = api.spreadsheet.importExcel.useMutation({
    onError: toastError,
    onSuccess(answer) {
      // Closing the file choice is not an error, and the sheet stays as it was.
      if (answer.canceled) return;
      store.replace(answer.content);
      onDerivedTitleChange(answer.fileName);
      // A list of "charts" and "images" reads "charts and images". An empty list gives an empty
      // text, which leads to the plain success message.
      const lost = new Intl.ListFormat('en').format(answer.leftOut);
      if (lost) toast.warning(`Excel file imported, but without its ${lost}.`, { duration: 15_000 });
      else toast.success('Excel file imported');
    },
  });
  // What the mutate step returns comes back as the third argument on success, so the follow-up
  // uses what was set up when the request began.
  const installLeads = api.artifactBindings.installLeads.useMutation({
    onMutate: fromHere,
    onError: toastError,
    onSuccess({ artifactId }, _sent, leadOn) {
      // The list of artifacts is refreshed without waiting, as a sheet was added to it.
      void utils.artifacts.list.invalidate();
      leadOn('Leads sheet added', () => void navigate(`/artifacts/${encodeURIComponent(artifactId)}`));
    },
  });

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- it only hears of the fields inside
    <div
      className="flex min-h-0 flex-1 flex-col"
      // An entry goes on between the cell and the formula bar, and while another window is in front.
      onBlur={({ target, relatedTarget }) => {
        // When the window loses the focus, the blurred element is still the document's active one,
        // so the entry stays open. The attribute marks the fields between which an entry may move.
        if (document.activeElement !== target && !relatedTarget?.hasAttribute('data-cell-entry'))
          store.commitEntry();
      }}
      onKeyDown={hearKey}
    >
      <div className="flex h-9 shrink-0 items-center gap-0.5 border-b border-line px-2">
        <FormulaBar onDone={toGrid} />
        <IconButton
          icon={Undo2}
          label="Undo"
          disabled={!isEditable || !canUndo}
          onClick={thenToGrid(store.undo)}
        />
        <IconButton
          icon={Redo2}
          label="Redo"
          disabled={!isEditable || !canRedo}
          onClick={thenToGrid(store.redo)}
        />
        <Menu
          align="end"
          trigger={<IconButton icon={TableProperties} label="Rows and columns" disabled={!isEditable} />}
        >
          <RangeMenuItems onRename={setRenamed} />
        </Menu>
        <SourceCellButton artifact={artifact} disabled={!isEditable} />
        <CellAIPopover workspaceId={workspaceId} disabled={!isEditable} onAskChat={onAskChat} />
      </div>
      <SheetGrid input={input} onMenu={(point) => isEditable && setMenuPoint(point)} />
      <div className="flex shrink-0 flex-wrap items-center gap-0.5 border-t border-line px-2 py-1.5">
        <SheetTabs onRename={setRenamed} onShown={toGrid} />
        <Menu
          side="top"
          trigger={<IconButton icon={Ellipsis} label="Sheet actions" disabled={!isEditable} />}
        >
          <SheetMenuItems onRename={setRenamed} />
          <MenuSeparator />
          <MenuItem icon={FileUp} disabled={importExcel.isPending} onSelect={() => importExcel.mutate()}>
            Replace with an Excel file…
          </MenuItem>
          <MenuItem icon={Contact} onSelect={() => installLeads.mutate({ workspaceId })}>
            Open the Leads app
          </MenuItem>
        </Menu>
        <span role="status" className="flex-1 px-2 text-small text-ink-2">
          {isCalculating && 'Calculating…'}
        </span>
        <SpreadsheetBindingBar artifactId={id} workspaceId={workspaceId} saveIfDirty={saveIfDirty} />
      </div>
      {menuPoint && (
        <Menu
          open
          onOpenChange={() => setMenuPoint(undefined)}
          trigger={
            <button
              type="button"
              tabIndex={-1}
              aria-label="Cell menu"
              className="fixed"
              style={{ left: menuPoint.x, top: menuPoint.y }}
            />
          }
        >
          <RangeMenuItems onRename={setRenamed} />
        </Menu>
      )}
      {renamed && <RenameDialog what={renamed} onClose={() => setRenamed(undefined)} />}
    </div>
  );
}
