/** One document in the list, as a tile or as a row. */
import { useEffect, useRef } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Input } from '#renderer/ui/Input.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { PaperThumb } from '../thumbnails/PaperThumb.tsx';
import { useDocumentActions } from './documentActions.ts';
import { makerOf, shortDate, typeLabel, type ListedDocument } from './documentList.ts';
import { MakerAvatar } from './marks.tsx';
import { TileMenu } from './TileMenu.tsx';

/** A second click within this time keeps the document's tab. */
const DOUBLE_CLICK_MS = 220;

/** The list gives `--columns`, since it knows which of them tell its documents apart. */
export const ROW_COLUMNS =
  'grid grid-cols-[minmax(0,1fr)_1.75rem] items-center gap-4 pr-2 pl-4 @2xl:grid-cols-(--columns)';

interface DocProps {
  doc: ListedDocument;
  now: number;
  revealed: boolean;
  renaming: boolean;
  showFolder: boolean;
  showMaker?: boolean;
  showType?: boolean;
  onRenameStart: () => void;
  /** Null when the name stays. */
  onRenameEnd: (name: string | null) => void;
}

/** Asked for again when the document has changed. */
const usePreview = ({ id, lastModified, contentModifiedAt }: ListedDocument) =>
  api.artifacts.preview.useQuery(
    // Two writes may fall into one millisecond, and only the content's time is sure to differ then.
    { id, changedAt: `${lastModified} ${contentModifiedAt}` },
    { staleTime: Infinity },
  ).data;

export function DocTile({ doc, now, revealed, renaming, showFolder, onRenameStart, onRenameEnd }: DocProps) {
  const preview = usePreview(doc);
  const facts = [makerOf(doc), shortDate(doc.lastModified, now), showFolder && doc.folder];
  return (
    <div data-row className="group relative grid min-w-0 grid-cols-1 content-start gap-1 text-ui">
      <OpenButton doc={doc} />
      <div className={cn('pointer-events-none mb-1 rounded-3', revealed && 'ring-2 ring-accent-ink')}>
        <PaperThumb {...doc} preview={preview} />
      </div>
      {renaming ? (
        <RenameBox name={doc.name} onEnd={onRenameEnd} />
      ) : (
        <p
          className={cn(
            'line-clamp-2 font-semibold wrap-anywhere group-hover:underline',
            revealed && 'text-accent-ink',
          )}
        >
          {doc.name}
        </p>
      )}
      <p className="flex items-center gap-1.5 text-small text-ink-2">
        <MakerAvatar origin={doc.origin} />
        <span className="truncate">{facts.filter(Boolean).join(' · ')}</span>
      </p>
      <div className="h-5">
        <TabStatus id={doc.id} isUnsaved={preview?.isUnsaved} />
      </div>
      <TileMenu {...{ doc, onRenameStart }} className="absolute top-2 right-2 bg-raised shadow-1" />
    </div>
  );
}

export function DocRow({
  doc,
  now,
  revealed,
  renaming,
  showMaker = true,
  showType = true,
  onRenameStart,
  onRenameEnd,
}: DocProps) {
  const preview = usePreview(doc);
  return (
    <div
      data-row
      className={cn(
        ROW_COLUMNS,
        'group relative h-14 border-b border-line text-ui',
        revealed ? 'bg-selected' : 'hover:bg-hover',
      )}
    >
      <OpenButton doc={doc} className="-outline-offset-2" />
      <div className="flex min-w-0 items-center gap-3">
        <div className="pointer-events-none shrink-0">
          <PaperThumb {...doc} preview={preview} compact />
        </div>
        {renaming ? (
          <RenameBox name={doc.name} onEnd={onRenameEnd} />
        ) : (
          <div className="min-w-0">
            <p className="truncate font-semibold">{doc.name}</p>
            <p className="truncate text-small text-ink-2">{doc.folder}</p>
          </div>
        )}
        <TabStatus id={doc.id} isUnsaved={preview?.isUnsaved} />
      </div>
      {showMaker && (
        <p className="flex items-center gap-2 @max-2xl:hidden">
          <MakerAvatar origin={doc.origin} />
          <span className="truncate">{[makerOf(doc), doc.origin?.from].filter(Boolean).join(' · ')}</span>
        </p>
      )}
      {showType && <p className="text-ink-2 @max-2xl:hidden">{typeLabel(doc.type, doc.fileFormat)}</p>}
      <p className="text-right text-ink-2 @max-2xl:hidden">{shortDate(doc.lastModified, now)}</p>
      <TileMenu {...{ doc, onRenameStart }} className="relative" />
    </div>
  );
}

/** Lies over the whole tile, since a button cannot hold the menu and the name box. */
function OpenButton({ doc, className }: { doc: ListedDocument; className?: string }) {
  const { onOpen, onOpenPinned } = useDocumentActions();
  const onClick = () => {
    onOpen(doc.id);
    // By a second click the document has taken the list's place, and must not take the click as well.
    const pin = (event: MouseEvent) => {
      if (event.detail < 2) return;
      event.preventDefault();
      event.stopPropagation();
      onOpenPinned(doc.id);
    };
    window.addEventListener('click', pin, { capture: true, once: true });
    setTimeout(() => window.removeEventListener('click', pin, true), DOUBLE_CLICK_MS);
  };
  return (
    <button
      type="button"
      title={doc.name}
      aria-label={`${doc.name}, ${typeLabel(doc.type, doc.fileFormat)}, ${makerOf(doc)}`}
      onClick={onClick}
      className={cn('absolute inset-0 rounded-3', className)}
    />
  );
}

/** `isUnsaved`: edits from before a restart wait, and no tab knows of them before the document is opened. */
function TabStatus({ id, isUnsaved = false }: { id: string; isUnsaved?: boolean | undefined }) {
  const tab = useWorkbenchTabs(({ tabs }) => tabs.find((one) => one.id === id));
  if (!tab?.agentActive && !tab?.isDirty && !isUnsaved) return null;
  return (
    <Pill tone={tab?.agentActive ? 'running' : 'neutral'}>
      <span
        className={cn('size-1.5 rounded-full bg-current', tab?.agentActive && 'motion-safe:animate-pulse')}
      />
      {tab?.agentActive ? 'Tavrin is editing' : 'Unsaved changes'}
    </Pill>
  );
}

export function RenameBox({ name, onEnd }: { name: string; onEnd: (name: string | null) => void }) {
  const box = useRef<HTMLInputElement>(null);
  const isCancelled = useRef(false);
  useEffect(() => {
    // After the menu that asked for it has let go of the focus.
    const timer = setTimeout(() => box.current?.select());
    return () => clearTimeout(timer);
  }, []);
  return (
    <Input
      ref={box}
      size="sm"
      aria-label="Rename document"
      defaultValue={name}
      className="relative"
      onBlur={({ target }) => onEnd((!isCancelled.current && target.value.trim()) || null)}
      onKeyDown={({ key, currentTarget, nativeEvent }) => {
        if ((key !== 'Enter' && key !== 'Escape') || nativeEvent.isComposing) return;
        isCancelled.current = key === 'Escape';
        currentTarget.blur();
      }}
    />
  );
}
