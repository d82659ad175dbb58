/*
 * Builds the "More actions" menus for a document tile and for a folder. Both put their items into
 * the same trigger and frame, and hand each choice to a callback from the documents context, so
 * nothing is changed here directly. They must therefore be rendered below a provider of that
 * context, or the hook throws.
 */
import { Ellipsis, FileText, FolderInput, FolderPlus, Pencil, Pin, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuChoice, MenuItem, MenuSeparator, MenuSub } from '#renderer/ui/Menu.tsx';
import { useDocumentActions } from './documentActions.ts';
import { DocumentLibraryMenuItems, ShareMenuItem } from './DocumentLibraryActions.tsx';
import { folderPathOf, type ListedDocument } from './documentList.ts';

function MoreMenu({ name, className, children }: { name: string; className?: string; children: ReactNode }) {
  return (
    <Menu
      align="end"
      trigger={<IconButton icon={Ellipsis} label={`More actions for ${name}`} className={className} />}
    >
      {children}
    </Menu>
  );
}

/**
 * Renaming a document happens in whatever shows the tile, so that owner passes onRenameStart.
 * Without it the menu has no Rename item.
 */
interface TileMenuProps {
  doc: ListedDocument;
  onRenameStart?: () => void;
  className?: string;
}

export function TileMenu({ doc, onRenameStart, className }: TileMenuProps) {
  const { folderPaths, onOpen, onOpenPinned, onMoveFile, onDeleteFile } = useDocumentActions();
  // The path comes back with blank segments removed: a stored "/Old/x" becomes "Old/x". That form
  // has to match an entry of folderPaths for the current folder to be marked in the submenu. A
  // document outside any folder falls on the first choice, "No folder".
  const folder = folderPathOf(doc);
  return (
    <MoreMenu name={doc.name} className={className}>
      <MenuItem icon={FileText} onSelect={() => onOpen(doc.id)}>
        Open
      </MenuItem>
      <MenuItem icon={Pin} onSelect={() => onOpenPinned(doc.id)}>
        Open in a new tab
      </MenuItem>
      <MenuSeparator />
      {onRenameStart && (
        <MenuItem icon={Pencil} onSelect={onRenameStart}>
          Rename
        </MenuItem>
      )}
      <MenuSub icon={FolderInput} label="Move to folder">
        <MenuChoice
          label="Folder"
          options={['', ...folderPaths].map((value) => ({ value, label: value || 'No folder' }))}
          value={folder}
          onValueChange={(path) => onMoveFile(doc.id, path)}
        />
      </MenuSub>
      <ShareMenuItem doc={doc} />
      <DocumentLibraryMenuItems doc={doc} />
      <MenuSeparator />
      <MenuItem destructive icon={Trash2} onSelect={() => onDeleteFile(doc.id, doc.name)}>
        Delete
      </MenuItem>
    </MoreMenu>
  );
}

/**
 * The folder's path is its only identity here. It is the place for a new document, the parent for
 * a new folder, and the target to rename or delete.
 */
export function FolderMenu({ path, className }: { path: string; className?: string }) {
  const { onCreateArtifact, onCreateFolder, onRenameFolder, onDeleteFolder } = useDocumentActions();
  return (
    <MoreMenu name={`the folder ${path}`} className={className}>
      <MenuItem icon={FileText} onSelect={() => onCreateArtifact('document', path)}>
        New text document
      </MenuItem>
      <MenuItem icon={FolderPlus} onSelect={() => onCreateFolder(path)}>
        New folder
      </MenuItem>
      <MenuItem icon={Pencil} onSelect={() => onRenameFolder(path)}>
        Rename
      </MenuItem>
      <MenuSeparator />
      <MenuItem destructive icon={Trash2} onSelect={() => onDeleteFolder(path)}>
        Delete
      </MenuItem>
    </MoreMenu>
  );
}
