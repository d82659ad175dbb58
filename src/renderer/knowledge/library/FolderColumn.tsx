/*
 * Draws the left column of the Knowledge page: search, a row for all documents, the manual folders
 * and the connected ones. Every place is drawn by the same row, which compares itself with the
 * current selection and navigates when clicked. Renaming, deleting, syncing and disconnecting are
 * sent off through `request` and not carried out by the rows. A name is typed in a small form that
 * takes the place of a row.
 */
import {
  Bookmark,
  BookOpen,
  Check,
  ChevronDown,
  ChevronRight,
  FolderOpen,
  FolderPlus,
  FolderSync,
  Library,
  Pencil,
  Trash2,
  X,
  type LucideIcon,
} from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Menu } from '#renderer/ui/Menu.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/knowledgeDocs.ts';
import {
  LibraryFolderActions,
  LibraryFolderMenu,
  LibraryVaultMenu,
  request,
  useFolderNaming,
  useLibraryPanelActions,
} from './folderActions.tsx';
import { folderLabel, isSystemFolder, selectionKey, type LibrarySelection, type Vault } from './model.ts';
import { useFolders, useLibraryPlace } from './queries.ts';

/**
 * Folders not listed here get undefined, which makes the row fall back to its default folder icon.
 */
const FOLDER_ICONS = new Map<string, LucideIcon>([
  [KNOWLEDGE_FOLDERS.guidelines, BookOpen],
  [KNOWLEDGE_FOLDERS.program, Bookmark],
]);

const HEADING = 'kind mt-4 mb-1 pl-2';

export function FolderColumn({ search, onSearch }: { search: string; onSearch: (words: string) => void }) {
  const { folders, vaults } = useFolders();
  const { data: docs } = api.knowledgeDocs.list.useQuery({ workspaceId: useActiveProjectId() });
  // Which folder is being renamed comes from the shared panel actions, so double click, the pencil
  // and any other `request` lead to the same field. Creating a folder is local to this column.
  const renaming = useLibraryPanelActions(({ action }) => (action?.kind === 'rename' ? action.folder : null));
  const { createFolder, renameFolder } = useFolderNaming();
  // The field for a new folder closes when `createFolder` returns true. On false it stays open
  // with the text still in it, so the owner can correct the name.
  const [isCreating, setIsCreating] = useState(false);

  return (
    <nav
      aria-label="Knowledge folders"
      className="w-48 shrink-0 overflow-y-auto pr-2 pb-4 pl-5 text-ui wide:w-56"
    >
      <div className="flex h-(--bar) items-center pl-2">
        <h1 className="mr-auto text-title font-semibold">Knowledge</h1>
        <IconButton icon={FolderPlus} label="New folder" onClick={() => setIsCreating(true)} />
      </div>
      <p className="mb-3 pl-2 text-small text-ink-3">
        What your agents read. What they write is under Documents.
      </p>
      <SearchField label="Search knowledge" value={search} onChange={onSearch} className="mb-3" />
      <PlaceRow place={{ kind: 'all' }} icon={Library} name="All documents" count={docs?.length} />

      <h2 className={HEADING}>Folders</h2>
      {isCreating && (
        <NameField
          name=""
          onCommit={(name) => setIsCreating(!createFolder(name))}
          onCancel={() => setIsCreating(false)}
        />
      )}
      {folders.map(({ folder, count }) => {
        // The form replaces the row under the same key. It is a different component, so React
        // mounts it afresh and it starts from the folder's present name.
        if (folder === renaming) {
          return (
            <NameField
              key={folder}
              name={folder}
              onCommit={(name) => renameFolder(folder, name)}
              onCancel={() => request(null)}
            />
          );
        }
        // One undefined switches off three things for a system folder: the double click, the
        // pencil and the delete button, as the tools below are drawn only where there is a
        // `rename`.
        const rename = isSystemFolder(folder) ? undefined : () => request({ kind: 'rename', folder });
        return (
          <PlaceRow
            key={folder}
            place={{ kind: 'manual', folder }}
            icon={FOLDER_ICONS.get(folder)}
            name={folderLabel(folder)}
            count={count}
            onDoubleClick={rename}
            menu={<LibraryFolderMenu folder={folder} count={count} />}
            tools={
              rename && (
                <>
                  <IconButton icon={Pencil} label="Rename folder" onClick={rename} />
                  <IconButton
                    icon={Trash2}
                    label="Delete folder"
                    onClick={() => request({ kind: 'delete', folder, count })}
                  />
                </>
              )
            }
          />
        );
      })}

      {vaults.length > 0 && <h2 className={HEADING}>Connected folders</h2>}
      {vaults.map((vault) => (
        <VaultRows key={vault.id} vault={vault} />
      ))}
      <LibraryFolderActions />
    </nav>
  );
}

