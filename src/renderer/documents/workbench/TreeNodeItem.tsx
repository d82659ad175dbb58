/*
 * Draws one row of the document tree, for a folder or a document, and turns clicks, keys and drags
 * on it into document actions. A dragged row puts its document id in the drag data; the row under
 * the pointer reads it on drop and works out the target folder from its own node and the pointer's
 * height. Opening folders and moving between rows are left to the parent through `onToggle` and
 * `onArrow`. Renaming a document swaps the row for a text box, whereas a folder's rename goes
 * through the shared actions.
 */
import { Folder, FolderOpen } from 'lucide-react';
import { createElement, useEffect, useRef, useState, type DragEvent, type KeyboardEvent } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { RenameBox } from '../library/DocTile.tsx';
import { useDocumentActions } from '../library/documentActions.ts';
import { folderPathOf, segmentsOf } from '../library/documentList.ts';
import { iconOf } from '../library/marks.tsx';
import { FolderMenu, TileMenu } from '../library/TileMenu.tsx';
import { formatBadge, type TreeNode } from './folderTree.ts';

/**
 * A type of the app's own tells these drags from files or text. During dragover a browser reveals
 * the types but not the data, so the type is all that can be tested before the drop.
 */
const DRAGGED_DOCUMENT = 'application/x-tavrin-document';
const EXPAND_AFTER_MS = 600;

type DropPosition = 'above' | 'inside' | 'below';

const DROP_STYLES: Record<DropPosition, string> = {
  above: 'shadow-[inset_0_2px_var(--accent-ink)]',
  inside: 'ring-2 ring-accent-ink ring-inset',
  below: 'shadow-[inset_0_-2px_var(--accent-ink)]',
};

interface TreeNodeItemProps {
  node: TreeNode;
  depth: number;
  isCurrent: boolean;
  isOpen: boolean;
  /** In the flat list of a search, where no folder stands above it. */
  showsFolder: boolean;
  onToggle: () => void;
  onArrow: (key: string) => void;
}

export function TreeNodeItem({
  node,
  depth,
  isCurrent,
  isOpen,
  showsFolder,
  onToggle,
  onArrow,
}: TreeNodeItemProps) {
  const actions = useDocumentActions();
  const utils = api.useUtils();
  const [isRenaming, setIsRenaming] = useState(false);
  const { position, dropHandlers } = useDropTarget(node, isOpen, onToggle);
  const doc = node.type === 'file' ? node.doc : undefined;
  const path = node.type === 'folder' ? node.path : '';
  // A folder shows its count, even 0. A document without a badge gives undefined, which leaves the
  // span empty and so hidden.
  const aside = node.type === 'folder' ? node.count : formatBadge(node.doc.fileFormat, node.name);
  const menuStyles = 'absolute top-px right-0 -outline-offset-2';

  // Only a document is renamed in place. A folder has no box here, so its path goes to the shared
  // action.
  const rename = () => (doc ? setIsRenaming(true) : actions.onRenameFolder(path));
  const remove = () => (doc ? actions.onDeleteFile(doc.id, doc.name) : actions.onDeleteFolder(path));
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys that are not handled return before preventDefault, so Enter and Space still press the
    // button and Tab still moves on.
    if (event.key.startsWith('Arrow')) onArrow(event.key);
    else if (event.key === 'F2') rename();
    else if (event.key === 'Delete' || event.key === 'Backspace') remove();
    else return;
    event.preventDefault();
  };

  if (doc && isRenaming) {
    return (
      <div className="p-0.5">
        <RenameBox
          name={doc.name}
          onEnd={(name) => {
            // The box closes first in any case. A null or unchanged name then ends it without a
            // request.
            setIsRenaming(false);
            if (name !== null && name !== doc.name) actions.onRename(doc.id, name);
          }}
        />
      </div>
    );
  }
  return (
    <>
      <button
        type="button"
        title={node.name}
        aria-expanded={doc ? undefined : isOpen}
        aria-current={isCurrent ? 'page' : undefined}
        onClick={() => (doc ? actions.onOpen(doc.id) : onToggle())}
        onDoubleClick={() => doc && actions.onOpenPinned(doc.id)}
        onPointerEnter={() => doc && void utils.artifacts.getById.prefetch({ id: doc.id })}
        onKeyDown={onKeyDown}
        draggable={doc !== undefined}
        onDragStart={({ dataTransfer }) => {
          // The row that takes the drop is another component instance, so the id has to travel in
          // the drag data and not in state.
          dataTransfer.setData(DRAGGED_DOCUMENT, doc?.id ?? '');
          dataTransfer.effectAllowed = 'move';
        }}
        {...dropHandlers}
        style={{ paddingLeft: 8 + 16 * depth }}
        className={cn(
          'flex h-7.5 w-full items-center gap-2 rounded-2 pr-2 text-left -outline-offset-2 group-focus-within:pr-7 group-hover:pr-7 group-has-data-[state=open]:pr-7',
          isCurrent ? 'bg-selected font-semibold' : 'group-hover:bg-hover',
          position && DROP_STYLES[position],
        )}
      >
        {createElement(doc ? iconOf(doc) : isOpen ? FolderOpen : Folder, {
          className: isCurrent ? 'text-accent-ink' : 'text-ink-3',
        })}
        <span className="flex-1 truncate">{node.name}</span>
        <span className="text-small font-normal text-ink-2 empty:hidden">{aside}</span>
        {showsFolder && doc?.folder && (
          <span className="max-w-2/5 truncate text-small font-normal text-ink-2">{doc.folder}</span>
        )}
      </button>
      {doc ? (
        <TileMenu doc={doc} onRenameStart={rename} className={menuStyles} />
      ) : (
        <FolderMenu path={path} className={menuStyles} />
      )}
    </>
  );
}