function VaultRows({ vault }: { vault: Vault }) {
  const { id: vaultId, name, docCount: count } = vault;
  // Held by each vault's rows, so folding one leaves the others open. It starts open again
  // whenever the rows are mounted anew.
  const [isExpanded, setIsExpanded] = useState(true);
  // A sync counts as running if this panel started it or the vault's own status says so. Either is
  // enough to keep the button pending and its tools in view, even when the pointer is elsewhere.
  const isSyncing =
    useLibraryPanelActions(({ syncing }) => syncing.includes(vaultId)) || vault.syncStatus === 'syncing';
  return (
    <>
      <PlaceRow
        place={{ kind: 'vault', vaultId }}
        name={name}
        count={count}
        menu={<LibraryVaultMenu {...{ vaultId, name, count }} />}
        keepsTools={isSyncing}
        tools={
          <>
            <IconButton
              icon={FolderSync}
              label="Sync folder from disk"
              pending={isSyncing}
              onClick={() => request({ kind: 'sync', vaultId })}
            />
            <IconButton
              icon={Trash2}
              label="Disconnect folder"
              onClick={() => request({ kind: 'disconnect', vaultId, name, count })}
            />
          </>
        }
      >
        <IconButton
          icon={isExpanded ? ChevronDown : ChevronRight}
          label={isExpanded ? 'Collapse folder' : 'Expand folder'}
          onClick={() => setIsExpanded(!isExpanded)}
        />
      </PlaceRow>
      {vault.syncStatus === 'error' && (
        <p className="px-2 text-small break-words text-failed-ink">{vault.syncError}</p>
      )}
      <div className="pl-4">
        {isExpanded &&
          vault.subfolders.map(({ folder, count: inside }) => (
            <PlaceRow
              key={folder}
              place={{ kind: 'vault', vaultId, subfolder: folder }}
              name={folder}
              count={inside}
            />
          ))}
      </div>
    </>
  );
}

interface PlaceRowProps {
  place: LibrarySelection;
  icon?: LucideIcon | undefined;
  name: string;
  count: number | undefined;
  onDoubleClick?: (() => void) | undefined;
  /** The items of its context menu. */
  menu?: ReactNode;
  /** Take the count's place while the row is pointed at or holds the keyboard's focus. */
  tools?: ReactNode;
  /**
   * Shows the tools without hover or focus, for a state that has to stay visible such as a running
   * sync.
   */
  keepsTools?: boolean;
  children?: ReactNode;
}

/**
 * The children stand outside the main button, since a button must not hold another one. That is
 * how the expand arrow can be clicked without selecting the folder.
 */
function PlaceRow({ place, icon: Icon = FolderOpen, name, count, menu, tools, ...row }: PlaceRowProps) {
  const { selection, go } = useLibraryPlace();
  // The menu is mounted only while it is open. Its trigger is an empty button at the lower edge of
  // the row, which gives the menu a point to hang from and is kept out of the tab order.
  const [isMenuOpen, setIsMenuOpen] = useState(false);
  // Places are compared by key because `place` is a new object on each render, so comparing the
  // objects themselves would fail.
  const isCurrent = selectionKey(selection) === selectionKey(place);
  return (
    <div
      className={cn(
        'group relative flex h-7.5 items-center rounded-2',
        isCurrent ? 'bg-selected' : 'hover:bg-hover',
      )}
    >
      <button
        type="button"
        aria-current={isCurrent || undefined}
        title={name}
        onClick={() => go({ folder: selectionKey(place), doc: null }, isCurrent)}
        onDoubleClick={row.onDoubleClick}
        onContextMenu={(event) => {
          // Suppresses the browser's own menu on every row, also on subfolders, which have no
          // menu. For those the next line stays false and nothing opens.
          event.preventDefault();
          setIsMenuOpen(Boolean(menu));
        }}
        className={cn(
          'flex h-full min-w-0 flex-1 items-center gap-2 rounded-2 px-2 text-left',
          isCurrent ? 'font-semibold' : count === 0 && 'text-ink-3',
        )}
      >
        <Icon className={isCurrent ? 'text-accent-ink' : 'text-ink-3'} />
        <span className="flex-1 truncate">{name}</span>
        <span className={cn('text-small text-ink-2', tools && 'group-hover:hidden')}>{count}</span>
      </button>
      {tools && (
        <span
          className={cn('flex', !row.keepsTools && 'hidden group-hover:flex group-has-focus-visible:flex')}
        >
          {tools}
        </span>
      )}
      {row.children}
      {isMenuOpen && (
        <Menu
          open
          onOpenChange={setIsMenuOpen}
          trigger={
            <button type="button" tabIndex={-1} aria-label={name} className="absolute bottom-0 left-8" />
          }
        >
          {menu}
        </Menu>
      )}
    </div>
  );
}

function NameField(props: { name: string; onCommit: (name: string) => void; onCancel: () => void }) {
  // Takes the name once, when the field is mounted. Later changes of the prop do not reach the
  // text.
  const [text, setText] = useState(props.name);
  return (
    <form
      className="flex h-7.5 items-center"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page again.
        event.preventDefault();
        // Spaces around a name are cut, so " Prices " is committed as "Prices". A blank name
        // counts as a cancel, which keeps empty names from the callers.
        if (text.trim()) props.onCommit(text.trim());
        else props.onCancel();
      }}
    >
      <Input
        size="sm"
        aria-label="Folder name"
        autoFocus
        value={text}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => event.key === 'Escape' && props.onCancel()}
        className="min-w-0"
      />
      <IconButton icon={Check} label="Save name" type="submit" />
      <IconButton icon={X} label="Cancel" onClick={props.onCancel} />
    </form>
  );
}