/** The tree has no order of the owner's: above and below a node both mean the folder that holds it. */
function useDropTarget(node: TreeNode, isOpen: boolean, onToggle: () => void) {
  const { onMoveFile } = useDocumentActions();
  const [position, setPosition] = useState<DropPosition>();
  const toggle = useRef(onToggle);
  // Without a dependency list this runs after each render, so the timer below calls the newest
  // `onToggle`. Were the callback a dependency of that timer's effect, a new function on a render
  // would restart the wait.
  useEffect(() => void (toggle.current = onToggle));
  useEffect(() => {
    // Dragover fires again and again but sets the same position, which does not rerun the effect,
    // so the wait is not reset. Moving to an edge, leaving or dropping clears the timer before the
    // folder opens.
    if (position !== 'inside' || isOpen) return;
    const timer = setTimeout(() => toggle.current(), EXPAND_AFTER_MS);
    return () => clearTimeout(timer);
  }, [position, isOpen]);

  const positionOf = ({ currentTarget, clientY }: DragEvent): DropPosition => {
    const { top, height } = currentTarget.getBoundingClientRect();
    // Share of the row's height above the pointer. In a row 30 pixels high, 12 pixels down gives
    // 0.4: 'inside' for a folder, 'above' for a document. At 24 pixels it is 0.8, which is 'below'
    // for both.
    const part = (clientY - top) / height;
    if (node.type === 'folder' && part >= 0.3 && part <= 0.7) return 'inside';
    return part < 0.5 ? 'above' : 'below';
  };
  const dropHandlers = {
    onDragOver: (event: DragEvent) => {
      // Other drags are left to bubble, so an ancestor can still take them. For a document,
      // preventDefault is what makes the row accept a drop.
      if (!event.dataTransfer.types.includes(DRAGGED_DOCUMENT)) return;
      event.preventDefault();
      event.stopPropagation();
      setPosition(positionOf(event));
    },
    onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
      // Dragleave also fires when the pointer passes onto the icon or text within the row, which
      // must not clear the mark. Outside the window `relatedTarget` is null, which is not
      // contained, so the mark goes.
      if (!currentTarget.contains(relatedTarget as Node | null)) setPosition(undefined);
    },
    onDrop: (event: DragEvent) => {
      const id = event.dataTransfer.getData(DRAGGED_DOCUMENT);
      // No dragleave follows a drop, so the mark is cleared here, even when the drop is then
      // ignored.
      setPosition(undefined);
      // getData gives an empty string when the type is absent. A document dropped on its own row
      // stays where it is.
      if (id === '' || node.id === `file-${id}`) return;
      event.preventDefault();
      // On a document the target is the folder that holds it. On the edge of folder 'a/b' the last
      // segment is cut off, giving 'a'; on the edge of a top-level folder the result is '', which
      // `onMoveFile` sends as null.
      if (node.type === 'file') onMoveFile(id, folderPathOf(node.doc));
      else
        onMoveFile(
          id,
          positionOf(event) === 'inside' ? node.path : segmentsOf(node.path).slice(0, -1).join('/'),
        );
    },
  };
  return { position, dropHandlers };
}
